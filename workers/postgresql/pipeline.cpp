/*
 * Queues commands in libpq's pipeline mode and reads their results in the order of sending. Counts
 * of commands sent, flushed and answered show when an answer must be requested. The destructor
 * reads what is left, since libpq won't leave the mode before.
 */
#include "workers/postgresql/pipeline.h"

#include <utility>

Pipeline::Pipeline(PGconn* connection) : connection_(connection) {
    PQenterPipelineMode(connection_);
}

Pipeline::~Pipeline() {
    end();
    while (answered_ < sent_) answer();
    PQclear(PQgetResult(connection_));  // of the synchronisation
    PQexitPipelineMode(connection_);
}

bool Pipeline::send(const char* sql, int parameters, const char* const* values) {
    return sent(PQsendQueryParams(connection_, sql, parameters, nullptr, values, nullptr, nullptr, 0));
}

bool Pipeline::prepare(const std::string& name, const std::string& statement) {
    return sent(PQsendPrepare(connection_, name.c_str(), statement.c_str(), 0, nullptr));
}

bool Pipeline::send_prepared(const std::string& name, int parameters, const char* const* values) {
    return sent(PQsendQueryPrepared(connection_, name.c_str(), parameters, values, nullptr, nullptr, 0));
}

bool Pipeline::sent(int result) {
    if (result) sent_++;
    return result;
}

void Pipeline::hurry() {
    PQsendFlushRequest(connection_);
    hurried_ = sent_;
}

void Pipeline::end() {
    if (std::exchange(has_ended_, true)) return;
    PQpipelineSync(connection_);
    // The synchronisation makes the server flush too, so these answers need no request.
    hurried_ = sent_;
}

Postgres<PGresult> Pipeline::answer(const std::function<void(int socket)>& wait) {
    // With three sent and two hurried, the third answer requests a flush first.
    if (answered_++ >= hurried_) hurry();  // else the server might keep it for ever
    // If output is still stuck after PQflush, the loop ends and PQgetResult blocks instead.
    while (wait && PQisBusy(connection_) && PQflush(connection_) == 0) {
        wait(PQsocket(connection_));
        if (!PQconsumeInput(connection_)) break;
    }
    Postgres<PGresult> result(PQgetResult(connection_));
    if (result) PQclear(PQgetResult(connection_));  // the end of this command's answer
    return result;
}
