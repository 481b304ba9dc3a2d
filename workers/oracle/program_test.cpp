// The worker program, with the stand-in for the vendor's library.
#include "standins/database_clients/exchanges.h"

namespace {

TEST(OracleWorker, AnswersAsEveryWorker) {
    const TestDatabase database;
    HubSide hub(WORKER);
    expect_answers(hub, shared_exchanges({database.file, "", "user", "password"}), oracle);
    expect_end(hub);
}

TEST(OracleWorker, AnswersLargeObjectsProceduresAndArrays) {
    const TestDatabase database;
    HubSide hub(WORKER);
    expect_answers(hub, object_exchanges({database.file, "", "user", "password"}), oracle);
    expect_end(hub);
}

TEST(OracleWorker, TellsFailuresAsFailures) {
    expect_honest_failures("3113");
}

TEST(OracleWorker, NeedsNoClientLibraryToStart) {
    // The loader is started directly for its option --inhibit-rpath, which makes it ignore the
    // library path built into the worker; '' stands for the program itself. The loader has to
    // match the worker's word size, taken here from the test's own pointers.
    const std::string loader = sizeof(void*) == 4 ? "/lib/ld-linux.so.2" : "/lib64/ld-linux-x86-64.so.2";
    HubSide hub(loader + " --inhibit-rpath '' " WORKER);
    // The worker still starts, and answers the login with an error and the loss of the database;
    // the log must name both the library and the function that wasn't called.
    expect_answers(hub,
                   {{Login{"server", "", "user", "password"}.request(),
                     {"MSG_ERROR 30 'Cannot initialize OCI. libclntsh.so: cannot open shared object file",
                      "MSG_LOSTDB 7 ", "MSG_LOSTDB 7 "}}});
    EXPECT_THAT(hub.log, testing::AllOf(testing::HasSubstr("Cannot load libary libclntsh.so"),
                                        testing::HasSubstr("OCI function OCIEnvInit not invoked")));
}

}  // namespace
