// What every worker answers, whatever its database: one table of requests and the beginnings of their
// replies.
#pragma once

#include <gtest/gtest.h>

#include "workers/testing/hub_side.h"

// Each vendor is one bit, so that an exchange can name several, as in oracle | db2, and 7 is all
// three.
enum Vendor : int { postgresql = 1, oracle = 2, db2 = 4, every_vendor = 7 };

// A reply need only begin as written here, which leaves out what differs between databases, such
// as the text of an error. Several replies must come in this order. With none, nothing is awaited.
struct Exchange {
    Request request;
    std::vector<std::string> replies;
    int vendors = every_vendor;
};

// Sends the requests one by one and hears as many replies as are listed before it goes on. A reply
// too many isn't noticed at once: it is taken for the first reply to the next request and fails
// there.
inline void expect_answers(HubSide& hub, const std::vector<Exchange>& exchanges, int vendor = every_vendor) {
    for (const auto& [request, replies, vendors] : exchanges) {
        if (!(vendors & vendor)) continue;
        // Only for the message of a failure: the name of the request and its texts.
        std::string asked = DGetMessageName(request.id);
        for (const auto& attribute : request.attributes)
            if (const auto* text = std::get_if<std::string>(&attribute.value)) asked += ' ' + *text;
        const int sent = hub.send(request);
        for (const std::string& expected : replies) {
            const std::string heard = hub.hear();
            EXPECT_EQ(heard.substr(0, expected.size()), expected) << asked << "\nwas answered: " << heard;
            // send() returns how many requests there have been, and the worker has to acknowledge
            // each one once, before its first reply. When the third request is answered, the count
            // must be 3. A request without replies is checked with the next one that has some.
            EXPECT_EQ(hub.acknowledged, sent) << asked;
        }
    }
}

// The data doesn't show where a row ends, so the number of rows goes with it. Rows of a wrong
// length are passed on as they are, which the exchanges below use to see them refused.
inline Request rows_for(int binding, const std::vector<std::vector<const char*>>& rows,
                        bool transaction = false) {
    return {MSG_EXECUTEBIND,
            {{IATR_BINDID, binding},
             {IATR_BLOCK, 1},
             {IATR_ROWS, static_cast<int>(rows.size())},
             {IATR_TRANSACTION, transaction},
             {SATR_DATA, binding_rows(rows)}}};
}

// The length is given apart from the data, so it can differ from their size. The row with id 1 has
// to exist if something is to be written.
inline Request blob(const std::string& table, const std::string& column, const std::string& data,
                    int length) {
    return {MSG_WRITEBLOB,
            {{SATR_BLOBTABLE, table},
             {SATR_BLOBCOLUMN, column},
             {SATR_BLOBWHERE, "id = 1"},
             {BATR_BLOBDATA, Bytes{data}},
             {IATR_BLOBLEN, length},
             {IATR_LOBDATATYPE, 13}}};
}

inline Request procedure(const std::string& call) {
    return {MSG_EXEPROC, {{SATR_SQLCMD, call}}};
}

