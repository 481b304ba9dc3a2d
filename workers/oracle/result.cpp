/*
 * Runs a query and hands out its rows one by one from buffers that hold many. query() executes,
 * describes the columns and gives the vendor a buffer for each; GetNextRow() steps through the
 * fetched rows and calls fetch() when they run out, and GetColValue() reads the present row. A
 * single column of a large type takes another path: its value is gathered from pieces, one row per
 * fetch. The end of the rows and a failure both release the statement and the columns, after which
 * GetNextRow() only answers IDB_NOMORE.
 */
#include "workers/oracle/result.h"

#include <algorithm>
#include <cstring>

#include "database/protocol/protocol.h"
#include "workers/framework/log.h"
#include "workers/framework/values.h"

using namespace database_error;

namespace {

constexpr int fetch_size = 10 * 1024 * 1024;  // of memory, about
constexpr int most_rows_per_fetch = 32767;
constexpr int largest_object = INT32_MAX;  // that the vendor can be asked for
constexpr size_t longest_number = 172;     // 40 digits behind "-0." and 129 zeros

// Indicators. A value is whole with 0, and cut with any other.
constexpr int16_t value_is_null = -1;
constexpr int16_t value_is_cut = -2;

// What the vendor sends of a column in pieces, or 0.
uint16_t large_type(uint32_t type) {
    switch (type) {
        case SQLT_LNG:
        case SQLT_CLOB:
            return SQLT_LNG;
        // Raw bytes take the way of large objects too, whatever their length.
        case SQLT_BIN:
        case SQLT_LBI:
        case SQLT_BLOB:
            return SQLT_LBI;
        default:
            return 0;
    }
}

}  // namespace

std::unique_ptr<DBResult> DBResult::query(DBConnection& connection, const char* sql, int limit) {
    OciStatement statement = connection.prepare(sql);
    // Without rows, the statement is run up to its first one.
    if (!statement ||
        !connection.succeeded(g_OCIStmtExecute(connection.service(), statement.get(), connection.error(), 0,
                                               0, nullptr, nullptr, OCI_DEFAULT))) {
        return nullptr;
    }
    std::unique_ptr<DBResult> result(new DBResult(connection, std::move(statement), limit));
    return result->describe_columns() && result->define_columns() ? std::move(result) : nullptr;
}

void DBResult::Release() {
    // First the statement, which holds the addresses of the columns' buffers. is_large_ stays, so
    // IsBlob() still answers afterwards, while GetColsNumber() is 0.
    statement_.reset();
    columns_.clear();
    large_value_ = {};
}

// ---- columns ------------------------------------------------------------------------------------

bool DBResult::describe_columns() {
    // With two columns, position 3 fails and ends the loop as a success. Only a failure at
    // position 1 is reported as one.
    for (uint32_t position = 1;; ++position) {
        void* parameter = nullptr;
        const int answer =
            g_OCIParamGet(statement_.get(), OCI_HTYPE_STMT, connection_.error(), &parameter, position);
        // Behind the last column it is an error, too.
        if (!oci_succeeded(answer)) return position > 1 || connection_.succeeded(answer);
        const bool described = describe(parameter);
        // Freed whether or not describing worked; the name has been copied out by then.
        g_OCIDescriptorFree(parameter, OCI_DTYPE_PARAM);
        if (!described) return false;
    }
}

