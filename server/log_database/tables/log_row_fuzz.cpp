// Any client's log record: whatever its texts hold, they stay texts of one insert.
#include <cstdlib>

#include "server/log_database/tables/statements.h"

using namespace quorvane;

namespace {

// With "?" for every literal, and without digits.
std::string shape(const std::string& sql) {
    std::string result;
    for (size_t i = 0; i < sql.size(); i++) {
        if (sql[i] >= '0' && sql[i] <= '9') continue;
        if (sql[i] != '\'') {
            // Digits and minus signs both go: an id above the largest int64_t is written as a
            // negative number, which must not count as another shape.
            if (sql[i] != '-') result += sql[i];
            continue;
        }
        // Only an E right before the quote gives backslashes a meaning, as append_text() writes it
        // for PostgreSQL.
        const bool escapes = i && sql[i - 1] == 'E';
        for (i++;; i++) {
            if (i >= sql.size()) abort();
            if (escapes && sql[i] == '\\')
                i++;
            else if (sql[i] == '\'' && (i + 1 >= sql.size() || sql[i + 1] != '\''))
                break;
            else if (sql[i] == '\'')
                i++;
        }
        // The E goes too, so that a text with backslashes has the same shape as one without.
        if (escapes) result.pop_back();
        result += '?';
    }
    return result;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    LogRow row, plain;
    if (!row.read({reinterpret_cast<const char*>(data), size})) return 0;
    plain.message = {};
    plain.attributes = {{1, "name", "value"}};
    // Taken before any cut: only if the texts weren't foreign before does a foreign piece show
    // that a character was split.
    const bool was_utf8 = row.letters() != Letters::foreign;
    for (const DatabaseType engine : {DATABASE_POSTGRESQL, DATABASE_ORACLE, DATABASE_MSSQL, DATABASE_DB2})
        for (const bool wide : {false, true}) {
            const LogStatements statements(engine, LogSchema::v80, wide, false);
            if (shape(statements.insert(row)) != shape(statements.insert(plain))) abort();
            for (const auto& attribute : row.attributes)
                if (shape(statements.insert(row, attribute)) !=
                    shape(statements.insert(plain, plain.attributes[0])))
                    abort();
            // Here come the values of a prepared statement, which no quotes surround; what counts
            // is where they are cut.
            statements.bind(row, [&](const char* value) {
                LogRow cut;
                cut.message = {};
                log_copy_text(cut.message.text, value);
                if (was_utf8 && cut.letters() == Letters::foreign) abort();  // a database would refuse it
            });
        }
    // A copy, since replace_letters() below has to meet the texts as they came.
    LogRow converted = row;
    converted.convert_foreign_texts();
    if (converted.letters() == Letters::foreign) abort();
    row.replace_letters();
    if (row.letters() != Letters::ascii) abort();
    row.mask();
    return 0;
}
