// Rows on their way to the client: in batches, or one by one for clients that don't know those.
#include "database/protocol/protocol.h"
#include "foundation/lists/kvlist_packed.h"
#include "foundation/lists/xkvlist.h"
#include "workers/framework/hub_link.h"
#include "workers/framework/log.h"
#include "workers/framework/values.h"
#include "workers/framework/worker.h"

using namespace database_error;

namespace {

constexpr size_t batch_size = 9000;  // the first row that goes beyond it is the last
constexpr int largest_record = 65535;

std::string column_name(IDBResult& result, int column) {
    std::string name = result.GetColName(column);
    return name.empty() ? "Expression" : name;
}

KVListOwner row_of(IDBResult& result) {
    KVListOwner row(TKVListCreate());
    for (int column = 0; column < result.GetColsNumber(); column++) {
        bool is_null = false;
        const std::string value(result.GetColValue(column, is_null));
        const std::string name = column_name(result, column);
        if (result.IsBlob() && !is_null && !value.empty())
            TKVListAddBinary(row.get(), name.c_str(), value.data(), static_cast<int>(value.size()));
        else
            TKVListAddString(row.get(), name.c_str(), is_null ? "" : value.c_str());
    }
    return row;
}

void add_row(IDBResult& result, int columns, bool has_indicators, std::string& rows) {
    for (int column = 0; column < columns; column++) {
        bool is_null = false;
        const std::string_view value = result.GetColValue(column, is_null);
        if (has_indicators) rows += is_null ? '\1' : '\0';
        if (!is_null) rows += value.substr(0, value.find('\0'));
        rows += '\0';
    }
}

}  // namespace

bool Worker::add_record(message* reply, const TKVList* record) {
    if (TKVListPackedSize(record) > largest_record) return false;
    msg_add_kvlist(reply, SATR_RECORD, record);
    return true;
}

// With its end status or error; false after an error, or when nobody listens.
bool Worker::select(const char* sql, int limit) {
    if (!database_.mfSelect(sql, limit)) return reply_error(), false;
    if (Verbose > 2) dblog("Executed SQL statement 'SELECT', start retrieve records...\n");
    return negotiated() >= VERSION_BATCHES ? send_batches() : send_single_rows();
}

bool Worker::send_batches() {
    IDBResult& result = database_.result();
    const int columns = result.GetColsNumber();
    std::string header;
    for (int column = 0; column < columns; column++) header.append(column_name(result, column)) += '\0';

    std::string rows;
    int count = 0;
    bool any = false;
    const auto send = [&] {
        if (rows.empty()) return;
        MessageOwner batch = msg_stuff(MSG_RETRIEVED2, DBM_SUCCESS);
        msg_add_int_attrib(batch.get(), IATR_ROWS, count);
        msg_add_int_attrib(batch.get(), IATR_COLS, columns);
        msg_add_binary_attrib(batch.get(), SATR_HEADER, header.data(), static_cast<int>(header.size()));
        msg_add_binary_attrib(batch.get(), SATR_RECORDS, rows.data(), static_cast<int>(rows.size()));
        fnSendToClient(std::move(batch));
        send_at_once();  // the hub reads while the next ones are fetched
        if (Verbose) dblog("rows retrieved (%d)\n", count);
        rows.clear();
        count = 0;
    };

    IDBRESULT_CODE fetched;
    while ((fetched = result.GetNextRow()) == IDB_OK) {
        if (hub_is_gone()) return false;
        any = true;
        if (result.IsBlob()) {
            send_object(result);
            continue;
        }
        const size_t before = rows.size();
        add_row(result, columns, library_version_ >= VERSION_NULL_INDICATORS, rows);
        if (rows.size() > largest_message) {
            rows.resize(before);
            send();
            result.Release();
            reply(MSG_ERROR, overSized, "A row is too long to be sent");
            return false;
        }
        count++;
        if (rows.size() > batch_size) send();
    }
    send();
    return end_rows(fetched, any);
}