bool DBResult::describe(void* parameter) {
    const auto read = [&](OciAttribute attribute, void* value, uint32_t* size = nullptr) {
        return connection_.succeeded(
            g_OCIAttrGet(parameter, OCI_DTYPE_PARAM, value, size, attribute, connection_.error()));
    };
    Column column;
    const char* name = nullptr;
    uint32_t name_length = 0;
    // Zero from the start, since a shorter attribute leaves the other bytes as they are.
    uint32_t type = 0, in_characters = 0, size = 0;  // of which the vendor writes one byte, two or four
    if (!read(OCI_ATTR_NAME, &name, &name_length) || !read(OCI_ATTR_DATA_TYPE, &type) ||
        !read(OCI_ATTR_CHAR_USED, &in_characters) ||
        !read(in_characters ? OCI_ATTR_CHAR_SIZE : OCI_ATTR_DATA_SIZE, &size)) {
        return false;
    }
    column.name.assign(name, name_length);
    column.large_type = large_type(type);
    column.room = static_cast<uint16_t>(type == SQLT_NUM ? longest_number + 1
                                                         : std::min<size_t>(column_room(size), UINT16_MAX));
    if (Verbose > 2 && Debug > 4) {
        // Read for the log alone, yet a failure here fails the query.
        int16_t precision = 0;
        int8_t scale = 0;
        if (!read(OCI_ATTR_PRECISION, &precision) || !read(OCI_ATTR_SCALE, &scale)) return false;
        dblog("ColInfo[%d]: ColName='%s', ColNameLen=%u, ColType=%u, dSize=%u(%u), Precision=%d, Scale=%d\n",
              GetColsNumber(), column.name.c_str(), name_length, type, size, column.room, precision, scale);
    }
    is_large_ |= column.large_type != 0;
    columns_.push_back(std::move(column));
    return true;
}

bool DBResult::define_columns() {
    if (is_large_) {
        if (columns_.size() == 1) return define_large(columns_[0]);
        return connection_.status().refuse(syntaxError,
                                           "Error, blob selection should contain exactly one column\n");
    }
    size_t row_size = 1;
    for (const Column& column : columns_) row_size += column.room;
    // A limit of 3 asks for 3 rows, no limit for 32767, and 0 for 1, as the buffers need at least
    // one place.
    rows_per_fetch_ = static_cast<uint32_t>(rows_left_ < 0 ? most_rows_per_fetch
                                                           : std::clamp(rows_left_, 1, most_rows_per_fetch));
    // Two number columns have 173 bytes each, so row_size is 347 and a fetch takes up to 10485760
    // / 347 + 1 = 30219 rows. The 1 added keeps it at one row at least, however wide the row.
    rows_per_fetch_ = std::min(rows_per_fetch_, static_cast<uint32_t>(fetch_size / row_size + 1));

    uint32_t position = 0;
    for (Column& column : columns_) {
        // Not touched before there are rows, so that small results stay quick.
        column.values = std::make_unique_for_overwrite<char[]>(size_t(rows_per_fetch_) * column.room);
        column.lengths = std::make_unique_for_overwrite<uint16_t[]>(rows_per_fetch_);
        column.indicators = std::make_unique_for_overwrite<int16_t[]>(rows_per_fetch_);
        define_ = nullptr;  // else the vendor takes that of the column before
        if (!connection_.succeeded(g_OCIDefineByPos(
                statement_.get(), &define_, connection_.error(), ++position, column.values.get(), column.room,
                SQLT_STR, column.indicators.get(), column.lengths.get(), nullptr, OCI_DEFAULT))) {
            return false;
        }
    }
    return true;
}

bool DBResult::define_large(const Column& column) {
    // No buffer is given, only the largest length; OCI_DYNAMIC_FETCH makes the fetch ask for one,
    // which receive_pieces() provides through define_.
    return connection_.succeeded(g_OCIDefineByPos(statement_.get(), &define_, connection_.error(), 1, nullptr,
                                                  largest_object, column.large_type, &large_indicator_,
                                                  nullptr, nullptr, OCI_DYNAMIC_FETCH));
}

// ---- rows ---------------------------------------------------------------------------------------

IDBRESULT_CODE DBResult::GetNextRow() {
    if (!statement_ || columns_.empty() || rows_left_ == 0) return end(IDB_NOMORE);
    if (rows_left_ > 0) --rows_left_;
    // Before the first fetch fetched_ is 0, so the first call goes on to fetch(), which leaves
    // row_ at 0. The end may come together with the last rows, so is_at_end_ is asked only when
    // these are used up.
    if (row_ + 1 < fetched_) {
        ++row_;
    } else if (is_at_end_) {
        return end(IDB_NOMORE);
    } else if (const IDBRESULT_CODE code = fetch(); code != IDB_OK) {
        return end(code);
    }
    // Checked row by row, so the whole rows before a cut value are still handed out.
    return is_whole() ? IDB_OK : end(IDB_ERROR);
}

