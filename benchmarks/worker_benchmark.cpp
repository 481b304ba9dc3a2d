// How fast log records reach PostgreSQL through a worker, beside a program that pipelines the same inserts
// itself:
//     FSYNC=on standins/log_database/with_postgresql build/benchmark/benchmarks/worker_benchmark
#include <benchmark/benchmark.h>
#include <libpq-fe.h>

#include <cstdlib>
#include <stdexcept>

#include "workers/testing/hub_side.h"

namespace {

// `columns` must match the table's fields a to n and the values of a row in batch(), which are 14
// each.
constexpr int columns = 14, rows = 600;  // some 100 KB
constexpr char table[] =
    "drop table if exists log; create table log (a integer, b integer, c integer, d integer, e timestamp, "
    "f varchar(255), g varchar(255), h varchar(255), i varchar(255), j integer, k integer, l integer, m "
    "integer, "
    "n integer)";

// The rows hold pointers to string literals, so they stay valid however often the vectors are
// copied.
std::vector<std::vector<const char*>> batch() {
    return std::vector<std::vector<const char*>>(
        rows,
        {"1234567", "4711", "5", "1", "2026-12-25 06:00:00", "Visitor 4711 waits in queue sales", "host-17",
         "application", "The call was answered after 17 seconds by agent 42", "1", "2", "3", "4", "5"});
}

// "insert into log values (:1, :2...)", or with "$"
std::string insert(char mark) {
    std::string sql = "insert into log values (";
    // Each round adds the mark, the number and a separator; the 14th closes the bracket: "$13,
    // $14)".
    for (int i = 1; i <= columns; i++) sql.append(1, mark) += std::to_string(i) + (i < columns ? ", " : ")");
    return sql;
}

// A session with a worker that is logged in and has a fresh table. Replies are read strictly in
// order, so each one must be taken by an expect() before a later one can be checked.
class Worker {
public:
    Worker() : hub_(WORKER) {
        const Login login = {std::getenv("PGHOST"), std::getenv("PGDATABASE"), std::getenv("PGUSER"),
                             std::getenv("PGPASSWORD")};
        hub_.send(login.request());
        expect("MSG_DBOPENED");
        hub_.send(table);
        expect("MSG_SQLEXECUTED");
    }
    void send(const Request& request) { hub_.send(request); }
    void expect(const char* reply) {
        // Compares only the start, so a reply may carry more after its name; any other reply ends
        // the benchmark with its text.
        if (const std::string heard = hub_.hear(); !heard.starts_with(reply)) throw std::runtime_error(heard);
    }

private:
    HubSide hub_;
};

void bindings_through_worker(benchmark::State& state) {
    Worker worker;
    worker.send(binding(insert(':').c_str(), std::vector<BindingColumn>(columns, {"column", 2, 255})));
    worker.expect("MSG_CREATEDBIND");
    // Built once before the loop: a single message carries all 600 rows and is answered by a
    // single reply.
    const Request request = {MSG_EXECUTEBIND,
                             {{IATR_BINDID, 0},
                              {IATR_BLOCK, 1},
                              {IATR_ROWS, rows},
                              {IATR_TRANSACTION, 1},
                              {SATR_DATA, binding_rows(batch())}}};
    for (auto _ : state) {
        worker.send(request);
        worker.expect("MSG_SQLEXECUTED");
    }
    state.SetItemsProcessed(state.iterations() * rows);
}

void statements_through_worker(benchmark::State& state) {
    Worker worker;
    std::string sql = "insert into log values (";
    const auto values = batch().front();
    // Every value is quoted, numbers too, as PostgreSQL converts such literals to the type of the
    // column. The comma after the last value then becomes the closing bracket.
    for (const char* value : values) sql.append("'").append(value) += "',";
    sql.back() = ')';
    for (auto _ : state) {
        // Everything is sent before the first reply is read, so no statement waits for the one
        // before. The replies follow in the same order: one for the begin, 600 for the inserts,
        // one for the commit.
        worker.send({MSG_BEGIN});
        for (int i = 0; i < rows; i++) worker.send(sql.c_str());
        worker.send({MSG_COMMIT});
        worker.expect("MSG_DONE");
        for (int i = 0; i < rows; i++) worker.expect("MSG_SQLEXECUTED");
        worker.expect("MSG_COMMITED");
    }
    state.SetItemsProcessed(state.iterations() * rows);
}

void by_itself(benchmark::State& state) {
    // An empty string makes libpq take its settings from the environment, the same PGHOST,
    // PGDATABASE, PGUSER and PGPASSWORD that Worker passes on.
    PGconn* connection = PQconnectdb("");
    PQclear(PQexec(connection, table));
    PQclear(PQprepare(connection, "insert", insert('$').c_str(), 0, nullptr));
    const auto values = batch();
    for (auto _ : state) {
        // Begin and commit stay outside the pipeline, because PQexec is not allowed in pipeline
        // mode.
        PQclear(PQexec(connection, "begin"));
        PQenterPipelineMode(connection);
        for (const auto& row : values)
            PQsendQueryPrepared(connection, "insert", columns, row.data(), nullptr, nullptr, 0);
        // Marks the end of the batch and flushes it; the server then answers all that was queued.
        PQpipelineSync(connection);
        for (size_t i = 0; i < values.size(); i++) {
            PGresult* result = PQgetResult(connection);
            if (PQresultStatus(result) != PGRES_COMMAND_OK)
                throw std::runtime_error(PQerrorMessage(connection));
            PQclear(result);
            // In a pipeline a null result ends each query's results; it must be fetched before the
            // next query's result can be.
            PQclear(PQgetResult(connection));
        }
        // Takes the result of the sync point. PQexitPipelineMode fails while results are still
        // pending.
        PQclear(PQgetResult(connection));
        PQexitPipelineMode(connection);
        PQclear(PQexec(connection, "commit"));
    }
    PQfinish(connection);
    state.SetItemsProcessed(state.iterations() * rows);
}

// Real time, since the database works outside this thread and its CPU time would not show here.
BENCHMARK(bindings_through_worker)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(by_itself)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(statements_through_worker)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
