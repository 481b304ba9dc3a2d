#include "workers/postgresql/connection.h"

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <utility>

#include "database/protocol/protocol.h"
#include "workers/framework/log.h"
#include "workers/framework/procedure_call.h"
#include "workers/framework/statements.h"
#include "workers/framework/values.h"
#include "workers/postgresql/binding.h"

using namespace database_error;

namespace {

// `keyword='value'`, as libpq reads it.
std::string option(const char* keyword, const char* value) {
    std::string text = std::string(keyword) + "='";
    for (; *value; value++) {
        if (*value == '\\' || *value == '\'') text += '\\';
        text += *value;
    }
    return text + "' ";
}

void log_notice(void*, const char* text) {
    if (Verbose > 0) dblog("%s", text);
}

bool begins_with(const char* sql, std::initializer_list<std::string_view> words) {
    while (isspace(static_cast<unsigned char>(*sql))) sql++;
    return std::ranges::any_of(words, [sql](std::string_view word) {
        return strncasecmp(sql, word.data(), word.size()) == 0 && !is_word(sql[word.size()]);
    });
}

// Where in doubt, several.
bool is_one_command(std::string_view sql) {
    sql = sql.substr(0, sql.find_last_not_of(" \t\r\n;") + 1);
    if (sql.find(';') == sql.npos) return true;
    // Besides plain literals, whatever else may hold a semicolon or an apostrophe.
    for (const char* other : {"\\", "$", "\"", "--", "/*"})
        if (sql.find(other) != sql.npos) return false;
    bool quoted = false;
    return std::ranges::none_of(sql, [&quoted](char c) {
        if (c == '\'') quoted = !quoted;
        return c == ';' && !quoted;
    });
}

// And not what the columns are, or how a text is understood.
bool only_changes_rows(const char* sql) {
    return begins_with(sql, {"insert", "update", "delete"}) && is_one_command(sql);
}

constexpr size_t most_inserts = 10;    // that are prepared in a transaction
constexpr size_t enough_inserts = 20;  // that wait, so that it is worth its while

}  // namespace

std::unique_ptr<IDBConnection> DBManager::CreateConnection() {
    return std::make_unique<DBConnection>();
}

bool DBConnection::Connect(const char* server, const char* database, const char* user, const char* password,
                           const char*) {
    const std::string options = option("host", server) + option("dbname", database) + option("user", user) +
                                option("password", password);
    connection_.reset(PQconnectdb(options.c_str()));
    status_.clear();
    if (PQstatus(connection_.get()) != CONNECTION_OK) return succeeded(nullptr);
    PQsetNoticeProcessor(connection_.get(), log_notice, nullptr);
    // Else the session of a worker that was given up stays for as long as its statement waits for a lock.
    // Servers before version 14 refuse it.
    PQclear(PQexec(connection_.get(), "SET client_connection_check_interval = '1s'"));
    dblog("Connected to PostgreSQL server. ENCODING: %s\n",
          pg_encoding_to_char(PQclientEncoding(connection_.get())));
    return true;
}

bool DBConnection::succeeded(const PGresult* result) {
    const ExecStatusType status = PQresultStatus(result);
    if (status == PGRES_COMMAND_OK || status == PGRES_TUPLES_OK) return true;
    // The last words of a server that ends may come before the end of the connection.
    const char* severity = PQresultErrorField(result, PG_DIAG_SEVERITY_NONLOCALIZED);
    const bool is_lost = !result || PQstatus(connection_.get()) != CONNECTION_OK ||
                         (severity && (!strcmp(severity, "FATAL") || !strcmp(severity, "PANIC")));
    std::string text = result ? PQresultErrorMessage(result) : "";
    if (text.empty()) text = PQerrorMessage(connection_.get());
    if (text.empty()) text = PQresStatus(status);  // of an empty statement, for one
    while (text.ends_with('\n')) text.pop_back();
    if (Verbose > 0) dblog("postgre_error: %s\n", text.c_str());
    status_.set(is_lost ? notConnected : serverError, std::move(text));
    return false;
}

// ---- statements ---------------------------------------------------------------------------------

