// The requests that are no rows and no bindings.
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "database/protocol/protocol.h"
#include "workers/framework/access_point.h"
#include "workers/framework/hub_link.h"
#include "workers/framework/log.h"
#include "workers/framework/statements.h"
#include "workers/framework/worker.h"

using namespace database_error;

namespace {

std::string text_of(const message* request, gc_id_t id, const char* name) {
    const char* text = msg_get_string_attrib_value(request, id);
    if (!text) dberrlog("Invalid parametr '%s' value '(null)'\n", name);
    return text ? text : "";
}

void read_version(const message* request, gc_id_t id, int& version) {
    if (msg_find_attrib(request, id)) version = integer(request, id);
}

}  // namespace

// ---- the database -------------------------------------------------------------------------------

void Worker::fnOpenDB(const message* request) {
    if (database_.is_open()) {
        if (Verbose > 0) dblog("Open DB error - Database is already opened\n");
        return reply(MSG_ERROR, dravelError, "Data Base is already opened");
    }
    const std::string user = text_of(request, SATR_USERNAME, "username");
    const std::string password = text_of(request, SATR_PASSWORD, "password");
    read_version(request, IATR_PROTOCOL_VERSION, server_version_);
    read_version(request, IATR_PROTOCOL_VERSION2, library_version_);
    dblog("Protocols versions: dravel='%.8x' tarnwick='%.8x' dblib='%.8x'\n", database_protocol_version,
          server_version_, library_version_);
    const char* database = msg_get_string_attrib_value(request, SATR_DATABASE);
    const std::string server = text_of(request, SATR_TARNWICK, "tarnwick");
    keep_access_point(KVListOwner(msg_get_kvlist_attrib_value(request, TKVATR_DAP)));

    const bool opened = database_.Create_Database(user, password, database ? database : "", server);
    if (request->msg_id == MSG_RECONNECT) {
        if (opened) return reply(MSG_RECONNECTED, DBM_SUCCESS);
        dblog("Couldn't reconnect to database\n");
        return reply(MSG_RECONNECTED, dbNotOpened, database_.mfErrorMsg());
    }
    if (opened) return reply(MSG_DBOPENED, DBM_SUCCESS, "Open DB success");
    reply(MSG_ERROR, dbNotOpened, database_.mfErrorMsg());
    fnSendLostDB();
}

void Worker::fnCloseDB(const message*) {
    if (Verbose > 0) dblog("CloseDB request\n");
    database_.mfDbFree();
    reply(MSG_DBCLOSED, DBM_SUCCESS);
}

void Worker::fnGetVersion(const message*) {
    const KVListOwner record(TKVListCreate());
    TKVListAddString(record.get(), "VERSION", manager_.GetVersion());
    TKVListAddString(record.get(), "DATABASE", manager_.GetVendorName());
    MessageOwner version = msg_stuff(MSG_VERSION, DBM_SUCCESS);
    add_record(version.get(), record.get());
    fnSendToClient(std::move(version));
}

void Worker::fnGetLocale(const message*) {
    MessageOwner locale = msg_stuff(MSG_LOCALE, DBM_SUCCESS);
    if (const std::vector<DbLocale> entries = manager_.GetLocale(); !entries.empty()) {
        const KVListOwner record(TKVListCreate());
        for (const DbLocale& entry : entries)
            TKVListAddString(record.get(), entry.name.c_str(), entry.value.c_str());
        TKVListAddString(record.get(), "profile", "1000");  // ticks of IATR_PROFILE_TIME in a second
        add_record(locale.get(), record.get());
    }
    fnSendToClient(std::move(locale));
}

// ---- statements ---------------------------------------------------------------------------------

const char* Worker::statement_of(const message* request) {
    const char* sql = msg_get_string_attrib_value(request, SATR_SQLCMD);
    if (!sql) reply(MSG_ERROR, DBM_FAILURE, "Invalid (null) message param 'SQLCMD'");
    return sql;
}

void Worker::fnExecSQL(const message* request) {
    const char* sql = statement_of(request);
    if (!sql) return;
    dblogstmt("SQL:", sql);
    switch (keyword_of(sql)) {
        case Keyword::select:
            select(sql, integer(request, IATR_ROWS));
            break;
        case Keyword::begin:
            reply_done(database_.mfBegin(), MSG_SQLEXECUTED);
            break;
        case Keyword::commit:
            reply_done(database_.mfCommit(), MSG_SQLEXECUTED);
            break;
        case Keyword::rollback:
            reply_done(database_.mfRollback(), MSG_SQLEXECUTED);
            break;
        case Keyword::none:
            reply_done(database_.mfExec(sql), MSG_SQLEXECUTED);
            break;
    }
}

void Worker::fnProcedure(const message* request) {
    const char* call = statement_of(request);
    if (!call) return;
    dblogstmt("execute sp:", call);
    if (!database_.mfProcedure(call) || !send_procedure_rows()) return reply_error();
    send_parameters();
    if (!arguments_.result_table.empty()) {
        if (Verbose > 2) dblog("SP, Selecting data from result table: %s\n", arguments_.result_table.c_str());
        if (!select(("select * from " + arguments_.result_table).c_str(), -1)) return;
    }
    reply(MSG_PROCCOMPLETED, DBM_SUCCESS, "The procedure completed ok.");
}

void Worker::fnExecScript(const message* request) {
    const char* script = statement_of(request);
    if (!script) return;
    dblogstmt("SQL Script:", script);
    reply_done(database_.mfExecScript(script, msg_get_string_attrib_value(request, SATR_STMTSPRTR)),
               MSG_SQLEXECUTED);
}

