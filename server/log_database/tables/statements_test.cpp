/*
 * Pins down, text for text, what LogStatements makes for several engines and schemas, and how
 * ClockIds and LogRow behave. The row built at the top goes through either insert, which gives a
 * whole SQL text, or bind, which hands the values one by one to a callback in the order of the
 * placeholders. Expected statements are compared to the letter, so a change of spacing or column
 * order in the builder shows up here. No database is needed, as results are strings and numbers
 * only. LogRow is tested the other way round: a message is packed first and then read back.
 */
#include "server/log_database/tables/statements.h"

#include <gmock/gmock.h>

#include <memory>

#include "server/log_database/tables/record_ids.h"

namespace {

using std::string;
using testing::ElementsAre;
using testing::HasSubstr;

// Values are chosen so that each can be recognised in a statement: the row's own id is 7, the
// message id 5010, the attribute's id 8. The two times are one second apart, which shows a mix-up
// of TIMEGENERATED and TIMEWRITTEN; 1709287200 is 2024-03-01 10:00:00 in UTC, and that is what the
// expected texts contain.
LogRow row(const char* text = "Text") {
    LogRow row;
    row.message = {};
    row.message.ID = 5010;
    row.message.timeGenerated = 1709287200;
    row.message.priority = LOG_MSG_INFORMATION;
    row.message.appDBID = 112;
    row.message.appType = 9;
    log_copy_text(row.message.appname, "App1");
    log_copy_text(row.message.hostname, "host1");
    log_copy_text(row.message.text, text);
    row.attributes = {{8, "name", "value"}};
    row.id = 7;
    row.written = 1709287201;
    return row;
}

// The packed bytes come from the C heap, hence free as the deleter. The string is made with the
// explicit length because a packed message can contain zero bytes, at which a plain C string would
// end.
string packed(TLogMessage message) {
    long length = 0;
    const std::unique_ptr<unsigned char, decltype(&free)> bytes(log_pack_on_heap(message, &length), free);
    return {reinterpret_cast<char*>(bytes.get()), static_cast<size_t>(length)};
}

// Null for the attribute stands for a schema that has no attributes, as 6.x. The attribute's id 8
// turns up in the 7.0 text only: with 8.0, PostgreSQL draws it from a sequence and the statement
// for MSSQL leaves the column out.
TEST(LogStatements, InsertsFollowSchemaAndEngine) {
    const struct {
        DatabaseType engine;
        LogSchema schema;
        const char *message, *attribute;
    } cases[] = {
        {DATABASE_INFORMIX, LogSchema::v6x,
         "INSERT INTO G_LOG_MESSAGES ( MESSAGE_ID,TIMEGENERATED,TIMEWRITTEN,PRIORITY,ORIGIN,CATEGORY,DATALEN,"
         "APPDBID,APPTYPE,APPNAME,HOSTNAME,MESSAGETEXT) VALUES( 5010,'2024-03-01 10:00:00',"
         "'2024-03-01 10:00:01',2,0,0,0,112,9,'App1','host1','Text')",
         nullptr},
        {DATABASE_ORACLE, LogSchema::v70,
         "INSERT INTO G_LOG_MESSAGES ( ID,MESSAGE_ID,TIMEGENERATED,TIMEWRITTEN,PRIORITY,ORIGIN,CATEGORY,"
         "DATALEN,APPDBID,APPTYPE,APPNAME,HOSTNAME,MESSAGETEXT) VALUES( 7,5010,"
         "TO_DATE('01-03-2024 10:00:00','DD-MM-YYYY HH24:MI:SS'),"
         "TO_DATE('01-03-2024 10:00:01','DD-MM-YYYY HH24:MI:SS'),2,0,0,0,112,9,'App1','host1','Text')",
         "INSERT INTO G_LOG_ATTRS ( ID,LRID,MESSAGE_ID,ATTR_NAME,ATTR_VALUE) VALUES( 8,7,5010,'name',"
         "'value')"},
        {DATABASE_POSTGRESQL, LogSchema::v80,
         "INSERT INTO G_LOG_MESSAGES (ID,MESSAGE_ID,TIMEGENERATED,TIMEWRITTEN,PRIORITY,ORIGIN,CATEGORY,"
         "DATALEN,APPDBID,APPTYPE,APPNAME,HOSTNAME,MESSAGETEXT,ATTRSCOUNT) VALUES (7,5010,"
         "'2024-03-01 10:00:00','2024-03-01 10:00:01',2,0,0,0,112,9,'App1','host1','Text',1)",
         "INSERT INTO G_LOG_ATTRS (ID,LRID,MESSAGE_ID,ATTR_NAME,ATTR_VALUE) VALUES (nextval('SQ_ATTR_ID'),7,"
         "5010,'name','value')"},
        {DATABASE_MSSQL, LogSchema::v80,
         "INSERT INTO G_LOG_MESSAGES (ID,MESSAGE_ID,TIMEGENERATED,TIMEWRITTEN,PRIORITY,ORIGIN,CATEGORY,"
         "DATALEN,APPDBID,APPTYPE,APPNAME,HOSTNAME,MESSAGETEXT,ATTRSCOUNT) VALUES (7,5010,"
         "convert( datetime, '03/01/2024 10:00:00', 101),convert( datetime, '03/01/2024 10:00:01', 101),"
         "2,0,0,0,112,9,'App1','host1','Text',1)",
         "INSERT INTO G_LOG_ATTRS (LRID,MESSAGE_ID,ATTR_NAME,ATTR_VALUE) VALUES (7,5010,'name','value')"},
    };
    for (const auto& [engine, schema, message, attribute] : cases) {
        const LogStatements statements(engine, schema, false, false);
        EXPECT_EQ(statements.insert(row()), message);
        if (attribute) {
            EXPECT_EQ(statements.insert(row(), row().attributes[0]), attribute);
        }
    }
}

// A narrow database takes 255 bytes. After 254 letters "bc" still leaves room for the b, but "ä"
// has two bytes and would end at 256, so it is dropped whole, and the c after it too. A wide one
// counts characters, and there the ä is the 255th. Quotes are doubled for each engine shown, while
// a backslash is doubled only for PostgreSQL, which then needs the E before the literal.
TEST(LogStatements, NoTextBecomesSqlOrIsCutWithinACharacter) {
    const string a(254, 'a');
    const struct {
        DatabaseType engine;
        bool wide;
        string text, literal;
    } cases[] = {
        {DATABASE_ORACLE, false, R"(O'Hara \)", R"('O''Hara \')"},
        {DATABASE_POSTGRESQL, false, R"(\'); DROP TABLE t; --)", R"(E'\\''); DROP TABLE t; --')"},
        {DATABASE_POSTGRESQL, false, a + "bc", '\'' + a + "b'"},
        {DATABASE_POSTGRESQL, false, a + "äc", '\'' + a + '\''},
        {DATABASE_POSTGRESQL, true, a + "äc", '\'' + a + "ä'"},
        {DATABASE_MSSQL, true, "ä", "N'ä'"},
    };
    // The comma before the literal and the ",1)" after it, the count of attributes in schema 8.0,
    // hold it on both sides. Without them a text that was cut too late or quoted wrongly at its
    // ends could still match.
    for (const auto& [engine, wide, text, literal] : cases)
        EXPECT_THAT(LogStatements(engine, LogSchema::v80, wide, false).insert(row(text.c_str())),
                    HasSubstr("," + literal + ",1)"));
}

// Each of the 256 letters takes two bytes. Wide, 255 of them remain, which makes 510 bytes;
// narrow, 127 fit into 255 bytes, which makes 254, since the odd byte left over can't hold half a
// letter.
TEST(LogStatements, WideTextsHoldAsManyCharactersOfAnyLanguage) {
    string text;
    for (int i = 0; i < 256; i++) text += "я";
    for (const bool is_wide : {false, true}) {
        std::vector<string> values;
        const LogStatements statements(DATABASE_POSTGRESQL, LogSchema::v80, is_wide, true);
        statements.bind(row(text.c_str()), [&](const char* value) { values.push_back(value); });
        // Index 12 is MESSAGETEXT, the thirteenth value, because the ID comes first in schema 8.0.
        EXPECT_EQ(values[12].size(), is_wide ? 510U : 254U);
    }
}

// The placeholder z is for the row's ID, and the last one, m, for the count of attributes, which
// 7.0 lacks. Where an engine converts dates, the placeholder stands inside quotes within the call.
TEST(LogStatements, BindingsHaveAValueForEachPlaceholder) {
    const struct {
        DatabaseType engine;
        LogSchema schema;
        const char* end;  // of the statement for messages
    } cases[] = {
        {DATABASE_POSTGRESQL, LogSchema::v80,
         "ATTRSCOUNT) VALUES (:z,:a,:b,:c,:d,:e,:f,:g,:h,:i,:j,:k,:l,:m)"},
        {DATABASE_DB2, LogSchema::v80,
         "(:z,:a,TIMESTAMP(':b'),TIMESTAMP(':c'),:d,:e,:f,:g,:h,:i,:j,:k,:l,:m)"},
        {DATABASE_SYBASE, LogSchema::v70,
         "MESSAGETEXT) VALUES(:z,:a,convert( datetime, ':b', 101),convert( datetime, ':c', "
         "101),:d,:e,:f,:g,:h,"
         ":i,:j,:k,:l)"},
    };
    // The values are only counted here, against the columns that describe the bindings; a column
    // added on one side alone makes the two numbers differ.
    for (const auto& [engine, schema, end] : cases) {
        const LogStatements statements(engine, schema, false, true);
        EXPECT_THAT(statements.message_binding(), testing::EndsWith(end));
        size_t values = 0;
        statements.bind(row(), [&](const char*) { values++; });
        EXPECT_EQ(values, statements.message_columns().size());
    }
    // Not every pair of engine and schema can be prepared, and an empty statement is how a caller
    // learns of it.
    EXPECT_EQ(LogStatements(DATABASE_POSTGRESQL, LogSchema::v70, false, true).message_binding(), "");

    std::vector<string> values;
    const LogStatements statements(DATABASE_POSTGRESQL, LogSchema::v80, false, true);
    statements.bind(row("It's"), [&](const char* value) { values.push_back(value); });
    // A bound value isn't part of the SQL text, so the quote in "It's" stays single and dates come
    // bare, without a conversion call.
    EXPECT_THAT(values, ElementsAre("7", "5010", "2024-03-01 10:00:00", "2024-03-01 10:00:01", "2", "0", "0",
                                    "0", "112", "9", "App1", "host1", "It's", "1"));
    values.clear();
    statements.bind(row(), row().attributes[0], [&](const char* value) { values.push_back(value); });
    // The attribute's own id 8 is missing from the values, as the database gives it out in this
    // schema; 7 is the id of the record that it belongs to.
    EXPECT_THAT(values, ElementsAre("7", "5010", "name", "value"));
}

// MSSQL wants an @ before the names of parameters and PostgreSQL doesn't. The call for Informix
// names the size alone, without output parameters.
TEST(LogStatements, AskForIdsInEachEnginesWay) {
    const auto call = [](DatabaseType engine) {
        return LogStatements(engine, LogSchema::v80, false, false).range_call(2500);
    };
    EXPECT_EQ(call(DATABASE_MSSQL), "G_LOG_GET_RANGE @aRangeSize = 2500, @aFirstId = @out, @aMaxId = @out");
    EXPECT_EQ(call(DATABASE_POSTGRESQL), "G_LOG_GET_RANGE aRangeSize = 2500, aFirstId = @out, aMaxId = @out");
    EXPECT_EQ(call(DATABASE_INFORMIX), "G_LOG_GET_RANGE aRangeSize = 2500");
}

// An id begins with the clock's value and ends with the last four digits of the first argument:
// 1001 and 123456 give 1001 0001 3456. At 1000, the time of the start, there is none yet.
TEST(ClockIds, NeverPassTheClockNorWaitLongForIt) {
    ClockIds ids(123456, 1000);
    EXPECT_EQ(ids.next(1000), std::nullopt);
    EXPECT_EQ(ids.next(1001), 100100013456U);
    while (ids.next(1001)) continue;
    // The loop before has used up what 1001 has to give. One step back gives nothing, as the clock
    // will soon be there again, but 500 is too far back to wait for, and the numbering starts
    // there afresh.
    EXPECT_EQ(ids.next(1000), std::nullopt);
    EXPECT_EQ(ids.next(500), 50000013456U) << "the clock was wrong before";
}

// Only an interaction has its IID put in upper case, or gets one of "0" when it has none. The name
// is compared with its case, so "iid" is left as it is and an IID is added beside it.
TEST(LogRow, InteractionsCarryTheirIdInUpperCase) {
    const struct {
        int priority;
        string attributes;  // a block as it travels
        std::vector<std::pair<string, string>> rows;
    } cases[] = {
        {LOG_MSG_INTERACTION, "", {{"IID", "0"}}},
        {LOG_MSG_INFORMATION, "", {}},
        {LOG_MSG_INTERACTION, {"\0\x0e\0\1\0\0\3IID\0\2ab", 14}, {{"IID", "AB"}}},
        {LOG_MSG_INTERACTION, {"\0\x0e\0\1\0\0\3iid\0\2ab", 14}, {{"iid", "ab"}, {"IID", "0"}}},
        {LOG_MSG_INFORMATION, {"\0\x0e\0\1\0\0\3IID\0\2ab", 14}, {{"IID", "ab"}}},
    };
    // Each case is copied, so that data() gives a pointer to writable characters. The blocks
    // contain zero bytes, which is why they are written with their length of 14.
    for (auto [priority, attributes, rows] : cases) {
        TLogMessage message{};
        message.ID = 1;
        message.priority = priority;
        message.data = attributes.data();
        message.datalen = static_cast<int>(attributes.size());
        message.dataFmt = LOG_DATA_FMT_ATTRIBUTES;
        LogRow row;
        ASSERT_TRUE(row.read(packed(message)));
        std::vector<std::pair<string, string>> found;
        for (const auto& attribute : row.attributes) found.emplace_back(attribute.name, attribute.value);
        EXPECT_EQ(found, rows);
        // The length is still the one that was sent, even where a row for the IID was added.
        EXPECT_EQ(row.message.datalen, message.datalen);
    }
    EXPECT_FALSE(LogRow().read("no log record"));
}

}  // namespace