Postgres<PGresult> DBConnection::run(const char* sql) {
    status_.clear();
    result_.Release();
    if (!inserts_.empty() && !only_changes_rows(sql))
        for (const auto& [insert, name] : std::exchange(inserts_, {}))
            if (!name.empty()) forgotten_.push_back(name);
    const bool had_failed = PQtransactionStatus(connection_.get()) == PQTRANS_INERROR;
    Postgres<PGresult> result(PQexec(connection_.get(), sql));
    if (const auto status = PQresultStatus(result.get());
        status == PGRES_COPY_IN || status == PGRES_COPY_OUT) {
        PQclear(PQexec(connection_.get(), ""));  // ends the copy
        status_.refuse(serverError, "COPY from or to the client is not supported");
        return nullptr;
    }
    if (!succeeded(result.get())) return nullptr;
    deallocate_forgotten();  // not before, where a lost connection would keep its reason to itself
    // A failed transaction can end by a commit, too. The server then rolls back, and calls that a success.
    if (had_failed && PQtransactionStatus(connection_.get()) != PQTRANS_INERROR &&
        !begins_with(sql, {"rollback", "abort"})) {
        status_.refuse(noCommit, "The transaction was rolled back, since a statement in it had failed");
        return nullptr;
    }
    return result;
}

// A query is refused only when it has run, and its functions may have changed something. Outside of a
// transaction it gets one of its own, so that nothing of that stays.
bool DBConnection::ExecuteSQL(const char* sql, int) {
    const bool has_own = PQtransactionStatus(connection_.get()) == PQTRANS_IDLE && may_be_query(sql);
    if (has_own) PQclear(PQexec(connection_.get(), "BEGIN"));
    const Postgres<PGresult> result = run(sql);
    const bool has_rows = PQresultStatus(result.get()) == PGRES_TUPLES_OK;
    const std::string_view command = has_rows ? PQcmdStatus(result.get()) : "";
    const bool reads = command.starts_with("SELECT") || command == "SHOW" || command == "EXPLAIN";
    const bool done = result && (!reads || may_change(sql) || status_.refuse(serverError, unwanted_rows));
    if (has_own && done) return CommitTran();
    if (has_own) PQclear(PQexec(connection_.get(), "ROLLBACK"));
    return done;
}

IDBResult* DBConnection::ExecuteSelect(const char* sql, int rows) {
    Postgres<PGresult> result = run(sql);
    if (!result) return nullptr;
    if (result_.take(std::move(result), rows)) return &result_;
    status_.refuse(syntaxError, "Error, blob selection should contain exactly one column.\n");
    return nullptr;
}

IDBResult* DBConnection::ExecuteSP(const char* call) {
    constexpr size_t longest_name = 64;
    DBSPParamParser procedure;
    if (procedure.Parse(call, longest_name, 0, true) < 0) return nullptr;
    std::string arguments;
    for (const DBSPParam& param : procedure.params) {
        if (param.type == SPT_OUTPUT) continue;
        if (!arguments.empty()) arguments += ',';
        if (param.type != SPT_STRING) {
            arguments += param.value;
            continue;
        }
        const Postgres<char> literal(
            PQescapeLiteral(connection_.get(), param.value.data(), param.value.size()));
        if (!literal) {
            status_.refuse(typeConversion, PQerrorMessage(connection_.get()));
            return nullptr;
        }
        arguments += literal.get();
    }
    return ExecuteSelect(("SELECT * FROM " + procedure.spname + '(' + arguments + ')').c_str(), -1);
}

bool DBConnection::ExecuteScript(const char*, const char*) {
    return status_.refuse(notSupported, "Scripts are not supported");
}

bool DBConnection::InsertArrayValues(const char*, int, int, const int*, const char* const*, bool) {
    return status_.refuse(notSupported, "Array inserts are not supported");
}

bool DBConnection::SetBlobValue(const char* table, const char* column, const char* where, const char* data,
                                int length, int) {
    const std::string sql = update_statement(table, column, "$1", where);
    status_.clear();
    result_.Release();
    // Without a type the column's own counts: bytes as they are, and text only when it is valid.
    constexpr int binary = 1;
    return succeeded(Postgres<PGresult>(
                         PQexecParams(connection_.get(), sql.c_str(), 1, nullptr, &data, &length, &binary, 0))
                         .get());
}

// ---- many at once -------------------------------------------------------------------------------

size_t DBConnection::pipeline(size_t count, const std::function<int(size_t)>& send,
                              const std::function<bool(Postgres<PGresult>)>& answered) {
    PGconn* connection = connection_.get();
    PQenterPipelineMode(connection);
    size_t sent = 0;
    while (sent < count && send(sent)) sent++;
    PQpipelineSync(connection);
    bool wanted = true;
    for (size_t i = 0; i < sent; i++) {
        Postgres<PGresult> result(PQgetResult(connection));
        if (result) PQclear(PQgetResult(connection));  // the end of this command's answer
        if (wanted) wanted = answered(std::move(result));
    }
    PQclear(PQgetResult(connection));  // of the synchronisation
    PQexitPipelineMode(connection);
    return sent;
}

