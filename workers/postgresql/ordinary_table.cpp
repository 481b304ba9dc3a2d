#include "workers/postgresql/ordinary_table.h"

#include "workers/postgresql/pipeline.h"

namespace {

// Nothing runs for a new row of an ordinary table: no rule, row security, check or default, nothing of a type
// that didn't come with the server, and no trigger but for those that look for a key in another table, which
// isn't a partition of the same. Nor has it intervals: only a literal is read with regard to the fields that
// such a column has, "5" as hours, say. Their number is 1186.
constexpr char is_plain[] = R"(relkind IN ('r', 'p') AND relpersistence <> 't'
    AND NOT relhasrules AND NOT relrowsecurity AND relchecks = 0
    AND NOT EXISTS (SELECT FROM pg_catalog.pg_attribute WHERE attrelid = c.oid AND attnum > 0
        AND (atthasdef OR atttypid >= 10000 OR atttypid = 1186)))";

const std::string closer_question = std::string(R"(
WITH RECURSIVE part(id) AS (
    SELECT pg_catalog.to_regclass($1)::oid
    UNION ALL SELECT inhrelid FROM pg_catalog.pg_inherits JOIN part ON inhparent = id)
SELECT bool_and()") + is_plain + R"(
    AND NOT EXISTS (SELECT FROM pg_catalog.pg_trigger WHERE tgrelid = c.oid AND tgtype & 4 > 0  -- INSERT
        AND NOT (tgisinternal AND tgconstrrelid > 0 AND
                 coalesce(pg_catalog.pg_partition_root(tgconstrrelid), tgconstrrelid) <>
                 coalesce(pg_catalog.pg_partition_root(tgrelid), tgrelid))))
FROM pg_catalog.pg_class c WHERE oid IN (SELECT id FROM part))";

// The first value of the answer, or nothing.
std::string answer_to(PGconn* connection, const std::string& question, bool is_prepared,
                      const std::string& table) {
    const char* name = table.c_str();
    std::string answer;
    {
        Pipeline pipeline(connection);
        if (pipeline.send("SAVEPOINT question") &&
            (is_prepared ? pipeline.send_prepared(question, 1, &name)
                         : pipeline.send(question.c_str(), 1, &name)) &&
            pipeline.send("RELEASE question")) {
            pipeline.end();
            pipeline.answer();
            const Postgres<PGresult> row = pipeline.answer();
            if (PQntuples(row.get()) == 1) answer = PQgetvalue(row.get(), 0, 0);
        }
    }
    if (PQtransactionStatus(connection) == PQTRANS_INERROR)
        PQclear(PQexec(connection, "ROLLBACK TO question; RELEASE question"));
    return answer;
}

}  // namespace

// True for an ordinary table, null for others, and false where partitions or triggers need a closer look,
// which takes the server three times as long.
const std::string ordinary_table_question =
    std::string("SELECT CASE WHEN ") + is_plain +
    " THEN relkind = 'r' AND NOT relhastriggers END "
    "FROM pg_catalog.pg_class c WHERE oid = pg_catalog.to_regclass($1)";

bool is_ordinary_table(PGconn* connection, const std::string& table, bool is_question_prepared) {
    std::string answer =
        answer_to(connection, is_question_prepared ? ordinary_table_question_name : ordinary_table_question,
                  is_question_prepared, table);
    if (answer == "f") answer = answer_to(connection, closer_question, false, table);
    return answer == "t";
}
