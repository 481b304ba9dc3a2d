// The worker program before a real server.
#include <cstdlib>

#include "workers/testing/exchanges.h"

namespace {

std::string variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

const Login login = {variable("PGHOST"), variable("PGDATABASE"), variable("PGUSER"), variable("PGPASSWORD")};

TEST(PostgresWorker, AnswersAsEveryWorker) {
    HubSide hub(WORKER);
    expect_answers(hub, shared_exchanges(login), postgresql);
}

}  // namespace