// Outside of a transaction a failure would undo what was answered before it.
bool DBConnection::IsFasterTogether() {
    return PQtransactionStatus(connection_.get()) == PQTRANS_INTRANS;
}

void DBConnection::ExecuteTogether(const std::vector<const char*>& statements,
                                   const std::function<bool(bool succeeded)>& done) {
    const auto count =
        static_cast<size_t>(std::ranges::find_if_not(statements, only_changes_rows) - statements.begin());
    if (count < 2) return;
    status_.clear();
    result_.Release();
    // Inserts that differ in their literals only are prepared, which takes a third of the server's time. A
    // new one waits until it is the first here, so that nothing before it hears of its failure.
    const auto is_known = [&](size_t i) {
        return insert_.read(statements[i]) && inserts_.contains(insert_.statement());
    };
    const auto is_worth_preparing = [&](size_t i) {  // the one that was read
        return !insert_.statement().empty() && inserts_.size() < most_inserts && count - i >= enough_inserts;
    };
    if (!is_known(0) && is_worth_preparing(0) && !prepare_insert()) {
        done(false);
        return;
    }
    pipeline(
        count,
        [&](size_t i) {
            if (!is_known(i) && is_worth_preparing(i)) return 0;
            const auto prepared = inserts_.find(insert_.statement());
            if (prepared != inserts_.end() && !prepared->second.empty())
                return send(prepared->second, static_cast<int>(insert_.values().size()),
                            insert_.values().data());
            return PQsendQueryParams(connection_.get(), statements[i], 0, nullptr, nullptr, nullptr, nullptr,
                                     0);
        },
        [&](Postgres<PGresult> result) {
            const bool ok = succeeded(result.get());
            return done(ok) && ok;  // the server skips what follows a failure
        });
}

bool DBConnection::prepare_insert() {
    std::string name = new_name();
    if (!prepare(name, insert_.statement())) return false;
    // Only a literal is read with regard to the fields that an interval column has: "5" as hours, say.
    constexpr Oid interval = 1186;
    const Postgres<PGresult> description(PQdescribePrepared(connection_.get(), name.c_str()));
    if (!succeeded(description.get())) return false;
    for (int i = 0; i < PQnparams(description.get()) && !name.empty(); i++)
        if (PQparamtype(description.get(), i) == interval) forgotten_.push_back(std::exchange(name, {}));
    inserts_.emplace(insert_.statement(), name);
    return true;
}

// ---- bindings -----------------------------------------------------------------------------------

std::unique_ptr<IDBBinding> DBConnection::CreateBinding(const char*) {
    return std::make_unique<DBBinding>(*this);
}

std::string DBConnection::new_name() {
    return "binding_" + std::to_string(++names_);
}

bool DBConnection::prepare(const std::string& name, const std::string& statement) {
    status_.clear();
    result_.Release();
    return succeeded(
        Postgres<PGresult>(PQprepare(connection_.get(), name.c_str(), statement.c_str(), 0, nullptr)).get());
}

void DBConnection::forget(const std::string& name) {
    forgotten_.push_back(name);
    deallocate_forgotten();
}

void DBConnection::deallocate_forgotten() {
    if (PQtransactionStatus(connection_.get()) == PQTRANS_INERROR) return;
    for (const std::string& name : std::exchange(forgotten_, {}))
        PQclear(PQexec(connection_.get(), ("DEALLOCATE " + name).c_str()));
}

int DBConnection::send(const std::string& name, int columns, const char* const* values) {
    return PQsendQueryPrepared(connection_.get(), name.c_str(), columns, values, nullptr, nullptr, 0);
}

bool DBConnection::execute(const std::string& name, int columns, int rows, const char* const* values) {
    status_.clear();
    result_.Release();
    const auto row = [&](size_t i) { return values + i * static_cast<size_t>(columns); };
    if (!IsFasterTogether()) {
        for (int i = 0; i < rows; i++)
            if (!succeeded(Postgres<PGresult>(PQexecPrepared(connection_.get(), name.c_str(), columns, row(i),
                                                             nullptr, nullptr, 0))
                               .get()))
                return false;
        return true;
    }
    bool ok = true;
    const size_t sent = pipeline(
        static_cast<size_t>(rows), [&](size_t i) { return send(name, columns, row(i)); },
        [&](Postgres<PGresult> result) { return ok = succeeded(result.get()); });
    return ok && (sent == static_cast<size_t>(rows) || succeeded(nullptr));
}
