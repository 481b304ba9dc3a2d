#include <algorithm>

#include "database/protocol/protocol.h"
#include "standins/database_clients/testing.h"
#include "workers/oracle/connection.h"

using namespace database_error;

namespace {

DBManager manager;

class Oracle : public DatabaseTest {
protected:
    // The base is built before any body of this class runs, so the comma puts init_oci() in front
    // of it: it has returned by the time the manager is handed over.
    Oracle() : DatabaseTest((init_oci(), manager)) {}
};

TEST_F(Oracle, VendorErrorsBecomeCodes) {
    constexpr struct {
        int vendor, code;
    } errors[] = {{60, deadLock},         {3113, notConnected}, {942, notFound},
                  {904, cantOpen},        {1031, noPrivilege},  {1722, typeConversion},
                  {1850, typeConversion}, {4031, noMem},        {6560, invalidPosition},
                  {25403, notConnected},  {25408, dbFailover},  {25426, serverError},
                  {1, serverError}};
    run("create table t(a integer)");
    for (const auto& [vendor, code] : errors) {
        const std::string sql = "insert into t values(raise_error(" + std::to_string(vendor) + ", 'told'))";
        EXPECT_FALSE(connection->ExecuteSQL(sql.c_str(), 1));
        EXPECT_EQ(code, error()) << vendor;
        EXPECT_THAT(why(), testing::EndsWith("told"));
    }
}

TEST_F(Oracle, RowsOfManyFetchesAreWhole) {
    run("create table t(a integer, b varchar2(3000))");
    // Every seventh row has a null, so 7 is followed by NULL and 8 by itself. The 40000 rows are
    // more than the 32767 that one fetch may bring, so the buffers are filled at least twice.
    run("insert into t with recursive n(i) as (select 1 union all select i + 1 from n where i < 40000) "
        "select i, case i % 7 when 0 then null else i end from n");
    const std::string all = select("select * from t order by a");
    EXPECT_EQ(40000, std::ranges::count(all, ';'));
    EXPECT_THAT(all, testing::HasSubstr(";39999,39999;40000,40000;"));
    EXPECT_THAT(all, testing::HasSubstr(";7,NULL;8,8;"));
    EXPECT_EQ("1,1;2,2;3,3;", select("select * from t order by a", 3));
    EXPECT_EQ("", select("select * from t", 0));

    run("delete from t");
    const std::string longest(3000, 'x');
    run("insert into t values(1, '" + longest + "')");
    EXPECT_EQ("1," + longest + ";", select("select * from t"));
}

TEST_F(Oracle, ADeferredConstraintIsCheckedWhenAsked) {
    run("create table parent(a integer primary key)");
    run("create table t(a integer references parent deferrable initially deferred)");
    ASSERT_TRUE(connection->SetAutoCommit(false));
    run("insert into t values(1)");
    // No parent 1 exists yet, so this fails, but the inserted row must survive it: once the parent
    // is added, the same statement passes.
    EXPECT_FALSE(connection->ExecuteSQL("SET CONSTRAINTS ALL IMMEDIATE", 1));
    run("insert into parent values(1)");
    run("SET CONSTRAINTS ALL IMMEDIATE");
    EXPECT_TRUE(connection->CommitTran());
    EXPECT_EQ("1;", select("select a from t"));
}

TEST_F(Oracle, AFetchThatFailsIsNoEnd) {
    run("create table t(a integer)");
    run("insert into t values(1)");
    EXPECT_EQ("failed", select("select raise_error(60, 'x') from t"));
    EXPECT_EQ(deadLock, error());

    run("create table cut(a varchar2(10))");  // a value that is too long doesn't hide the loss behind it
    run("insert into cut values('" + std::string(100, 'x') + "')");
    run("insert into cut values('last')");
    // The first row passes on a <> 'last' alone and brings 100 characters for a column of 10; only
    // the second evaluates raise_error. The expected code is that of the lost connection, not
    // overSized.
    EXPECT_EQ("failed", select("select a from cut where a <> 'last' or raise_error(3113, 'x')"));
    EXPECT_EQ(notConnected, error());
}

// The vendor refuses a single row with a value that is cut, and marks it among many.
TEST_F(Oracle, LongNumbersComeWholeAndATextThatIsTooLongIsNamed) {
    run("create table t(a number, b varchar2(10))");
    run("insert into t values(-1.23456789012345e-130, 'x')");
    run("insert into t values(1e125, '" + std::string(100, 'x') + "')");
    // The digits 123456789012345 stand behind 129 zeros, and 1e125 is a 1 with 125 zeros: neither
    // may come back rounded or with an exponent.
    const std::string small = "-0." + std::string(129, '0') + "123456789012345;",
                      large = '1' + std::string(125, '0') + ';';
    // Limit 1 fetches a single row, and -1 many at a time, so both ways of learning about a cut
    // value are taken.
    for (const int limit : {1, -1}) {
        EXPECT_EQ(limit > 0 ? small : small + large, select("select a from t order by a", limit)) << why();
        EXPECT_EQ("failed", select("select a, b from t order by a desc", limit));
        EXPECT_EQ(overSized, error());
        EXPECT_EQ("A value of column 'b' is too long", why());
    }
}

// Piece by piece, however they compare with what the same place held before.
TEST_F(Oracle, LargeObjectsArriveWhole) {
    run("create table t(a integer, b clob, c blob)");
    const auto binding = binding_of("insert into t values(:a, :b, :c)", {4, 14, 15});
    const std::string large(100000, 'x');
    EXPECT_TRUE(execute(*binding, {{"1", large.c_str(), "abc"}, {"2", nullptr, large.c_str()}}));
    // Short values, an empty one and a null follow long ones in the same binding, so nothing of
    // the first execution may show. The empty blob has to stay apart from a null.
    EXPECT_TRUE(execute(*binding, {{"3", "short", ""}, {"4", "\u00e4", nullptr}}));
    EXPECT_EQ(large + ";NULL;short;\u00e4;", select("select b from t order by a"));
    EXPECT_EQ("abc;" + large + ";;NULL;", select("select c from t order by a"));

    EXPECT_TRUE(binding->ReInit());
    run("delete from t");
    EXPECT_TRUE(execute(*binding, {{"5", "after a failover", nullptr}}));
    EXPECT_TRUE(connection->SetBlobValue("t", "c", "a = 5", "\0\1", 2, 13));
    EXPECT_EQ("after a failover;", select("select b from t"));
    EXPECT_EQ(std::string("\0\1;", 3), select("select c from t"));

    const std::string larger(11 << 20, 'x');
    EXPECT_TRUE(connection->SetBlobValue("t", "c", "", larger.data(), int(larger.size()), 13));
    EXPECT_TRUE(select("select c from t") == larger + ';');

    EXPECT_EQ("failed", select("select a, b from t"));
    EXPECT_EQ(syntaxError, error());
}

TEST_F(Oracle, LargeObjectsNeedALogin) {
    const auto refused = manager.CreateConnection();
    EXPECT_FALSE(refused->Connect(database.file.c_str(), "", "user", "wrong", "test"));
    // Creating and describing a binding works without a login; only its execution reports
    // notConnected.
    const auto binding = refused->CreateBindingEx("insert into t values(:a)", 0);
    EXPECT_TRUE(binding->Init(1, "insert into t values(:a)", 0) && binding->InitColumn(0, "a", 14, 10));
    EXPECT_FALSE(execute(*binding, {{"text"}}));
    EXPECT_EQ(notConnected, refused->GetStatus().GetError());
}

TEST_F(Oracle, LongColumnsOfAnyLength) {
    run("create table t(a long, b integer)");
    const auto binding = binding_of("insert into t values(:a, :b)", {12, 4});
    EXPECT_TRUE(execute(*binding, {{"a text longer than announced", "1"}, {"x", "2"}, {nullptr, "3"}}));
    EXPECT_EQ("a text longer than announced;x;NULL;", select("select a from t order by b"));

    // Every row has room for the longest value, but only of its own execution.
    const std::string longest(100000, 'x');
    std::vector<std::vector<const char*>> rows(10000, {"", "4"});
    EXPECT_TRUE(execute(*binding, rows));
    EXPECT_TRUE(execute(*binding, {{longest.c_str(), "5"}})) << why();
    EXPECT_EQ(longest + ";", select("select a from t where b = 5"));
    // One long text among 10000 rows asks for about 10000 times 100000 bytes, a gigabyte, and is
    // refused, while the same text alone passed above.
    rows[0][0] = longest.c_str();
    EXPECT_FALSE(execute(*binding, rows));
    EXPECT_EQ(noMem, error());
}

// The vendor takes an announced length for that of the texts, and a column refuses what is too long for it.
TEST_F(Oracle, AShortTextFollowsALongOne) {
    run("create table t(a varchar2(6000))");
    const auto binding = binding_of("insert into t values(:a)", {2}, 6000);
    const std::string longest(5000, 'x');
    EXPECT_TRUE(execute(*binding, {{longest.c_str()}}));
    EXPECT_TRUE(execute(*binding, {{"short"}})) << why();
    EXPECT_EQ(longest + ";short;", select("select a from t"));
}

TEST_F(Oracle, NothingStaysOfAFailedArray) {
    run("create table t(a varchar2(10) primary key)");
    const auto binding = binding_of("insert into t values(:a)", {2});
    // The third row repeats the key of the first, and the two good rows before it must go too:
    // afterwards only '3' is found.
    EXPECT_FALSE(execute(*binding, {{"1"}, {"2"}, {"1"}}));
    EXPECT_EQ(serverError, error());
    run("insert into t values('3')");
    EXPECT_EQ("3;", select("select * from t"));

    // Ten characters of two bytes each are accepted, while eleven of one byte are not: the limit
    // counts characters.
    EXPECT_TRUE(execute(*binding, {{"\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4"}}));
    EXPECT_FALSE(execute(*binding, {{"12345678901"}}));
    EXPECT_EQ(overSized, error());
}

TEST_F(Oracle, AWarningDoesNotKeepFromTheCommit) {
    run("create table t(a integer)");
    run("insert into t values(with_warning(1))");
    EXPECT_TRUE(connection->RollbackTran());
    EXPECT_EQ("1;", select("select * from t"));
}

TEST_F(Oracle, WorkWithoutAutoCommitStays) {
    run("create table t(a integer primary key)");
    EXPECT_TRUE(connection->SetAutoCommit(false));
    run("insert into t values(1)");
    // Switching auto commit on must keep the open insert, so neither the failing duplicate nor the
    // rollback takes it away.
    EXPECT_TRUE(connection->SetAutoCommit(true));
    EXPECT_FALSE(connection->ExecuteSQL("insert into t values(1)", 1));
    EXPECT_TRUE(connection->RollbackTran());
    EXPECT_EQ("1;", select("select * from t"));
}

TEST_F(Oracle, ProceduresGetTheirNumbersUnchanged) {
    run("create table t(a, b, c, d)");
    // coalesce(:e, :d) stores d only if the output e goes in as null.
    run("insert into stored_procedures values('keep', 'a,b,c,d,e,f', "
        "'insert into t values(:a, :b, :c, coalesce(:e, :d)); set e = :a || ''!  ''; set f = null')");
    // 9007199254740993 is 2^53 + 1, which a double can't hold, so it has to travel as an integer;
    // 0.1 has to keep double precision. The doubled quote, the semicolon and the comma in d belong
    // to its text.
    IDBResult* const result =
        connection->ExecuteSP("keep a=9007199254740993, b=-7, c=0.1, d='it''s; a, b', e=@out, f=@out");
    EXPECT_EQ("", rows(result)) << why();
    EXPECT_EQ("e=9007199254740993!;f=NULL;", outputs(result));
    EXPECT_EQ("9007199254740993,-7,0.10000000000000001,it's; a, b;", select("select * from t"));

    EXPECT_EQ(nullptr, connection->ExecuteSP("missing a=1"));
    EXPECT_NE(0, error());
}

TEST_F(Oracle, ArrayInsertsAreRefused) {
    EXPECT_FALSE(connection->InsertArrayValues("insert into t values(?)", 0, 0, nullptr, nullptr, false));
    EXPECT_EQ(notSupported, error());
}

}  // namespace
