// The parts that vendors use, without a database.
#include <gmock/gmock.h>

#include "connection/handles.h"
#include "connection/testing/application.h"
#include "database/protocol/protocol.h"
#include "workers/framework/access_point.h"
#include "workers/framework/generic_binding.h"
#include "workers/framework/hub_link.h"
#include "workers/framework/log.h"
#include "workers/framework/procedure_call.h"
#include "workers/framework/statements.h"
#include "workers/framework/testing.h"

namespace {

using testing::ElementsAre;

TEST(WorkerFramework, RunsAScriptUntilItFails) {
    RecordingConnection connection;
    // Blanks before "b" are dropped and the empty piece between the two semicolons isn't run.
    EXPECT_TRUE(connection.ExecuteScript("a;\n b;;c", ";"));
    // A null separator means a newline. The line of tab and carriage return counts as empty, and
    // "e" is missing from the record because "bad" fails before it.
    EXPECT_FALSE(connection.ExecuteScript("d\n\n\t\r\nbad\ne", nullptr));
    // A null script has nothing to run and succeeds, and an empty separator also falls back to the
    // newline.
    EXPECT_TRUE(connection.ExecuteScript(nullptr, ""));
    EXPECT_THAT(connection.run, ElementsAre("a", "b", "c", "d", "bad"));
}

// The statement that a binding makes of one row; nothing when it refuses.
std::string bound(const char* statement, const std::vector<std::pair<int, const char*>>& values) {
    // Takes one row through the whole order of calls: Init, InitColumn for each column, SetRows,
    // SetValue for each column, EndRow, Execute. A refusal at any of these steps gives the same
    // empty string, so the cases don't tell which step refused.
    RecordingConnection connection;
    const auto binding = connection.CreateBinding(statement);
    if (!binding->Init(static_cast<int>(values.size()), statement, 0)) return "";
    for (int i = 0; const auto& [type, value] : values) {
        // Columns are named by position, "a" for the first and "b" for the second, so the
        // statements in the cases must use these names in this order.
        const char name[] = {static_cast<char>('a' + i), '\0'};
        if (!binding->InitColumn(i++, name, type, 4)) return "";
    }
    binding->SetRows(1);
    // A null pointer in a case stands for NULL; the binding gets "" with the flag set, so it never
    // sees a null text.
    for (int i = 0; const auto& [type, value] : values)
        if (!binding->SetValue(0, i++, value ? value : "", !value)) return "";
    return binding->EndRow(0) && binding->Execute(1) ? connection.run.back() : "";
}

TEST(WorkerFramework, AGenericBindingLetsNothingButValuesIntoTheStatement) {
    // One code from each range that the binding knows, and 12, which lies outside them and makes
    // InitColumn refuse.
    constexpr int text = 2, number = 3, date = 10, unknown = 12;
    // An empty `expected` means refused. In "1-:a" the value -1 needs a space before it, or "--"
    // would start a comment. A placeholder with quotes directly around it loses them for a NULL,
    // giving TIMESTAMP(null), while one deeper in a literal gets its quotes doubled. The statement
    // with ": a" fails for its empty name, the one with two placeholders for one value in Init,
    // and ":other" in InitColumn, where the name "a" is expected.
    const struct {
        const char* statement;
        std::vector<std::pair<int, const char*>> values;
        const char* expected;
    } cases[] = {
        {"insert into t values(:a, :b)",
         {{text, "O'Hara\nx"}, {number, nullptr}},
         "insert into t values('O''Hara\nx', null)"},
        {"values(:a)", {{number, "-1.5e3"}}, "values(-1.5e3)"},
        {"values(1-:a)", {{number, "-1"}}, "values(1- -1)"},
        {"values(:a)", {{number, "1); drop table t"}}, ""},
        {"values(:a)", {{number, ""}}, ""},
        {"values(:a)", {{number, "inf"}}, ""},
        {"values(:a)", {{date, "'2026-12-25'"}}, "values('2026-12-25')"},
        {"values(:a)", {{date, "''); drop table t; --'"}}, ""},
        {"values(TIMESTAMP(':a'), :b)", {{date, "2026'"}, {text, ""}}, "values(TIMESTAMP('2026'''), '')"},
        {"values(TIMESTAMP(':a'))", {{date, nullptr}}, "values(TIMESTAMP(null))"},
        {"values('at :a')", {{text, "o'clock"}}, "values('at o''clock')"},
        {"values(: a)", {{text, "x"}}, ""},
        {"values(:a, :b)", {{text, "x"}}, ""},
        {"values(:other)", {{text, "x"}}, ""},
        {"values(:a)", {{unknown, "x"}}, ""},
    };
    for (const auto& [statement, values, expected] : cases)
        EXPECT_EQ(bound(statement, values), expected) << statement;
}

TEST(WorkerFramework, AGenericBindingRunsItsRowsOneByOneUntilOneFails) {
    RecordingConnection connection;
    GBinding binding(connection);
    // The name is given with its colon here, and InitColumn accepts that too. As the statement is
    // nothing but the placeholder, each row's text is just its value.
    ASSERT_TRUE(binding.Init(1, ":a", 0) && binding.InitColumn(0, ":a", 3, 4));
    // The second round shows that SetRows drops the earlier texts: SetValue appends, so without
    // that row 0 would become "22".
    for (int round = 0; round < 2; round++) {
        binding.SetRows(2);
        for (int row = 0; row < 2; row++)
            EXPECT_TRUE(binding.SetValue(row, 0, row ? "1" : "2", false) && binding.EndRow(row));
        EXPECT_TRUE(binding.Execute(2));
    }
    EXPECT_THAT(connection.run, ElementsAre("2", "1", "2", "1"));
}

TEST(WorkerFramework, ReadsProcedureCalls) {
    DBSPParamParser parser;
    // Parse answers the number of parameters. The string holds a comma and a doubled quote, so
    // neither may end it.
    ASSERT_EQ(parser.Parse(" proc a=1, b='x,''y' , c=2.5, d=@OUT", 64, 0, true), 4);
    EXPECT_EQ(parser.spname, "proc");
    // A whole number arrives in lvalue, one with a fraction in number, and a value starting with @
    // is an output parameter.
    EXPECT_EQ(parser.params[0].type, SPT_LONG);
    EXPECT_EQ(parser.params[0].lvalue, 1);
    EXPECT_EQ(parser.params[1].type, SPT_STRING);
    EXPECT_EQ(parser.params[1].value, "x,'y");
    EXPECT_EQ(parser.params[2].type, SPT_NUMBER);
    EXPECT_EQ(parser.params[2].number, 2.5);
    EXPECT_EQ(parser.params[3].type, SPT_OUTPUT);
    EXPECT_EQ(parser.params[3].name, "d");
    ASSERT_EQ(parser.Parse("proc a='1x'", 0, 0, false), 1);
    // With false as the last argument the quotes stay on the value; with true, as above, they are
    // removed and inner pairs become one quote.
    EXPECT_EQ(parser.params[0].value, "'1x'");
    // No parameters is a valid call and gives 0, which callers must tell from the -1 of a fault.
    EXPECT_EQ(parser.Parse("schema.proc", 0, 0, true), 0);
    EXPECT_EQ(parser.Parse("proc@other.example a='x'", 0, 0, true), 1);  // over a link to another database
    EXPECT_EQ(parser.spname, "proc@other.example");

    // The texts are compared to the letter, including the newline at the end. The number in them
    // counts from 1: in "p a=1, b" the second parameter lacks its value.
    const std::pair<const char*, const char*> faults[] = {
        {"", "Invalid name of stored procedure\n"},
        {"p(1);drop a=1", "Invalid name of stored procedure\n"},
        {"p a=", "Value of stored procedure parameter is invalid\n"},
        {"p a=1, b", "Stored procudure parameter #2 is invalid\n"},
        {"p a)=1", "Stored procudure parameter #1 is invalid\n"},
        {"p longer=1", "Stored procudure parameter #1 is invalid\n"},
        {"p a='x", "Stored procudure parameter 'a' has invalid value\n"},
        {"p a=1x", "Value of stored procedure parameter #1 is invalid\n"},
        {"p a=1.x", "Numberic value of stored procedure #1 parameter is invalid\n"},
    };
    for (const auto& [call, fault] : faults) {
        // The 5 goes with the case "p longer=1", whose parameter name has six letters.
        EXPECT_EQ(parser.Parse(call, 5, 0, true), -1) << call;
        // Taking the text also empties the log, so one case's message can't show up in the next.
        EXPECT_EQ(take_log_error(), fault) << call;
    }
}

TEST(WorkerFramework, KnowsATransactionsStatementFromWhatOnlyBeginsLikeOne) {
    // Leading spaces and any letter case are accepted, but a leading tab isn't. A keyword followed
    // by something that makes it another statement gives none: "begin p(1); end;" is a block, and
    // "rollback to s" returns to a savepoint without ending the transaction.
    const std::pair<const char*, Keyword> cases[] = {
        {"  SELECT 1", Keyword::select},
        {"select(1)", Keyword::select},
        {"selected", Keyword::none},
        {"\tselect 1", Keyword::none},
        {"Begin", Keyword::begin},
        {"begin transaction ;", Keyword::begin},
        {"begin p(1); end;", Keyword::none},
        {"begin; insert into t values (1); commit", Keyword::none},
        {"beginning", Keyword::none},
        {"commit work", Keyword::commit},
        {"commit write nowait", Keyword::commit},
        {"commit prepared 'x'", Keyword::none},
        {"ROLLBACK", Keyword::rollback},
        {"rollback to s", Keyword::none},
        {"rollback work to savepoint s", Keyword::none},
        {"", Keyword::none},
    };
    for (const auto& [sql, keyword] : cases) EXPECT_EQ(keyword_of(sql), keyword) << sql;
}

TEST(WorkerFramework, KnowsWhatOnlyReads) {
    // Changing words don't count inside comments, literals or quoted names, nor as part of a
    // longer word such as "inserted". The locking clause "for no key update" isn't a change
    // either.
    const char* const reading[] = {
        "\nselect 1;",
        "(select 1)",
        "/* insert; */ select 'delete; it''s' as \"update\" -- merge",
        "with a as (select 1) select * from a for no key update",
        "table inserted; ",
        "with a as (select 'C:\\dir' as b) select b from a where b <> '$5'",
        "",
    };
    // Here a change hides behind a harmless beginning, such as a "with" or "explain analyze". In
    // the last two, a nested comment or a backslash before a quote leaves open where the comment
    // or literal ends, and such text has to count as changing.
    const char* const more[] = {
        "/* */ call p(1)",
        "with a as (INSERT into t values (1) returning b) select * from a",
        "explain analyze delete from t",
        "select * from final table (update t set a = 1)",
        "set a = 1; show a",
        "/* /* */ ' */ with a as (insert into t values ('b') returning c) select c from a",
        "with a as (select E'\\'', '), b as (delete from t returning c) select * from b",
    };
    for (const char* sql : reading) EXPECT_FALSE(may_change(sql)) << sql;
    for (const char* sql : more) EXPECT_TRUE(may_change(sql)) << sql;
}

TEST(WorkerFramework, OffersTheOptionsOfTheAccessPoint) {
    // The vendor's options form a list of their own under its name, beside the general "user", and
    // are looked up by option and vendor.
    keep_access_point(KVListOwner(TKVListFromString(R"(("user"="x","dravel"=("size"=5,"mode"="fast")))")));
    EXPECT_EQ(DGetDBAPOptionInt("size", "dravel"), 5);
    EXPECT_STREQ(DGetDBAPOptionString("mode", "dravel"), "fast");
    EXPECT_EQ(DGetDBAPOptionString("user", "other"), nullptr);
    // Without an access point a number reads as 0 rather than failing.
    keep_access_point(nullptr);
    EXPECT_EQ(DGetDBAPOptionInt("size", "dravel"), 0);
}

TEST(WorkerFramework, AnApplicationThatReadsNothingForLongStillGetsAll) {
    ASSERT_EQ(conn_startup(), 0);
    const auto server = Peer::listening();
    // Zero holds just while the hub connection is made; the 60 below is back before the other side
    // is accepted.
    conn_set_max_timeout(0);  // any time is long
    const int hub = connect_to_hub("127.0.0.1", server->port());
    conn_set_max_timeout(60);
    const auto application = server->accepted();
    // Sends one reply and polls at once, so that the output starts to move without waiting for
    // receive.
    const auto send = [](const std::string& rows) {
        MessageOwner reply(msg_create(MSG_RETRIEVED2));
        msg_add_string_attrib(reply.get(), SATR_RECORDS, rows.c_str());
        fnSendToClient(std::move(reply));
        send_at_once();
    };
    *conn_get_exception_cause() = 0;
    EXPECT_TRUE(poll_until([&] {
        // The system may still take what waits, as it gives a connection more room by and by.
        if (conn_output_queue_length(hub) == 0) send(std::string(1'000'000, 'x'));
        // Asks for the expiration check directly instead of waiting for the library to come to it.
        ConnIoCtl(quorvane::handle_of(hub), PORT_CHECK_EXPIRATION, nullptr, 0);
        return *conn_get_exception_cause() != 0;
    }));
    // fnSendToClient drops replies once the link is lost, so the arrival of this one proves that
    // the late reader wasn't taken for a lost hub.
    send("the last row");
    std::string arrived;
    EXPECT_TRUE(poll_until([&] {
        // The text is gathered because the row may be split between two reads.
        arrived += application->read_text();
        return arrived.find("the last row") != std::string::npos;
    }));
    close_hub_link();
}

TEST(WorkerFramework, CutsTextsAtWholeCharacters) {
    // In UTF-8 the last letter takes two bytes, so the text has four: a limit of 3 would split it
    // and leaves "Zo", while 4 keeps everything.
    EXPECT_EQ(cut_text("Zoë", 3), "Zo");
    EXPECT_EQ(cut_text("Zoë", 4), "Zoë");
    // Bytes that only continue a character offer no start to cut at; the search goes back three
    // bytes at most, and 5 - 3 leaves 2.
    EXPECT_EQ(cut_text("\x80\x80\x80\x80\x80\x80", 5).size(), 2U);
}

}  // namespace
