#include "workers/postgresql/connection.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <utility>

#include "database/protocol/protocol.h"
#include "workers/framework/log.h"
#include "workers/framework/procedure_call.h"
#include "workers/framework/statements.h"
#include "workers/framework/values.h"
#include "workers/postgresql/binding.h"
#include "workers/postgresql/ordinary_table.h"
#include "workers/postgresql/pipeline.h"
#include "workers/postgresql/statement_text.h"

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

// Whether rows came that nobody takes, and nothing else was done. Several statements have done more than
// that.
bool only_read(const PGresult* last, int count, const std::string& text) {
    if (PQresultStatus(last) != PGRES_TUPLES_OK || count > 1) return false;
    const std::string_view command = PQcmdStatus(const_cast<PGresult*>(last));
    if (command.starts_with("SELECT")) return !may_change(text);
    return command.starts_with("FETCH") || command == "EXPLAIN" || command == "SHOW";
}

constexpr size_t most_inserts = 10;    // that are prepared in a transaction
constexpr size_t enough_inserts = 20;  // that wait, so that it is worth its while

// The bytes of statements that may be unanswered. Much more, and it would take the server's time to send
// them, in which no answer is read.
constexpr size_t most_unanswered = 1 << 16;
// Of a server that needs less than a millisecond for each. Less would cost a tenth of the speed.
constexpr size_t answers_together = 128;

using Clock = std::chrono::steady_clock;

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
    set_up();
    dblog("Connected to PostgreSQL server. ENCODING: %s\n",
          pg_encoding_to_char(PQclientEncoding(connection_.get())));
    return true;
}

// Outside of a transaction, since servers before version 14 refuse it.
void DBConnection::set_up() {
    is_set_up_ = true;
    // Else the session of a worker that was given up stays for as long as its statement waits for a lock, and
    // that of one whose machine or network is gone keeps its own locks for two hours.
    for (const char* setting : {"client_connection_check_interval = '1s'", "tcp_keepalives_idle = 60",
                                "tcp_keepalives_interval = 10", "tcp_keepalives_count = 6"})
        PQclear(PQexec(connection_.get(), (std::string("SET ") + setting).c_str()));
}

bool DBConnection::succeeded(const PGresult* result) {
    const ExecStatusType status = PQresultStatus(result);
    if (status == PGRES_COMMAND_OK || status == PGRES_TUPLES_OK) return true;
    // The last words of a server that ends may come before the end of the connection.
    const char* severity = PQresultErrorField(result, PG_DIAG_SEVERITY_NONLOCALIZED);
    const bool is_lost = !result || PQstatus(connection_.get()) != CONNECTION_OK ||
                         (severity && (!strcmp(severity, "FATAL") || !strcmp(severity, "PANIC")));
    // What only libpq says of the end stands in the connection's text behind the server's last words.
    std::string text = severity ? PQresultErrorMessage(result) : "";
    if (text.empty()) text = PQerrorMessage(connection_.get());
    if (text.empty()) text = PQresStatus(status);  // of an empty statement, for one
    while (text.ends_with('\n')) text.pop_back();
    if (Verbose > 0) dblog("postgre_error: %s\n", text.c_str());
    status_.set(is_lost ? notConnected : serverError, std::move(text));
    return false;
}

// ---- statements ---------------------------------------------------------------------------------

void DBConnection::expect(const char* sql) {
    if ((inserts_.empty() && tables_.empty()) || only_changes_rows(sql, plain_literals_have_escapes()))
        return;
    tables_.clear();
    for (const auto& [insert, name] : std::exchange(inserts_, {}))
        if (prepared_.contains(name)) forgotten_.push_back(name);
}

bool DBConnection::plain_literals_have_escapes() const {
    const char* is_standard = PQparameterStatus(connection_.get(), "standard_conforming_strings");
    return is_standard && !strcmp(is_standard, "off");
}