IDBRESULT_CODE DBResult::end(IDBRESULT_CODE code) {
    Release();
    return code;
}

IDBRESULT_CODE DBResult::fetch() {
    row_ = fetched_ = 0;
    large_indicator_ = 0;
    // The arrays start without values, and is_whole() may read this place even when the vendor
    // refused the row.
    if (!is_large_)
        for (Column& column : columns_) column.indicators[0] = 0;
    int answer = g_OCIStmtFetch2(statement_.get(), connection_.error(), rows_per_fetch_, OCI_FETCH_NEXT, 0,
                                 OCI_DEFAULT);
    if (is_large_) answer = receive_pieces(answer);
    is_at_end_ = answer == OCI_NO_DATA;  // which fewer rows than asked for don't say
    if (!is_at_end_ && !connection_.succeeded(answer)) {
        // A single row is refused for a value that is cut: names its column.
        if (!is_large_ && rows_per_fetch_ == 1) is_whole();
        return IDB_ERROR;
    }

    if (!connection_.succeeded(g_OCIAttrGet(statement_.get(), OCI_HTYPE_STMT, &fetched_, nullptr,
                                            OCI_ATTR_ROWS_FETCHED, connection_.error()))) {
        return IDB_ERROR;
    }
    // Without an end, a fetch that succeeded counts as one row at least, even if the vendor's
    // count is 0.
    if (!is_at_end_) fetched_ = std::max(fetched_, 1u);
    return fetched_ > 0 ? IDB_OK : IDB_NOMORE;
}

int DBResult::receive_pieces(int answer) {
    large_value_.clear();
    // A value of 10000 bytes needs at least three pieces of up to 4096. OCI_NEED_DATA asks for
    // another buffer, and any other answer ends the loop.
    for (uint8_t piece = OCI_FIRST_PIECE; answer == OCI_NEED_DATA; piece = OCI_NEXT_PIECE) {
        // Holds the room when asking and the length received afterwards, so it is set anew for
        // each piece.
        piece_length_ = sizeof piece_;
        const int ready = g_OCIStmtSetPieceInfo(define_, OCI_HTYPE_DEFINE, connection_.error(), piece_,
                                                &piece_length_, piece, &large_indicator_, nullptr);
        if (!oci_succeeded(ready)) return ready;
        answer = g_OCIStmtFetch2(statement_.get(), connection_.error(), 1, OCI_FETCH_NEXT, 0, OCI_DEFAULT);
        // The last piece comes with a success instead of OCI_NEED_DATA.
        const bool has_piece = answer == OCI_NEED_DATA || oci_succeeded(answer);
        // Of what is too long to be sent, only so much is kept that it shows.
        if (has_piece && large_value_.size() <= largest_message)
            large_value_.append(piece_, std::min<size_t>(piece_length_, sizeof piece_));
    }
    // A value longer than a piece may count as cut there; that the whole is cut comes as information.
    if (large_indicator_ != value_is_null)
        large_indicator_ = answer == OCI_SUCCESS_WITH_INFO ? value_is_cut : 0;
    return answer;
}

int16_t DBResult::indicator(const Column& column) const {
    return is_large_ ? large_indicator_ : column.indicators[row_];
}

bool DBResult::is_whole() {
    for (const Column& column : columns_) {
        // An indicator above 0 or below -1 means cut; the first such column is named.
        if (indicator(column) != 0 && indicator(column) != value_is_null) {
            return connection_.status().refuse(overSized,
                                               "A value of column '" + column.name + "' is too long");
        }
    }
    return true;
}

std::string_view DBResult::GetColValue(int number, bool& is_null) {
    const Column& column = columns_[size_t(number)];
    is_null = indicator(column) == value_is_null;
    if (is_null) return "";
    if (is_large_) return large_value_;
    // With a room of 11, row 2 starts at byte 22. The view returned points into this buffer, so it
    // holds only until the next fetch or Release().
    const char* const value = column.values.get() + size_t(row_) * column.room;
    return {value, strnlen(value, column.lengths[row_])};
}
