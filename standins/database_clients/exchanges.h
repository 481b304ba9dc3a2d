// Requests that need a stand-in, and what the workers for Oracle and DB2 answer.
#pragma once

#include "foundation/lists/kvlist_packed.h"
#include "standins/database_clients/testing.h"
#include "workers/testing/exchanges.h"

// Packs one array of values for each column into the bytes of LATR_VALUES. A column is numbered
// from 1, and its key has a zero in front: the first column puts its length under len01 and its
// values, joined without separators, under 01. The fixed zero gives keys of two digits for up to
// nine columns.
inline Bytes column_arrays(const std::vector<std::pair<int, std::string>>& columns) {
    const KVListOwner list(TKVListCreate());
    for (size_t i = 0; i < columns.size(); ++i) {
        const auto& [length, elements] = columns[i];
        const std::string number = "0" + std::to_string(i + 1);
        TKVListAddInt(list.get(), ("len" + number).c_str(), length);
        TKVListAddBinary(list.get(), number.c_str(), elements.data(), int(elements.size()));
    }
    int length = 0;
    // TKVListPack hands over memory that free must release, hence the deleter.
    const std::unique_ptr<char, decltype(&free)> packed(TKVListPack(list.get(), &length), free);
    return {{packed.get() + 2, size_t(length) - 2}};  // the message puts the length in front again
}

inline std::vector<Exchange> object_exchanges(const Login& login) {
    const std::string done = "MSG_SQLEXECUTED 1", end = "MSG_RETRIEVED -99";
    // Two rows of two fields. The first column has elements of one byte, so 23 means the ids 2 and
    // 3. The second has elements of four bytes: it's fills the first, and four zero bytes make the
    // second an empty note. The size 8 is given because a plain literal would end at its first
    // zero byte.
    const Request insert = {MSG_BULKINSERT,
                            {{SATR_SQLCMD, "insert into files (id, note) values (?, '?')"},
                             {IATR_NUMBEROFROWS, 2},
                             {IATR_NUMBEROFFIELDS, 2},
                             {LATR_VALUES, column_arrays({{1, "23"}, {4, std::string("it's\0\0\0\0", 8)}})}}};
    // Takes the definitions and the number of columns separately, so that the two can contradict
    // each other.
    const auto odd_binding = [](const char* definitions, int columns) {
        return Request(MSG_CREATEBIND, {{SATR_SQLCMD, "insert into files (id) values (:id)"},
                                        {SATR_PLACEHOLD, definitions},
                                        {IATR_COLS, columns}});
    };
    // The order counts: the table must exist before its rows, row 1 before its blob is written,
    // and the procedure twice before it is called. With a=4 it selects 4 and sets b to 8.
    return {
        {login.request(), {"MSG_DBOPENED 1"}},
        {"create table files (id integer, data blob, note varchar(10))", {done}},
        {"insert into files (id) values (1)", {done}},
        {blob("files", "data", std::string("\0\xFF", 2), 2), {"MSG_SQLEXECUTED 1 [WRITE BLOB]"}},
        {"select data from files where id = 1", {"MSG_RETRIEVED 1 data=2 bytes", end}},
        {"select id, data from files", {"MSG_ERROR 26 "}},

        {"insert into stored_procedures values ('twice', 'a,b', 'select :a as x; set b = 2 * :a')", {done}},
        {procedure("twice a=4, b=@out"),
         {"MSG_RETRIEVED 1 x=4", "MSG_RETRIEVED 1 [SP Params] b=8", "MSG_PROCCOMPLETED 1"},
         db2},
        {procedure("twice a=4, b=@out"), {"MSG_RETRIEVED 1 [SP Params] b=8", "MSG_PROCCOMPLETED 1"}, oracle},
        {procedure("thrice a=4"), {"MSG_ERROR 5 "}},
        {"call twice(4)", {done}, db2},  // its rows are not what it is called for

        {odd_binding("(1=4)", 1), {"MSG_ERROR "}},  // a number for a name
        {odd_binding("(id=4)", 2'000'000'000), {"MSG_ERROR "}},

        {insert, {"MSG_SQLEXECUTED 1 'Bulk isert Ok'"}, db2},
        {"select id, note from files where id > 1", {"MSG_RETRIEVED2 1 id note; 2 it's; 3 ", end}, db2},
        {insert, {"MSG_ERROR 12 "}, oracle},
        {{MSG_GETLOCALE}, {"MSG_LOCALE 1 bindign=0 "}, db2},
        {{MSG_GETLOCALE}, {"MSG_LOCALE 1"}, oracle},
    };
}

// `lost` is what the vendor reports of a connection that is gone.
inline void expect_honest_failures(const std::string& lost) {
    const TestDatabase database;
    Login login = {database.file, "", "user", "wrong"};
    HubSide refused(WORKER);
    // After the refused login a statement is still answered, with an error and one more
    // MSG_LOSTDB.
    expect_answers(refused, {{login.request(), {"MSG_ERROR 30 ", "MSG_LOSTDB 7 ", "MSG_LOSTDB 7 "}},
                             {"select 1", {"MSG_ERROR 8 ", "MSG_LOSTDB 7 "}}});

    // The code goes into the SQL as it stands, so it has to be a valid SQL literal, with its own
    // quotes if it is a text.
    const std::string done = "MSG_SQLEXECUTED 1",
                      raise_lost = "insert into child values (raise_error(" + lost + ", ''))";
    login.password = "right";
    HubSide hub(WORKER);
    // The child's foreign key is deferred, so a missing parent is noticed only at the commit.
    // Inside a transaction the insert therefore succeeds and MSG_COMMIT fails, after which child
    // is empty.
    expect_answers(
        hub,
        {{login.request(), {"MSG_DBOPENED 1"}},
         {"create table parent (id integer primary key)", {done}},
         {"create table child (id integer references parent deferrable initially deferred)", {done}},
         // Outside a transaction each statement has its own commit.
         {"insert into child values (1)", {"MSG_ERROR 5 "}},
         {{MSG_BEGIN}, {"MSG_DONE 1"}},
         {"insert into child values (1)", {done}},
         {{MSG_COMMIT}, {"MSG_ERROR 5 "}},
         {"select id from child", {"MSG_RETRIEVED -98"}},
         // A row with a warning is a row.
         {binding("insert into parent values (with_warning(:id))", {{"id", 4, 9}}), {"MSG_CREATEDBIND 1"}},
         {rows_for(0, {{"1"}, {"2"}}, true), {"MSG_SQLEXECUTED 1"}},
         {"select count(*) as rows from parent", {"MSG_RETRIEVED2 1 rows; 2", "MSG_RETRIEVED -99"}},
         {raise_lost.c_str(), {"MSG_ERROR 8 ", "MSG_LOSTDB 7 "}},
         {"select id from parent", {"MSG_RETRIEVED2 1 id; 1; 2", "MSG_RETRIEVED -99", "MSG_LOSTDB 7 "}}});
}
