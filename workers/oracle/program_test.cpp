// The worker program, with the stand-in for the vendor's library.
#include "standins/database_clients/testing.h"
#include "workers/testing/exchanges.h"

namespace {

TEST(OracleWorker, AnswersAsEveryWorker) {
    const TestDatabase database;
    HubSide hub(WORKER);
    expect_answers(hub, shared_exchanges({database.file, "", "user", "password"}), oracle);
}

}  // namespace