// ---- transactions -------------------------------------------------------------------------------

void Worker::fnExecBegin(const message*) {
    if (!database_.mfBegin()) return reply_error();
    reply(MSG_DONE, DBM_SUCCESS, nullptr, "BEGIN TRANSACTION");
}

void Worker::fnExecCommit(const message*) {
    reply_done(database_.mfCommit(), MSG_COMMITED, "COMMIT TRANSACTION");
}

void Worker::fnExecRollback(const message*) {
    reply_done(database_.mfRollback(), MSG_SQLEXECUTED, "ROLLBACK");
}

void Worker::fnSetCommit(const message* request) {
    const int mode = integer(request, IATR_COMMIT);
    const size_t dot = arguments_.identity.find('.');
    if (Verbose > 0) dblog("SET COMMIT FLAG %u\n", static_cast<unsigned>(mode));
    if (!database_.mfSetCommit(mode != 0)) {
        reply_error();
        if (dot == std::string::npos) return;
        // Its copies would now go by another mode.
        dblog("Couldn't change commit mode in multidravel configuration,sending MSG_LOSTDB...\n");
        fnSendLostDB();
    } else if (dot == std::string::npos || std::atoi(&arguments_.identity[dot + 1]) == 1) {
        reply(mode ? MSG_COMMITON : MSG_COMMITOFF, DBM_SUCCESS);
    } else if (Verbose > 2) {
        dblog("MSG_SETCOMMIT to %u done\n", static_cast<unsigned>(mode));  // the first copy answers for all
    }
}

// ---- large values and arrays --------------------------------------------------------------------

void Worker::fnWriteBlob(const message* request) {
    constexpr int binary = 13;
    const std::string table = text_of(request, SATR_BLOBTABLE, "blob tablename");
    const std::string column = text_of(request, SATR_BLOBCOLUMN, "blob column name");
    const std::string where = text_of(request, SATR_BLOBWHERE, "blob where expression");
    const int type = negotiated() >= VERSION_TEXT_OBJECTS ? integer(request, IATR_LOBDATATYPE) : binary;

    const int announced = integer(request, IATR_BLOBLEN);
    int length = 0;
    const auto* data =
        reinterpret_cast<const char*>(msg_get_binary_attrib_value(request, BATR_BLOBDATA, &length));
    if (negotiated() < VERSION_BINARY_DATA && (!data || length != announced)) {
        data = msg_get_string_attrib_value(request, SATR_BLOBDATA);
        length = data ? static_cast<int>(strlen(data)) : 0;
    }
    if (!data || length != announced)
        return reply(MSG_ERROR, overSized, "Blob data corrupt, size mismath", "WRITE BLOB");

    if (Verbose > 0)
        dblog("WRITE BLOB DATA( len = %d, type = %d ): TABLE - %s, FIELD - %s, WHERE %s\n", length, type,
              table.c_str(), column.c_str(), where.c_str());
    reply_done(database_.mfWriteBlob(table.c_str(), column.c_str(), where.c_str(), data, length, type),
               MSG_SQLEXECUTED, "WRITE BLOB");
}

void Worker::fnBulkInsert(const message* request) {
    const int rows = integer(request, IATR_NUMBEROFROWS);
    const int variables = integer(request, IATR_NUMBEROFFIELDS);
    const char* sql = statement_of(request);
    if (!sql) return;
    const KVListOwner columns(msg_get_kvlist_attrib_value(request, LATR_VALUES));
    if (!columns) return reply(MSG_ERROR, nullReference, "null data to insert");
    if (Verbose > 2) dblog("Bulk insert, '%d' vars, '%d' rows\n", variables, rows);
    dblogstmt("Bulk instert:", sql);

    constexpr int most_variables = 99;  // which the keys can number
    bool fits = rows >= 0 && variables >= 0 && variables <= most_variables;
    std::vector<int> lengths;
    std::vector<const char*> values;
    for (int i = 1; fits && i <= variables; i++) {
        const char key[] = {'l', 'e', 'n', static_cast<char>('0' + i / 10), static_cast<char>('0' + i % 10),
                            '\0'};
        const TKVPair* column = TKVListGetPair(columns.get(), key + 3);
        lengths.push_back(TKVListGetIntValue(columns.get(), key));
        values.push_back(reinterpret_cast<const char*>(TKVListBinaryValue(column)));
        fits = values.back() && lengths.back() >= 0 &&
               int64_t{lengths.back()} * rows <= TKVListBinaryLength(column);
    }
    if (!fits) return reply(MSG_ERROR, overSized, "Array data corrupt, size mismatch");
    if (!database_.mfInsertArray(sql, rows, variables, lengths.data(), values.data())) return reply_error();
    reply(MSG_SQLEXECUTED, DBM_SUCCESS, "Bulk isert Ok");
}

// ---- the worker itself --------------------------------------------------------------------------

void Worker::fnSetVerbose(const message*) {
    Verbose = request_id_ < 0 ? 4 : request_id_;  // it travels as the request's number
    dblog("Verbose mode changed to level='%d'\n", Verbose);
}

// The framing of this connection never changes.
void Worker::fnSetExtPackets(const message*) {
    if (Verbose > 2) dblog("Chmode to extended packet\n");
}

void Worker::fnEcho(const message* request) {
    if (msg_get_packed_size(request) <= database_packet_size) fnSendToClient(MessageOwner(msg_copy(request)));
}

void Worker::fnProcessDisconnection(const message*) {
    fprintf(stderr, "Termination requested, exiting...\n");
    ended_ = true;
}