DBConnection::Answer DBConnection::run(const char* sql) {
    status_.clear();
    result_.Release();
    expect(sql);
    const bool had_failed = PQtransactionStatus(connection_.get()) == PQTRANS_INERROR;
    Answer answer;
    PQsendQuery(connection_.get(), sql);
    while (Postgres<PGresult> next{PQgetResult(connection_.get())}) {
        const ExecStatusType status = PQresultStatus(next.get());
        if (status == PGRES_COPY_IN || status == PGRES_COPY_OUT) {
            PQclear(PQexec(connection_.get(), ""));  // ends the copy
            status_.refuse(serverError, "COPY from or to the client is not supported");
            return {};
        }
        const std::string_view command = PQcmdStatus(next.get());
        if (command == "DEALLOCATE ALL" || command == "DISCARD ALL") {
            prepared_.clear();
            forgotten_.clear();
        }
        if (command == "RESET" || command == "DISCARD ALL") is_set_up_ = false;
        answer.last = std::move(next);
        answer.count++;
        if (PQstatus(connection_.get()) != CONNECTION_OK) break;
    }
    if (!succeeded(answer.last.get())) return {};
    tidy_up();  // not before, where a lost connection would keep its reason to itself
    // A failed transaction can end by a commit, too. The server then rolls back, and calls that a success.
    if (had_failed && PQtransactionStatus(connection_.get()) != PQTRANS_INERROR &&
        !begins_with(sql, {"rollback", "abort"})) {
        status_.refuse(noCommit, "The transaction was rolled back, since a statement in it had failed");
        return {};
    }
    return answer;
}

// A query is refused only when it has run, and its functions may have changed something. Outside of a
// transaction it gets one of its own, so that nothing of that stays.
bool DBConnection::ExecuteSQL(const char* sql, int) {
    const std::string text = bare_text(sql, plain_literals_have_escapes());
    const bool has_own = PQtransactionStatus(connection_.get()) == PQTRANS_IDLE && may_be_query(text);
    if (has_own) PQclear(PQexec(connection_.get(), "BEGIN"));
    const Answer answer = run(sql);
    const bool done = answer.last && (!only_read(answer.last.get(), answer.count, text) ||
                                      status_.refuse(serverError, unwanted_rows));
    if (has_own && done) return CommitTran();
    if (has_own) PQclear(PQexec(connection_.get(), "ROLLBACK"));
    return done;
}

