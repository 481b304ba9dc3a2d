// The worker program, with the stand-in for the vendor's library.
#include "standins/database_clients/exchanges.h"

namespace {

TEST(Db2Worker, AnswersAsEveryWorker) {
    const TestDatabase database;
    HubSide hub(WORKER);
    expect_answers(hub, shared_exchanges({database.file, "", "user", "password"}), db2);
    expect_end(hub);
}

TEST(Db2Worker, AnswersLargeObjectsProceduresAndArrays) {
    const TestDatabase database;
    HubSide hub(WORKER);
    expect_answers(hub, object_exchanges({database.file, "", "user", "password"}), db2);
    expect_end(hub);
}

TEST(Db2Worker, TellsFailuresAsFailures) {
    expect_honest_failures("'08S01'");
}

}  // namespace
