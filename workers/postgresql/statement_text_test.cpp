/*
 * Checks how statements are stripped and classified, with small texts that put quotes, comments
 * and semicolons where a simple search would go wrong.
 */
#include "workers/postgresql/statement_text.h"

#include <gtest/gtest.h>

namespace {

// Under both settings of the server, '\' a ' b reads differently: without escapes the first
// literal is '\' and an unclosed one begins before b; with them a single literal ends before b.
TEST(StatementText, LeavesOutWhatIsQuoted) {
    const struct {
        const char* sql;
        const char* bare;
        const char* bare_with_escapes;  // in plain literals
    } cases[] = {
        {"a 'b''c' d", "a '''' d", "a '''' d"},
        {R"('\' a ' b)", "'' a ''", "'' b"},
        {R"(e'\' a ' b)", "e'' b", "e'' b"},
        {"e'a'\n'\\' b ' c", "e''\n'' c", "e''\n'' c"},
        {R"(type'\' a)", "type'' a", "type''"},
        {R"("a;"";" b)", R"("""" b)", R"("""" b)"},
        {"$$ a; $$ $b$ $$; $c$ $b$ c", "    c", "    c"},
        {"a$b$ $1 $2", "a$b$ $1 $2", "a$b$ $1 $2"},
        {"/* /* ; */ ' */ a -- ;'\nb", "  a  \nb", "  a  \nb"},
        {"a 'b", "a ''", "a ''"},
        {"a /* b", "a  ", "a  "},
        {"a $", "a $", "a $"},
    };
    for (const auto& [sql, bare, bare_with_escapes] : cases) {
        EXPECT_EQ(bare_text(sql, false), bare) << sql;
        EXPECT_EQ(bare_text(sql, true), bare_with_escapes) << sql;
    }
}

// The last accepted text has a literal of one backslash, which must end before the semicolon.
TEST(StatementText, KnowsWhatOnlyChangesRows) {
    for (const char* sql :
         {"\n insert into a values (';')", "DELETE from a; ; -- b", "update a set b = '\\';"})
        EXPECT_TRUE(only_changes_rows(sql, false)) << sql;
    for (const char* sql :
         {"inserted", "insert into a values (1); drop table a", "select 1", "update$ a", ""})
        EXPECT_FALSE(only_changes_rows(sql, false)) << sql;
}

}  // namespace