IDBResult* DBConnection::ExecuteSelect(const char* sql, int rows) {
    Postgres<PGresult> result = run(sql).last;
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

// Outside of a transaction a failure would undo what was answered before it.
bool DBConnection::IsFasterTogether() {
    return PQtransactionStatus(connection_.get()) == PQTRANS_INTRANS;
}

void DBConnection::ExecuteTogether(const std::vector<const char*>& statements,
                                   const std::function<bool(bool succeeded)>& done,
                                   const std::function<void(int socket)>& wait) {
    const auto only_rows = [has_escapes = plain_literals_have_escapes()](const char* sql) {
        return only_changes_rows(sql, has_escapes);
    };
    const auto count =
        static_cast<size_t>(std::ranges::find_if_not(statements, only_rows) - statements.begin());
    if (count == 0) return;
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
    std::string new_insert;  // its name
    if (!is_known(0) && is_worth_preparing(0)) {
        if (is_ordinary(insert_.table())) new_insert = new_name();
        inserts_.emplace(insert_.statement(), new_insert);
    }

    Pipeline pipeline(connection_.get());
    if (!new_insert.empty()) pipeline.prepare(new_insert, insert_.statement());
    const auto send = [&](size_t i) {
        if (!is_known(i) && is_worth_preparing(i)) return false;
        const auto known = inserts_.find(insert_.statement());
        const bool is_prepared = known != inserts_.end() && !known->second.empty();
        if (!(is_prepared ? pipeline.send_prepared(known->second, static_cast<int>(insert_.values().size()),
                                                   insert_.values().data())
                          : pipeline.send(statements[i])))
            return false;
        // How long others take, nobody knows before.
        const bool is_simple = is_prepared || once_ordinary_.contains(insert_.table());
        if (!is_simple || !is_quick_ || i % answers_together == answers_together - 1) pipeline.hurry();
        return true;
    };
    size_t sent = 0, unanswered = 0;
    bool more = true;
    const auto start = Clock::now();
    for (size_t i = 0;; i++) {
        const bool has_room =
            unanswered <= most_unanswered / 2;  // for many at once, which saves system calls
        while (has_room && more && unanswered < most_unanswered) {
            more = sent < count && send(sent);
            if (more) unanswered += strlen(statements[sent++]);
        }
        if (!more) pipeline.end();
        if (const std::string name = std::exchange(new_insert, {}); !name.empty()) {
            if (!succeeded(pipeline.answer(wait).get())) {
                done(false);
                return;
            }
            prepared_.insert(name);
        }
        if (i == sent) return;
        unanswered -= strlen(statements[i]);
        const bool ok = succeeded(pipeline.answer(wait).get());
        // On the average, since a single one may have waited for something.
        is_quick_ = Clock::now() - start < (i + enough_inserts) * std::chrono::milliseconds(1);
        if (!done(ok) || !ok) return;
    }
}

bool DBConnection::is_ordinary(const std::string& table) {
    const auto [known, is_new] = tables_.try_emplace(table, false);
    if (!is_new) return known->second;
    known->second =
        is_ordinary_table(connection_.get(), table, prepared_.contains(ordinary_table_question_name));
    if (known->second)
        once_ordinary_.insert(table);
    else
        once_ordinary_.erase(table);
    return known->second;
}

bool DBConnection::prepare_question() {
    return prepare(ordinary_table_question_name, ordinary_table_question);
}

// ---- bindings -----------------------------------------------------------------------------------

std::unique_ptr<IDBBinding> DBConnection::CreateBinding(const char*) {
    return std::make_unique<DBBinding>(*this);
}

// A pooler may lend the same session to several workers in turn.
std::string DBConnection::new_name() {
    const auto worker = static_cast<unsigned>(PQbackendPID(connection_.get()));
    return "binding_" + std::to_string(worker) + '_' + std::to_string(++names_);
}

bool DBConnection::prepare(const std::string& name, const std::string& statement) {
    if (prepared_.contains(name)) return true;
    status_.clear();
    result_.Release();
    if (!succeeded(
            Postgres<PGresult>(PQprepare(connection_.get(), name.c_str(), statement.c_str(), 0, nullptr))
                .get()))
        return false;
    prepared_.insert(name);
    return true;
}

void DBConnection::forget(const std::string& name) {
    if (prepared_.contains(name)) forgotten_.push_back(name);
    tidy_up();
}

void DBConnection::tidy_up() {
    // Not inside a transaction, which a failure would end.
    if (PQtransactionStatus(connection_.get()) != PQTRANS_IDLE) return;
    std::string deallocations;
    for (const std::string& name : std::exchange(forgotten_, {})) {
        deallocations += "DEALLOCATE " + name + ';';
        prepared_.erase(name);
    }
    if (!deallocations.empty()) {
        // A pooler may have given them other names, and understands only this. Elsewhere it would take away
        // what others have prepared in the same session.
        if (are_renamed_ && prepared_.empty()) deallocations = "DEALLOCATE ALL";
        const Postgres<PGresult> done(PQexec(connection_.get(), deallocations.c_str()));
        if (PQresultStatus(done.get()) != PGRES_COMMAND_OK) are_renamed_ = true;
    }
    if (!is_set_up_) set_up();
}

bool DBConnection::execute(const std::string& name, int columns, int rows, const char* const* values) {
    status_.clear();
    result_.Release();
    const auto row = [&](int i) { return values + static_cast<ptrdiff_t>(i) * columns; };
    if (!IsFasterTogether()) {
        for (int i = 0; i < rows; i++)
            if (!succeeded(Postgres<PGresult>(PQexecPrepared(connection_.get(), name.c_str(), columns, row(i),
                                                             nullptr, nullptr, 0))
                               .get()))
                return false;
        return true;
    }
    Pipeline pipeline(connection_.get());
    int sent = 0;
    while (sent < rows && pipeline.send_prepared(name, columns, row(sent))) sent++;
    pipeline.end();
    for (int i = 0; i < sent; i++)
        if (!succeeded(pipeline.answer().get())) return false;
    return sent == rows || succeeded(nullptr);
}
