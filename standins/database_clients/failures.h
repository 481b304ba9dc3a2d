// What the workers answer when the database fails them, which only a stand-in does on demand.
#pragma once

#include "standins/database_clients/testing.h"
#include "workers/testing/exchanges.h"

// `lost` is what the vendor reports of a connection that is gone.
inline void expect_honest_failures(const std::string& lost) {
    const TestDatabase database;
    Login login = {database.file, "", "user", "wrong"};
    HubSide refused(WORKER);
    expect_answers(refused, {{login.request(), {"MSG_ERROR 30 ", "MSG_LOSTDB 7 ", "MSG_LOSTDB 7 "}},
                             {"select 1", {"MSG_ERROR 8 ", "MSG_LOSTDB 7 "}}});

    const std::string done = "MSG_SQLEXECUTED 1",
                      raise_lost = "insert into child values (raise_error(" + lost + ", ''))";
    login.password = "right";
    HubSide hub(WORKER);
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
