// Synchronous calls: they wait for the last reply to their request and gather what comes before it.
#include <cstdlib>
#include <cstring>

#include "database/results.h"
#include "foundation/threads/process_end.h"

using namespace quorvane;

namespace {

// The values of one field over the rows. Only rows that have the field add to it, so columns can
// differ in length.
struct Column {
    std::string name;
    std::vector<std::string> values;
    int last_row = 0;  // that gave a value
};

constexpr int unreadable = 0;  // an outcome

// Gathers the replies to one request into the result until there is an outcome: 1 when the last
// reply has come, 0 for one that can't be read, otherwise the code of a failure. Values stay in
// columns_ until keep_columns() moves them to the plain arrays that the caller sees.
class Call {
public:
    Call(int message, SyncQueryResult& result) : message_(message), result_(result) {}

    std::optional<int> outcome;  // none: it goes on

    void received(const Handle& handle, const Packet& reply) {
        // Replies that arrive after the outcome are dropped, so they can't change a finished
        // result.
        if (outcome) return;
        if (!reply.is_readable()) {
            outcome = unreadable;
            return;
        }
        result_.msgID = reply.id();
        // A row that couldn't be read stays told, whatever the end says.
        if (result_.status != DBM_ERROR || reply.id() == MSG_ERROR) result_.status = reply.status();
        switch (reply.id()) {
            case MSG_DISCONNECTED:
            case MSG_CONNLOST:
            case MSG_LOSTDB:
                return fail_with(DBM_LOSTDB, reply);
            case MSG_ERROR:
                return fail_with(-1, reply);
            case MSG_RETRIEVED_CASS:
                keep_cassandra_rows(reply);
                break;
            case MSG_RETRIEVED2:
                // A batch that can't be read adds no rows, but the reply may still be the last one
                // and end the call.
                if (const auto batch = read_batch(handle, reply))
                    for (int row = 0; row < batch->rows; ++row) {
                        ++row_;
                        for (int column = 0; column < batch->columns; ++column)
                            add(batch->names[size_t(column)], batch->value(row, column));
                    }
                break;
            default:
                // The record lives until the end of this statement, which is enough as
                // add_record() copies each value.
                add_record(read_record(handle, reply).get());
        }
        if (is_last_reply(message_, reply)) outcome = 1;
    }

    void keep_columns();

private:
    void fail_with(int failure, const Packet& reply) {
        outcome = failure;
        const std::string_view text = reply.text(SATR_ERRORMSG);
        // strndup() allocates with malloc(), matching the free() in DSyncRelease(). Without a text
        // errMsg stays null.
        if (text.data()) result_.errMsg = strndup(text.data(), text.size());
    }

    // Within a row, the n-th value of a name belongs to the n-th column of that name.
    void add(const char* name, std::string_view value) {
        // A row with two fields named "id" gives two columns: the first value marks its column
        // with this row, so the second passes over it and makes another. In the next row both are
        // found again in the same order. New columns go to the end, so fields keep the order in
        // which they first appeared.
        auto column = std::find_if(columns_.begin(), columns_.end(), [&](const Column& column) {
            return column.last_row != row_ && column.name == name;
        });
        if (column == columns_.end()) column = columns_.insert(column, {name, {}});
        column->values.emplace_back(value);
        column->last_row = row_;
    }
    void add_record(const TKVList* record) {
        // Counted even for a reply without a record: the number only tells rows apart and isn't
        // reported as their count.
        ++row_;
        for (const TKVPair* pair = record ? record->list : nullptr; pair; pair = pair->kv_next) {
            // Integers become decimal text, and strings and binaries are taken by length, so zeros
            // inside them survive. Pairs of other types are left out.
            if (pair->type == KVTypeInt)
                add(pair->key, std::to_string(pair->_value._int_value));
            else if (pair->type == KVTypeString || pair->type == KVTypeBinary)
                add(pair->key, {pair->_value._string_value, size_t(pair->length)});
        }
    }
    void keep_cassandra_rows(const Packet& reply);

    const int message_;
    SyncQueryResult& result_;
    std::vector<Column> columns_;
    int row_ = 0;  // the present one, from 1
};

// The closing zero isn't part of the length, but DSyncGetRow() counts on it. The caller frees the
// copy with delete[].
char* copied(std::string_view bytes) {
    char* copy = new char[bytes.size() + 1];
    *std::copy(bytes.begin(), bytes.end(), copy) = '\0';
    return copy;
}

void Call::keep_columns() {
    // Without columns the list stays null and the count 0, as ask_and_wait() set them.
    if (columns_.empty()) return;
    result_.numOfFields = int(columns_.size());
    result_.list = new FieldValues[columns_.size()];
    for (size_t i = 0; i < columns_.size(); ++i) {
        const std::vector<std::string>& values = columns_[i].values;
        FieldValues& field = result_.list[i];
        field = {copied(columns_[i].name), int(values.size()), new char*[values.size()],
                 new int*[values.size()], new int[values.size()]};
        for (size_t row = 0; row < values.size(); ++row) {
            field.values[row] = copied(values[row]);
            field.vlength[row] = int(values[row].size());
            // The lengths are stored in vlength, and length only points into it, so the numbers
            // have one owner.
            field.length[row] = &field.vlength[row];
        }
    }
}

// The result owns what its pointers lead to, behind the record that it shows.
struct OwnedCassandraRows : CassRecords {
    // The bytes of the reply, kept here because the rows are read from this copy.
    std::string reply;
    CassandraRows rows;
};

// Rows gathered so far in the ordinary form are discarded. The reply is copied before it is read,
// so that nothing in the rows refers to a packet that may be gone after the callback. If reading
// fails, the copy is freed and cRec isn't changed.
void Call::keep_cassandra_rows(const Packet& reply) {
    columns_.clear();
    auto owned = std::make_unique<OwnedCassandraRows>();
    owned->reply.assign(static_cast<const char*>(reply.data()), reply.size());
    auto rows = read_cassandra_rows(Packet(owned->reply.data(), owned->reply.size()));
    if (!rows) return;
    owned->rows = std::move(*rows);
    // Sets only the base part, which is what the caller sees through cRec; DSyncRelease() casts
    // back to delete the whole.
    static_cast<CassRecords&>(*owned) = owned->rows.records;
    result_.cRec = owned.release();
}

// Milliseconds; 0 only once the process has been told to end.
int time_left() {
    using namespace std::chrono;
    // Rounded up, so that 0.2 ms left still counts as 1; a deadline that has passed gives 0
    // instead of a negative wait.
    return std::max(int(ceil<milliseconds>(end_deadline() - steady_clock::now()).count()), 0);
}

}  // namespace

