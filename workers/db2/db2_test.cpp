/*
 * Drives a DB2 connection through its public interface and compares what a later query reads from
 * the tables. The fixture's `select` writes a row as its columns with commas between and a
 * semicolon after, NULL as a word, and "failed" when the query fails. Errors are provoked from
 * within SQL: `raise_error` fails with a chosen state, and `lose_answer` lets a commit succeed
 * while its answer gets lost. The tests share `manager`, from whose environment the connections
 * come.
 */
#include "database/protocol/protocol.h"
#include "standins/database_clients/testing.h"
#include "workers/db2/connection.h"

using namespace database_error;

namespace {

DBManager manager;

class Db2 : public DatabaseTest {
protected:
    Db2() : DatabaseTest(manager) {}
};

TEST_F(Db2, VendorErrorsBecomeCodes) {
    constexpr struct {
        const char* state;
        int code;
    } errors[] = {{"08S01", notConnected},
                  {"40003", notConnected},
                  {"08506", notConnected},
                  {"40001", deadLock},
                  {"42S02", serverError}};
    run("create table t(a integer)");
    for (const auto& [state, code] : errors) {
        const std::string sql = std::string("insert into t values(raise_error('") + state + "', 'told'))";
        EXPECT_FALSE(connection->ExecuteSQL(sql.c_str(), 1));
        EXPECT_EQ(code, error()) << state;
        EXPECT_THAT(why(), testing::EndsWith("told"));
    }
    run("delete from t where a = 1");  // finds nothing, and that is no error
}

// A deadlock ends it, and so does a lost connection, which the vendor's library renews by itself.
TEST_F(Db2, NothingStaysOfATransactionThatTheServerHasEnded) {
    run("create table t(a integer)");
    for (const char* state : {"40001", "08506"}) {
        SCOPED_TRACE(state);
        EXPECT_TRUE(connection->SetAutoCommit(false));
        run("insert into t values(1)");
        const std::string failing = std::string("insert into t values(raise_error('") + state + "', ''))";
        // The failure takes the 1 with it and makes the transaction rolled_back; the success of
        // the 2 then makes it torn.
        EXPECT_FALSE(connection->ExecuteSQL(failing.c_str(), 1));
        run("insert into t values(2)");
        connection->StartAnew();  // what succeeded since may belong to it
        // `StartAnew` resets only rolled_back, so the torn transaction is still refused.
        EXPECT_FALSE(connection->CommitTran());
        EXPECT_EQ(noCommit, error());
        EXPECT_TRUE(connection->RollbackTran());
        EXPECT_TRUE(connection->SetAutoCommit(true));
        EXPECT_EQ("", select("select a from t"));
    }
}

// When only the answer is lost, the rows are there. Whoever stores them again has to hear of the loss.
TEST_F(Db2, ALostAnswerIsALostConnection) {
    constexpr struct {
        const char* retries;
        bool auto_commit;
    } cases[] = {{"3", false}, {"0", false}, {"0", true}};
    run("create table t(a integer)");
    for (const auto& [retries, auto_commit] : cases) {
        SCOPED_TRACE(std::string(retries) + (auto_commit ? " outside of a transaction" : ""));
        setenv("DB2_MAX_CLIENT_CONNRETRIES", retries, 1);
        const auto losing = manager.CreateConnection();
        ASSERT_TRUE(losing->Connect(database.file.c_str(), "", "user", "password", "test"));
        EXPECT_TRUE(losing->SetAutoCommit(auto_commit));
        // With auto-commit the insert is its own commit and returns false; in a transaction it
        // returns true, and the failure comes with `CommitTran` below.
        EXPECT_EQ(auto_commit, !losing->ExecuteSQL("insert into t values(lose_answer(1))", 1));
        EXPECT_TRUE(auto_commit || !losing->CommitTran());
        EXPECT_EQ(notConnected, losing->GetStatus().GetError());
        losing->Disconnect();
        // Read through the other connection: the row was stored although `losing` heard of a
        // failure.
        EXPECT_EQ("1;", select("select a from t"));
        run("delete from t");
    }
    // The environment belongs to the whole process, so later tests would find the setting.
    unsetenv("DB2_MAX_CLIENT_CONNRETRIES");
}

TEST_F(Db2, RowsAreWhole) {
    run("create table t(a integer, b varchar(3000))");
    const std::string longest(3000, 'x');
    // An empty text and NULL have to stay apart: 3 reads as "3,;" and 2 as "2,NULL;".
    run("insert into t values(1, '" + longest + "'), (2, null), (3, '')");
    EXPECT_EQ("1," + longest + ";2,NULL;3,;", select("select * from t order by a"));
    // The second argument limits the rows, and 0 means none rather than all.
    EXPECT_EQ("1;2;", select("select a from t order by a", 2));
    EXPECT_EQ("", select("select a from t", 0));
    EXPECT_EQ("failed", select("select raise_error('40001', 'x') from t"));
    EXPECT_EQ(deadLock, error());

    run("create table documents(a integer, b xml)");
    run("insert into documents values(1, '" + longest + "')");
    EXPECT_EQ("1," + longest + ";", select("select * from documents"));
}

TEST_F(Db2, LargeObjectsArriveWhole) {
    run("create table t(a integer, b clob, c blob)");
    run("insert into t(a) values(1)");
    const std::string large(100000, 'x');
    EXPECT_TRUE(connection->SetBlobValue("t", "b", "a = 1", large.data(), int(large.size()), 12)) << why();
    // Without a condition, which updates the only row. The length of 2 counts, since the data
    // begins with a zero byte.
    EXPECT_TRUE(connection->SetBlobValue("t", "c", "", "\0\1", 2, 13)) << why();
    EXPECT_FALSE(connection->SetBlobValue("t", "c", "", "x", 1, 14));
    EXPECT_EQ(large + ";", select("select b from t"));
    EXPECT_EQ(std::string("\0\1;", 3), select("select c from t"));
    // A large object beside another column is refused; above, each was selected alone.
    EXPECT_EQ("failed", select("select a, b from t"));
    EXPECT_EQ(syntaxError, error());
}

TEST_F(Db2, ABindingKeepsTheRowsBeforeAFailure) {
    run("create table t(a integer primary key, b varchar(10))");
    const auto binding = binding_of("insert into t values(:a, :b_2)", {4, 2});
    EXPECT_TRUE(execute(*binding, {{"1", "it's"}, {"2", nullptr}}));
    // The 3 is stored, then the second row repeats the key 1. The ten letters have two bytes each,
    // so twenty bytes must pass as ten characters.
    EXPECT_FALSE(execute(
        *binding, {{"3", "\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4"}, {"1", "x"}}));
    EXPECT_EQ(serverError, error());
    EXPECT_FALSE(execute(*binding, {{"4", "12345678901"}}));
    EXPECT_EQ(overSized, error());
    EXPECT_EQ("1,it's;2,NULL;3,\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4;",
              select("select * from t"));

    for (const char* refused : {"insert into t values(:a, :b, :c)", "insert into t values(: a, :b)"}) {
        EXPECT_FALSE(connection->CreateBindingEx(refused, 0)->Init(2, refused, 0)) << refused;
    }
}

// As the log database does: the placeholder of a time stands inside a literal.
TEST_F(Db2, TimesAreBoundAsText) {
    run("create table t(a timestamp, b varchar(20))");
    const auto binding = binding_of("insert into t values(TIMESTAMP(':a'), :b)", {10, 9});
    EXPECT_TRUE(execute(*binding, {{"20261225103000", "two\nlines"}}));
    EXPECT_EQ("2026-12-25 10:30:00,two\nlines;", select("select * from t"));
}

// A field may fill its element.
TEST_F(Db2, ArrayInsertsReadTheirFields) {
    run("create table t(a decimal(9), b varchar(10) unique)");
    constexpr char insert[] = "INSERT INTO t VALUES(?,'?')";
    constexpr int lengths[] = {4, 4};
    // Two elements of 4 bytes each: "1.5" and a zero, then "NULL" without one; "it's" without one,
    // then an empty text, whose fourth zero is the end of the literal.
    const char* const values[] = {"1.5\0NULL", "it's\0\0\0"};
    EXPECT_TRUE(connection->InsertArrayValues(insert, 2, 2, lengths, values, false)) << why();
    EXPECT_EQ("1.5,it's;NULL,;", select("select * from t"));

    // Read as 7777 and 888, "new" and "it's": the second row repeats a unique text, so only 7777
    // is added.
    const char* const repeated[] = {"7777888", "new\0it's"};
    EXPECT_FALSE(connection->InsertArrayValues(insert, 2, 2, lengths, repeated, false));
    EXPECT_STREQ("- Row #2, data = {'888','it's'}", connection->GetStatus().GetOsErrMess());
    EXPECT_EQ("1.5;NULL;7777;", select("select a from t"));

    EXPECT_FALSE(connection->InsertArrayValues("INSERT INTO t VALUES(?)", 2, 2, lengths, values, false));
    EXPECT_THAT(why(), testing::StartsWith("Davoz"));
}

TEST_F(Db2, ProceduresAnswerRowsAndOutputs) {
    run("insert into stored_procedures values('answer', 'a,b,c,d,e', "
        "'select :a, :b; select 1 union select 2; set d = :c || ''!  ''; set e = null')");
    // 9007199254740993 is 2^53 + 1, which a double can't hold, so it must not pass through one;
    // 0.1 does, and comes back with 17 significant digits.
    IDBResult* const result =
        connection->ExecuteSP("answer a='it''s', b=9007199254740993, c=0.1, d=@out, e=@out");
    EXPECT_EQ("it's,9007199254740993;1;2;", rows(result)) << why();
    // The blanks that the procedure appends to d are cut.
    EXPECT_EQ("d=0.10000000000000001!;e=NULL;", outputs(result));
    EXPECT_EQ(nullptr, connection->ExecuteSP("missing a=1"));
    EXPECT_EQ(serverError, error());
}

TEST_F(Db2, ScriptsRunStatementByStatement) {
    run("create table t(a varchar(10))");
    // The line break in the literal stays, and the empty statement after the last ";" is passed
    // over.
    EXPECT_TRUE(
        connection->ExecuteScript("insert into t values('1\n2');\n insert into t\nvalues('3');;", ";"));
    EXPECT_EQ("1\n2;3;", select("select * from t"));
}

}  // namespace
