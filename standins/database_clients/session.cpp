#include "standins/database_clients/session.h"

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace {

// What SQLite reports, as the vendors number it. The first row that fits counts.
constexpr struct {
    int result;        // extended, or the general one
    const char* text;  // in SQLite's message
    int number;
    const char* state;
} failures[] = {
    {SQLITE_CONSTRAINT_UNIQUE, "", 1, "23505"},
    {SQLITE_CONSTRAINT_PRIMARYKEY, "", 1, "23505"},
    {SQLITE_CONSTRAINT_NOTNULL, "", 1400, "23502"},
    {SQLITE_CONSTRAINT, "FOREIGN KEY", 2291, "23503"},
    {SQLITE_CONSTRAINT, "", 2290, "23513"},
    {SQLITE_BUSY, "", 60, "40001"},
    {SQLITE_ERROR, "no such table", 942, "42704"},
    {SQLITE_ERROR, "no such column", 904, "42703"},
    {SQLITE_ERROR, "", 900, "42601"},
};

constexpr const char* own_tables =
    "create table if not exists stored_procedures(name text primary key, parameters text, body text);"
    "create table if not exists sequences(name text primary key, value integer)";

}  // namespace

Value number(double value) {
    char text[40];
    snprintf(text, sizeof text, "%.17g", value);
    return {Value::text, text};
}

Session::Session(const std::string& file, const std::string& password) {
    sqlite3* database = nullptr;
    const int opened = sqlite3_open_v2(file.c_str(), &database, SQLITE_OPEN_READWRITE, nullptr);
    database_.reset(database);
    if (opened != SQLITE_OK) throw Failure{12154, "08001", "could not resolve the connect identifier"};
    if (password == "wrong") throw Failure{1017, "08004", "invalid username/password; logon denied"};
    sqlite3_extended_result_codes(database, 1);
    sqlite3_busy_timeout(database, 5000);
    run("pragma journal_mode = wal");  // who reads doesn't hold up who writes
    run("pragma synchronous = off");   // what is stored outlives its process, not the machine
    run("pragma foreign_keys = on");
    run(own_tables);
    add_functions(*this);
}

void Session::run(const char* sql) {
    const int result = sqlite3_exec(database(), sql, nullptr, nullptr, nullptr);
    if (result != SQLITE_OK) fail(result);
}

void Session::begin() {
    if (!in_transaction()) run("begin immediate");
}

// One that can't be committed is undone.
void Session::commit() try {
    if (in_transaction()) run("commit");
} catch (const Failure&) {
    rollback();
    throw;
}

void Session::rollback() {
    loses_answer_ = false;
    if (in_transaction()) run("rollback");
}

void Session::check_constraints() {
    int violations = 0, most = 0;
    sqlite3_db_status(database(), SQLITE_DBSTATUS_DEFERRED_FKS, &violations, &most, 0);
    if (violations > 0) throw Failure{2291, "23503", "integrity constraint violated - parent key not found"};
}

void Session::fail(int result) {
    if (raised_) throw *std::exchange(raised_, nullptr);
    const std::string text = sqlite3_errmsg(database());
    for (const auto& known : failures) {
        if ((known.result == result || known.result == (result & 0xFF)) &&
            text.find(known.text) != text.npos) {
            throw Failure{known.number, known.state, text};
        }
    }
    throw Failure{600, "58005", text};
}

Procedure Session::procedure(const std::string& name) {
    Statement find(*this, "select parameters, body from stored_procedures where name = ? collate nocase");
    find.bind(1, {Value::text, name});
    if (!find.step()) throw Failure{6550, "42884", "no procedure " + name};
    return {split(find.value(0).bytes, ','), find.value(1).bytes};
}

Statement::Statement(Session& session, const std::string& sql) : session_(session) {
    const std::string text = translate(sql);
    sqlite3_stmt* statement = nullptr;
    const char* rest = nullptr;
    const int result =
        sqlite3_prepare_v2(session.database(), text.data(), int(text.size()), &statement, &rest);
    statement_.reset(statement);
    if (result != SQLITE_OK) session.fail(result);
    const char* const end = text.data() + text.size();
    if (!statement || std::find_if_not(rest, end, isspace) != end) {
        throw Failure{900, "42601", "not a single statement"};
    }
}

int Statement::placeholder(const std::string& name) const {
    return sqlite3_bind_parameter_index(statement_.get(), name.c_str());
}

void Statement::bind(int position, const Value& value) {
    sqlite3_stmt* const statement = statement_.get();
    sqlite3_reset(statement);
    const char* const bytes = value.bytes.data();
    const int size = int(value.bytes.size());
    const int result = value.kind == Value::null ? sqlite3_bind_null(statement, position)
                       : value.kind == Value::text
                           ? sqlite3_bind_text(statement, position, bytes, size, SQLITE_TRANSIENT)
                           : sqlite3_bind_blob(statement, position, bytes, size, SQLITE_TRANSIENT);
    if (result != SQLITE_OK) throw Failure{1036, "07009", "no such placeholder"};
}