// Returns the outcome of the call if there is one. Otherwise it is DBM_LOSTDB when the request
// couldn't be sent because the connection had gone, and -1 when the call was refused or the wait
// ended without a last reply.
int quorvane::ask_and_wait(int number, SyncQueryResult* result, const std::optional<Request>& request,
                           int modes) {
    // Overwrites the pointers without freeing them, so a result that is used again has to be
    // released first.
    if (result) *result = {};  // whatever happens here, the caller releases it
    if (!result || !request || !time_left()) return -1;
    const HandleOwner handle = find_handle(number, modes, request->least_version);
    if (!handle) return -1;
    // A handle has room for one waiting call, whose replies would otherwise mix with those of this
    // one.
    if (handle->call)
        return fail(*handle, database_error::DBLInvalidParam, "Another call waits on connection %d", number);
    if (request->message != MSG_OPENDB && handle->link && !handle->link->is_asked_to_open())
        return fail(*handle, database_error::dbNotOpened,
                    "The database of connection %d isn't open: DB_CONFIGURE or DSyncOpenDatabaseEx opens it",
                    number);
    Call call(request->message, *result);
    int sent;
    {
        // Replies go to this call only within the block; the guard is gone before the result is
        // filled in.
        const CallWaits waits(*handle, [&](const Packet& reply) { call.received(*handle, reply); });
        sent = send(*handle, *request, 1);
        if (sent == -1 && handle->link) return -1;  // else the connection was lost before
        // The link is tested again on each turn, as it may be lost during the wait. The loop also
        // stops when the wait reports failure or the process runs out of time.
        while (!call.outcome && handle->link && time_left() && handle->link->wait(time_left())) {
        }
    }
    if (call.outcome)
        put_off_end(std::chrono::steady_clock::now() + time_to_end);  // there may be more to store
    call.keep_columns();
    // No outcome means that the last reply never came, so this is reported like a lost connection,
    // and the line below ends the connection.
    if (!call.outcome) result->msgID = MSG_DISCONNECTED;
    if (call.outcome == unreadable || result->msgID == MSG_DISCONNECTED) end_connection(*handle);
    return call.outcome.value_or(sent == -1 ? int(DBM_LOSTDB) : -1);
}

// ---- results --------------------------------------------------------------------------------------------

int DSyncGetRowsNumber(const SyncQueryResult* result) {
    int rows = 0;
    // Columns can differ in length, so the longest one counts. A null result gives 0.
    for (int i = 0; result && i < result->numOfFields; ++i) rows = std::max(rows, result->list[i].rows);
    return rows;
}

namespace {

// Builds one row across the columns. A null result gives null, while a row out of range, negative
// ones included, gives an empty list; a column too short for the row is left out.
template <class Add>
TKVList* row_of(const SyncQueryResult* result, int row, Add add) {
    if (!result) return nullptr;
    TKVList* list = TKVListCreate();
    for (int i = 0; i < result->numOfFields; ++i) {
        const FieldValues& field = result->list[i];
        if (row >= 0 && row < field.rows) add(list, field.name, field.values[row], field.vlength[row]);
    }
    return list;
}

}  // namespace

TKVList* DSyncGetRow(const SyncQueryResult* result, int row) {
    return row_of(result, row, [](TKVList* list, const char* name, const char* value, int length) {
        // One byte more than the value, so that it can be read as a C string: "abc" is added with
        // length 4.
        TKVListAddBinary(list, name, value, length + 1);  // with the closing zero
    });
}

TKVList* DSyncGetBlobRow(const SyncQueryResult* result, int row) {
    return row_of(result, row, [](TKVList* list, const char* name, const char* value, int length) {
        // Here the length is exact, without the closing zero. An empty value is added as an empty
        // string and not as a binary of length 0.
        length ? TKVListAddBinary(list, name, value, length) : TKVListAddString(list, name, "");
    });
}

// Undoes what keep_columns(), fail_with() and keep_cassandra_rows() allocated, each with its
// matching call. The struct itself remains the caller's. Pointers and count are cleared at the
// end, so a second release finds nothing to free.
void DSyncRelease(SyncQueryResult* result) {
    if (!result) return;
    for (int i = 0; i < result->numOfFields; ++i) {
        FieldValues& field = result->list[i];
        for (int row = 0; row < field.rows; ++row) delete[] field.values[row];
        delete[] field.name;
        delete[] field.values;
        // Only the array of pointers; the numbers they lead to go with vlength.
        delete[] field.length;
        delete[] field.vlength;
    }
    delete[] result->list;
    free(result->errMsg);
    // The cast back to the type that was allocated is needed so that the reply and its rows are
    // destroyed too.
    delete static_cast<OwnedCassandraRows*>(result->cRec);
    result->list = nullptr;
    result->numOfFields = 0;
    result->errMsg = nullptr;
    result->cRec = nullptr;
}
