// Opening, executing and closing bindings.
#include "database/protocol/protocol.h"
#include "database/protocol/row_values.h"
#include "foundation/lists/xkvlist.h"
#include "workers/framework/hub_link.h"
#include "workers/framework/log.h"
#include "workers/framework/worker.h"

using namespace database_error;
using quorvane::RowValues;

namespace {

// Definition n describes column n, counted from 0. Too many definitions fail, and so do none: with
// 2 columns, a third arrives when column is 2 and is refused.
bool set_columns(IDBBinding& binding, XKVList* definitions, int columns, const char* sql) {
    int column = 0;
    XKVListInitScanLoop(definitions);
    while (const XKVPair* definition = XKVListNextPair(definitions)) {
        const char* name = XKVListKey(definition);
        if (column >= columns) {
            dberrlog("Binding: sql='%s' invalid column number ='%d','%s'\n", sql, column + 1,
                     name ? name : "(null)");
            return false;
        }
        if (!binding.InitColumn(column++, name, XKVListUType(definition), XKVListIntValue(definition)))
            return false;
    }
    if (column == 0) dberrlog("Cannot create binding '%s'\n", sql);
    return column > 0;
}

bool has_dates(XKVList* definitions) {
    constexpr int date = 10;
    // The scan position lives in the list, so each reader starts it anew; set_columns later reads
    // the same list from the front.
    XKVListInitScanLoop(definitions);
    while (const XKVPair* definition = XKVListNextPair(definitions))
        if (XKVListUType(definition) == date) return true;
    return false;
}

}  // namespace

// The binding belongs to this function until it is fully prepared. A failure on the way frees it
// and leaves its slot untaken.
void Worker::fnCreateBind(const message* request) {
    const char* sql = statement_of(request);
    if (!sql) return;
    // A negative count becomes 0, and with 0 columns set_columns always fails, so a binding needs
    // at least one.
    const int columns = std::max(0, integer(request, IATR_COLS));
    const int type = integer(request, IATR_SQLTYPE);
    const char* placeholders = msg_get_string_attrib_value(request, SATR_PLACEHOLD);
    const XKVListOwner definitions(XKVListFromString(placeholders ? placeholders : ""));

    // Looked up before anything is allocated. The id is not reserved; the slot is taken only by
    // open() below.
    const int id = database_.bindings.free_id();
    if (id == -1) return reply(MSG_ERROR, noCreateBind, "Too many bindings are open", sql);
    std::unique_ptr<IDBBinding> binding;
    // Without a connection the binding stays null and takes the same error path as a failed
    // allocation.
    if (IDBConnection* connection = database_.connection())
        binding = connection->CreateBindingEx(sql, definitions && has_dates(definitions.get()) ? 1 : 0);
    if (!binding) {
        dberrlog("Binding: cannot allocate binding  for '%s'\n", sql);
        database_.outcome(false, "Allocate binding");
        return reply_error(sql);
    }
    // The first failing step ends the chain and names the action for the error. One row is set for
    // a start; each execution sets its own number.
    const char* failed = nullptr;
    if (!binding->Init(columns, sql, type))
        failed = "Init binding";
    else if (!set_columns(*binding, definitions.get(), columns, sql))
        failed = "Init binding column";
    else if (!binding->SetRows(1))
        failed = "Set number of rows";
    if (failed) {
        database_.outcome(false, failed);
        return reply_error(sql);
    }

    MessageOwner created = msg_stuff(MSG_CREATEDBIND, DBM_SUCCESS, nullptr, sql);
    msg_add_int_attrib(created.get(), IATR_BINDID, id);
    // The id goes out twice, as an attribute and as a record.
    const KVListOwner record(TKVListCreate());
    TKVListAddInt(record.get(), "BINDID", id);
    add_record(created.get(), record.get());
    // Only now does the table own the binding, and its id can be found.
    database_.bindings.open(id, std::move(binding));
    dblog("created: (bindID):(%d)\n", id);
    fnSendToClient(std::move(created));
}

void Worker::fnExecBind(const message* request) {
    const int id = integer(request, IATR_BINDID);
    IDBBinding* binding = database_.bindings.find(id);
    if (!binding) {
        dblog("fnExecBind: lookup of binding with bind id %d failed!\n", id);
        return reply(MSG_ERROR, DBM_FAILURE, "Invalid binding id", "");
    }
    dblogstmt("Binding:", binding->GetStmt());
    const attrib* data = msg_find_attrib(request, SATR_DATA);
    if (!data) return reply(MSG_ERROR, DBM_FAILURE, "Invalid binding data, attribute missing", "");

    // Declared outside the branch, because execute() runs after it and still needs the texts.
    XKVListOwner records;  // whose texts the binding uses
    int rows;
    if (data->attr_type == attr_string) {
        records.reset(XKVListFromString(data->_attr_value_union._attr_string_value));
        // fill_from_records sends no reply itself, so all its failures are answered here;
        // fill_from_bytes answers its own.
        rows = fill_from_records(*binding, records.get(), request);
        if (rows < 0) return reply(MSG_ERROR, DBM_FAILURE, "Invalid xkvlist binding data", "");
    } else {
        rows = fill_from_bytes(*binding, request);
        if (rows < 0) return;
    }
    execute(*binding, id, rows, integer(request, IATR_TRANSACTION) > 0);
}