// The worker ends as it should, also in the eyes of a sanitizer.
inline void expect_end(HubSide& hub) {
    hub.send({MSG_DISCONNECTED});
    // Acknowledgements and log messages don't count here, but any other message does. Null alone
    // could also mean that the worker was silent for too long, so the exit code is asked for as
    // well.
    EXPECT_FALSE(hub.receive());
    EXPECT_EQ(hub.program->exit_code(30'000), 0) << hub.program->said();
}

// The exchanges are one story and depend on their order: each finds the table people, the
// transaction and the binding as those before it left them. The database must not have a table
// people at the start, and has none at the end.
inline std::vector<Exchange> shared_exchanges(const Login& login) {
    const Request all = "select id, name from people order by id";
    // A select with rows ends with a reply of its own, while one without rows has only the reply
    // in empty.
    const std::string end = "MSG_RETRIEVED -99", empty = "MSG_RETRIEVED -98", done = "MSG_SQLEXECUTED 1";
    // Later exchanges often prove earlier ones. Id 3 can be inserted again only because the
    // rollback removed it. After the failed insert of id 1, PostgreSQL gives up id 4 too while the
    // others commit it, so the delete behind it brings all vendors back to ids 1 and 2. The rows 7
    // and 1 sent in a transaction fail at 1, and the select that follows must not find 7.
    return {
        {login.request(), {"MSG_DBOPENED 1 'Open DB success'"}},
        {login.request(), {"MSG_ERROR 29 'Data Base is already opened'"}},

        // Plain statements.
        {"create table people (id integer not null primary key, name varchar(40))", {done}},
        {{MSG_EXECSQL}, {"MSG_ERROR -1 'Invalid (null) message param 'SQLCMD''"}},
        {all, {empty}},
        {"insert into people values (1, 'Ada')", {done}},
        {"insert into people values (2, null)", {done}},
        {"insert into people values (1, 'again')", {"MSG_ERROR "}},
        {"select id from nowhere", {"MSG_ERROR "}},
        {"  SELECT name, id from people order by id", {"MSG_RETRIEVED2 1 name id; Ada 1; - 2", end}},
        {"\nselect id from people", {"MSG_ERROR 5 "}},
        {"with a as (select 1 as b) select b from a", {"MSG_ERROR 5 "}},
        {{MSG_EXECSQL, {{SATR_SQLCMD, "select id from people order by id"}, {IATR_ROWS, 1}}},
         {"MSG_RETRIEVED2 1 id; 1", end}},

        // Transactions, by messages and by texts.
        {{MSG_BEGIN}, {"MSG_DONE 1 [BEGIN TRANSACTION]"}},
        {"insert into people values (3, 'Grace')", {done}},
        {{MSG_ROLLBACK}, {"MSG_SQLEXECUTED 1 [ROLLBACK]"}},
        {"begin", {done}},
        {"insert into people values (3, 'Grace')", {done}},
        {"savepoint s", {done}, postgresql | oracle},
        {"insert into people values (4, 'Joan')", {done}, postgresql | oracle},
        {"rollback to s", {done}, postgresql | oracle},
        {"  COMMIT", {done}},
        {"select id from people where id > 2", {"MSG_RETRIEVED2 1 id; 3", end}},
        {{MSG_BEGIN}, {"MSG_DONE 1"}},
        {"insert into people values (4, 'Joan')", {done}},
        {"insert into people values (1, 'again')", {"MSG_ERROR "}},
        {{MSG_COMMIT}, {"MSG_ERROR 37 "}, postgresql},  // which gives the whole transaction up
        {{MSG_COMMIT}, {"MSG_COMMITED 1 [COMMIT TRANSACTION]"}, oracle | db2},
        {"delete from people where id > 2", {done}},
        {{MSG_SETCOMMIT, {{IATR_COMMIT, 0}}}, {"MSG_COMMITOFF 1"}},
        {{MSG_SETCOMMIT, {{IATR_COMMIT, 1}}}, {"MSG_COMMITON 1"}},

        // Bindings.
        {binding("insert into nowhere values (:id)", {{"id", 3, 4}}), {"MSG_ERROR "}, postgresql},
        {binding("insert into people values (:id)", {{"id", 3, 4}, {"name", 2, 40}}), {"MSG_ERROR "}},
        {binding("insert into people values (5)", {}),
         {"MSG_ERROR 26 'Cannot create binding 'insert into people values (5)'"}},
        {binding("insert into people values (:id, :name)", {{"id", 3, 4}, {"name", 2, 40}}),
         {"MSG_CREATEDBIND 1 [insert into people values (:id, :name)] bindid=0"}},
        {rows_for(0, {{"5", "O'Hara\n'); drop table people"}, {"6", nullptr}}), {"MSG_SQLEXECUTED 1 []"}},
        {"select name from people where id > 4 order by id",
         {"MSG_RETRIEVED2 1 name; O'Hara\n'); drop table people; -", end}},
        {rows_for(0, {{"7", "in"}, {"1", "again"}}, true), {"MSG_ERROR "}},
        {"select id from people where id = 7", {empty}},
        {rows_for(0, {{"7", "one"}, {"8"}}), {"MSG_ERROR -1 'Invalid binary binding data' []"}},
        {rows_for(0, {{"7", "8", "one"}}), {"MSG_ERROR -1 'Invalid binary binding data: a row"}},
        {rows_for(1, {{"7", "one"}}), {"MSG_ERROR -1 'Invalid binding id' []"}},
        {rows_for(0, {{"7", "in"}, {"8", "too"}}, true), {"MSG_SQLEXECUTED 1 []"}},
        {"select id from people where id > 6 order by id", {"MSG_RETRIEVED2 1 id; 7; 8", end}},
        {{MSG_CLOSEBIND, {{IATR_BINDID, 0}}}, {"MSG_CLOSEDBIND 1 [Bindign closed]"}},
        {{MSG_CLOSEBIND, {{IATR_BINDID, 0}}}, {"MSG_ERROR -1 'Invalid bind id' [Error close binding]"}},

        // What not every vendor can do.
        {{MSG_EXECSCRIPT,
          {{SATR_SQLCMD, "delete from people;\n; delete from people"}, {SATR_STMTSPRTR, ";"}}},
         {done},
         oracle | db2},
        {{MSG_EXECSCRIPT, {{SATR_SQLCMD, "delete from people"}}}, {"MSG_ERROR 12 "}, postgresql},

        // The worker itself.
        {{MSG_ECHO, {{SATR_DATA, "hello"}}}, {"MSG_ECHO"}},
        {{MSG_NOOP}, {}},
        {{MSG_CLOSEDB}, {"MSG_DBCLOSED 1"}},
        {login.request(), {"MSG_DBOPENED 1"}},
        {"drop table people", {done}},
        {{MSG_CLOSEDB}, {"MSG_DBCLOSED 1"}},
        {"select 1", {"MSG_ERROR 8 'Select error - data base is not opened'", "MSG_LOSTDB 7"}},
    };
}