bool Statement::step() {
    if (!sqlite3_stmt_readonly(statement_.get())) session_.begin();
    const int result = sqlite3_step(statement_.get());
    if (result == SQLITE_ROW) return true;
    if (result != SQLITE_DONE) {
        sqlite3_reset(statement_.get());
        session_.fail(result);
    }
    return false;
}

void Statement::run() {
    rewind();
    while (step()) continue;
    rewind();
}

bool Statement::found_nothing() const {
    const char* const sql = sqlite3_sql(statement_.get());
    const bool searches = strncasecmp(sql, "update", 6) == 0 || strncasecmp(sql, "delete", 6) == 0;
    return searches && sqlite3_changes(session_.database()) == 0;
}

Value Statement::value(int column) const {
    const int type = sqlite3_column_type(statement_.get(), column);
    if (type == SQLITE_NULL) return {};
    const auto* const bytes = static_cast<const char*>(sqlite3_column_blob(statement_.get(), column));
    const size_t size = size_t(sqlite3_column_bytes(statement_.get(), column));
    return {type == SQLITE_BLOB ? Value::binary : Value::text, bytes ? std::string(bytes, size) : ""};
}

Statement::Type Statement::type(int column) const {
    const char* const declared = sqlite3_column_decltype(statement_.get(), column);
    if (!declared) return {"VARCHAR", 4000};
    const char* const bracket = strchr(declared, '(');
    Type type = {std::string(declared, bracket ? size_t(bracket - declared) : strlen(declared)), 0};
    for (char& letter : type.name) letter = char(toupper(letter));
    if (bracket) type.size = atoi(bracket + 1);
    return type;
}

std::vector<std::string> split(const std::string& text, char separator) {
    std::vector<std::string> parts;
    for (size_t start = 0; start < text.size();) {
        const size_t end = std::min(text.find(separator, start), text.size());
        const size_t first = text.find_first_not_of(" \t\r\n", start);
        if (first < end) parts.push_back(text.substr(first, end - first));
        start = end + 1;
    }
    return parts;
}

namespace {

// One statement of a procedure. "set VARIABLE = EXPRESSION" changes a variable.
std::unique_ptr<Statement> run_line(Session& session, const std::string& line,
                                    std::map<std::string, Value>& variables) {
    const size_t equals = strncasecmp(line.c_str(), "set ", 4) == 0 ? line.find('=') : line.npos;
    const bool sets = equals != line.npos;
    auto statement = std::make_unique<Statement>(session, sets ? "select " + line.substr(equals + 1) : line);
    for (const auto& [name, value] : variables) {
        if (const int position = statement->placeholder(":" + name)) statement->bind(position, value);
    }
    if (sets) {
        statement->step();
        variables[split(line.substr(4, equals - 4), ' ').at(0)] = statement->value(0);
    } else if (statement->columns() > 0) {
        return statement;
    } else {
        statement->run();
    }
    return nullptr;
}

}  // namespace

std::vector<std::unique_ptr<Statement>> call(Session& session, const std::string& text,
                                             std::map<std::string, Value>& placeholders) {
    const size_t open = text.find('('), close = text.rfind(')');
    if (open > close || close == text.npos) throw Failure{6550, "42601", "no call: " + text};
    const Procedure procedure = session.procedure(split(text.substr(0, open), ' ').at(0));

    std::map<std::string, Value> variables;
    std::vector<std::pair<std::string, std::string>> outputs;  // variable and placeholder
    size_t position = 0;
    for (std::string expression : split(text.substr(open + 1, close - open - 1), ',')) {
        std::string parameter = position < procedure.parameters.size() ? procedure.parameters[position] : "";
        ++position;
        if (const size_t arrow = expression.find("=>"); arrow != expression.npos) {
            parameter = expression.substr(0, arrow);
            expression.erase(0, arrow + 2);
        }
        if (std::count(procedure.parameters.begin(), procedure.parameters.end(), parameter) == 0) {
            throw Failure{6550, "42884", "wrong arguments in " + text};
        }
        if (expression == "?") expression += std::to_string(position);
        if (const auto given = placeholders.find(expression); given != placeholders.end()) {
            variables[parameter] = given->second;
            outputs.emplace_back(parameter, expression);
        } else {
            run_line(session, "set " + parameter + "=" + expression, variables);
        }
    }

    std::vector<std::unique_ptr<Statement>> results;
    for (const std::string& line : split(procedure.body, ';')) {
        if (auto result = run_line(session, line, variables)) results.push_back(std::move(result));
    }
    for (const auto& [variable, placeholder] : outputs) placeholders[placeholder] = variables[variable];
    return results;
}