bool Worker::send_single_rows() {
    IDBResult& result = database_.result();
    IDBRESULT_CODE fetched;
    bool any = false;
    for (; (fetched = result.GetNextRow()) == IDB_OK; any = true) {
        if (hub_is_gone()) return false;
        if (result.IsBlob()) {
            send_object(result);
            continue;
        }
        MessageOwner row = msg_stuff(MSG_RETRIEVED, DBM_SUCCESS);
        if (!add_record(row.get(), row_of(result).get())) {
            constexpr char fault[] = "5.1 String is very long for packing TKVList";
            result.Release();
            reply(MSG_RETRIEVED, DBM_ERROR, fault, "");
            reply(MSG_ERROR, overSized, fault);
            return false;
        }
        fnSendToClient(std::move(row));
    }
    return end_rows(fetched, any);
}

bool Worker::end_rows(IDBRESULT_CODE fetched, bool any) {
    if (fetched == IDB_NOMORE) {
        reply(MSG_RETRIEVED, any ? DBM_NOMORE : DBM_EMPTY);
        return true;
    }
    if (Verbose > 0) dblog("Select error\n");
    database_.outcome(false, "Fetching");
    reply_error();
    return false;
}

// The row of a result that carries a large object, which is its only column.
void Worker::send_object(IDBResult& result) {
    MessageOwner row = msg_stuff(MSG_RETRIEVED, DBM_SUCCESS);
    if (negotiated() <= VERSION_BINARY_DATA) {
        if (add_record(row.get(), row_of(result).get())) return fnSendToClient(std::move(row));
        return reply(MSG_RETRIEVED, DBM_ERROR, "5.1 Data is very long for packing TKVList", "");
    }
    const std::string name = column_name(result, 0);
    bool is_null = false;
    const std::string_view value = result.GetColValue(0, is_null);
    const XKVListOwner record(XKVListCreate());
    if (is_null || value.empty())
        XKVListAddString(record.get(), name.c_str(), "");
    else
        XKVListAddBinary(record.get(), name.c_str(), value.data(), static_cast<int>(value.size()));
    int length = 0;
    const void* packed = XKVListGetPacked(record.get(), XKVFormatXKVList, &length);
    if (!packed || length > largest_message)
        return reply(MSG_RETRIEVED, DBM_ERROR, "6.5 Data is very long for packing TKVList", "");
    msg_add_binary_attrib(row.get(), XATR_RECORD, packed, length);
    fnSendToClient(std::move(row));
}

// ---- procedures ---------------------------------------------------------------------------------

// False when the rows broke off, or nobody listens.
bool Worker::send_procedure_rows() {
    IDBResult& result = database_.result();
    IDBRESULT_CODE fetched;
    while ((fetched = result.GetNextRow()) == IDB_OK) {
        if (hub_is_gone()) return false;
        MessageOwner row = msg_stuff(MSG_RETRIEVED, DBM_SUCCESS);
        if (add_record(row.get(), row_of(result).get()))
            fnSendToClient(std::move(row));
        else
            reply(MSG_RETRIEVED, DBM_ERROR);
    }
    if (fetched == IDB_NOMORE) return true;
    database_.outcome(false, "Fetching");
    reply(MSG_RETRIEVED, DBM_ERROR);
    return false;
}

void Worker::send_parameters() {
    IDBResult& result = database_.result();
    const int count = result.GetParsNumber();
    if (count == 0) return;
    const KVListOwner parameters(TKVListCreate());
    for (int i = 0; i < count; i++) {
        bool is_null = false;
        const std::string value(result.GetParValue(i, is_null));
        TKVListAddString(parameters.get(), result.GetParName(i).c_str(), is_null ? "" : value.c_str());
    }
    result.Release();
    MessageOwner record = msg_stuff(MSG_RETRIEVED, DBM_SUCCESS, nullptr, "SP Params");
    if (add_record(record.get(), parameters.get()))
        fnSendToClient(std::move(record));
    else
        reply(MSG_RETRIEVED, DBM_ERROR, "Proc params very long");
}