void Worker::execute(IDBBinding& binding, int id, int rows, bool transaction) {
    // If the transaction cannot begin, nothing is executed.
    if (transaction && !database_.mfBegin()) return reply_error("Error begin binding transaction");
    dblog("executing binding (bindID),(nrows),(tranf):(%d)(%d)(%d)...\n", id, rows, transaction);
    if (!database_.outcome(binding.Execute(rows), "Execute binding")) {
        // Built before the rollback, which may replace the stored error code and text. The client
        // hears why the execution failed; a failed rollback is only logged.
        MessageOwner error =
            msg_stuff(MSG_ERROR, database_.mfErrorCode(), database_.mfErrorMsg(), "Error execute binding");
        if (transaction && !database_.mfRollback())
            dblog("Error of rollback operation. Error code: %d msg: %s\n", database_.mfErrorCode(),
                  database_.mfErrorMsg());
        return fnSendToClient(std::move(error));
    }
    // Success is reported only after the commit, so a failure here is an error although the rows
    // were executed.
    if (transaction && !database_.mfCommit()) return reply_error("Error commit binding transaction");
    reply(MSG_SQLEXECUTED, DBM_SUCCESS, nullptr, "");
}

// The older form: a list of records, or a single one. The number of rows, or -1.
int Worker::fill_from_records(IDBBinding& binding, XKVList* records, const message* request) {
    if (!records) return -1;
    const auto fill = [&](int row, XKVList* record) {
        // A record must have exactly one pair for each column: with 3 columns, one of 2 pairs is
        // refused.
        if (!record || XKVListGetNumOfPairs(record) != binding.GetCols() || !binding.StartRow(row))
            return false;
        XKVListInitScanLoop(record);
        for (int column = 0; const XKVPair* pair = XKVListNextPair(record); column++) {
            const char* text = XKVListStringValue(pair);
            // For a library below that version the mark is ignored and the text is taken as the
            // value.
            const bool is_null = library_version_ >= VERSION_NULL_INDICATORS && XKVListUType(pair) > 0;
            if (!text || !binding.SetValue(row, column, text, is_null)) return false;
        }
        return binding.EndRow(row);
    };
    // Without a block the list is itself the only record, and becomes row 0.
    if (integer(request, IATR_BLOCK) == 0) return binding.SetRows(1) && fill(0, records) ? 1 : -1;

    // Never more rows than there are records: 5 announced and 3 present give 3. A negative number
    // is refused.
    const int rows = std::min(integer(request, IATR_ROWS), XKVListGetNumOfPairs(records));
    if (rows < 0 || !binding.SetRows(rows)) return -1;
    XKVListInitScanLoop(records);
    // fill() restarts the scan of the inner record only, so this outer scan keeps its place.
    for (int row = 0; row < rows; row++)
        if (!fill(row, XKVListListValue(XKVListNextPair(records)))) return -1;
    return rows;
}

// The number of rows, or -1 after an error reply.
int Worker::fill_from_bytes(IDBBinding& binding, const message* request) {
    const int rows = integer(request, IATR_ROWS);
    const int columns = binding.GetCols();
    int size = 0;
    const auto* bytes = reinterpret_cast<const char*>(msg_get_binary_attrib_value(request, SATR_DATA, &size));
    RowValues data({bytes, bytes ? static_cast<size_t>(size) : 0},
                   library_version_ >= VERSION_NULL_INDICATORS);
    // For faulty data, where the binding has no error to tell. `refused` is for a step that the
    // binding itself declined, and records that outcome before it replies.
    const auto malformed = [this](const char* text = "Invalid binary binding data") {
        reply(MSG_ERROR, DBM_FAILURE, text, "");
        return -1;
    };
    const auto refused = [this](const char* action) {
        database_.outcome(false, action);
        reply_error("Error of the preparing execution of binding");
        return -1;
    };
    // Checked before SetRows, so that a row count the data cannot fill never reaches the binding.
    // The product is taken in 64 bits, as 100000 rows of 50000 columns exceed 32. At least one
    // column is counted, or any number of rows would come to 0.
    if (!bytes || integer(request, IATR_BLOCK) == 0 || rows < 0 ||
        !data.can_hold(int64_t{rows} * std::max(columns, 1)))
        return malformed();

    if (!binding.SetRows(rows)) return refused("Set number of rows");
    const bool dump = Verbose > 2 && Debug > 4;
    if (dump) dblog("BINDING data (%d rows, %d columns):\n", rows, columns);
    for (int row = 0; row < rows; row++) {
        if (!binding.StartRow(row)) return refused("Set value of the binding");
        for (int column = 0; column < columns; column++) {
            unsigned char is_null = 0;
            // Values lie row by row without row marks, so the order of these loops alone decides
            // where each belongs. Null means that no further value could be read.
            const char* text = data.next(is_null);
            if (!text) return malformed();
            if (dump) dblog("[%2d,%2d] %s\n", row, column, is_null ? "NULL" : text);
            if (!binding.SetValue(row, column, text, is_null)) return refused("Set value of the binding");
        }
        if (!binding.EndRow(row)) return refused("Set value of the binding");
    }
    // 2 rows of 3 columns must use up exactly 6 values. A seventh fails the request after all are
    // set, but before anything is executed.
    if (!data.at_end())  // which has shifted the values behind it
        return malformed("Invalid binary binding data: a row was begun and left, or has too many values");
    return rows;
}

void Worker::fnCloseBind(const message* request) {
    const int id = integer(request, IATR_BINDID);
    // Closing destroys the binding at once. An unknown id or another worker's gives an error, and
    // both answers carry the id back.
    MessageOwner closed = database_.bindings.close(id)
                              ? msg_stuff(MSG_CLOSEDBIND, DBM_SUCCESS, nullptr, "Bindign closed")
                              : msg_stuff(MSG_ERROR, DBM_FAILURE, "Invalid bind id", "Error close binding");
    msg_add_int_attrib(closed.get(), IATR_BINDID, id);
    fnSendToClient(std::move(closed));
}
