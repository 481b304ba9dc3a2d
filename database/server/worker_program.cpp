/*
 * Carries a worker from the start of its process to its end, driven by three sources: the process
 * listener, the connection's events and a deadline timer. Requests go out through ask() and are
 * remembered in order; replies come in through take(), which hands them to received() and from
 * there to the session. The order is start(), registered(), any number of requests, then
 * release(), after which session_ is null and replies are only used to tick off what was asked.
 * Process and connection end independently, so each path that sees one of them end calls
 * forget_when_gone(), which acts once both are gone. Calls into the session or the server may drop
 * the last owner, so the callbacks hold a shared pointer to this object meanwhile.
 */
#include "database/server/worker_program.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "database/server/session.h"

namespace quorvane {

namespace {

// Copies are counted from 0 inside and from 1 here: session 1 with copy 1 gives "1.2".
std::string identity(const Session& session, int copy) {
    return std::to_string(session.id()) + '.' + std::to_string(copy + 1);
}

// The option counts whole seconds, so that one more passes before anything is late.
constexpr int rest = 1000;  // milliseconds

}  // namespace

// Only names and numbers are fixed here; the process waits for start(). statistics_ is built from
// name_, so it has to stay declared after it.
WorkerProgram::WorkerProgram(DatabaseServer& server, Session& session, int copy)
    : server_(server),
      session_(&session),
      number_(server.new_worker()),
      copy_(copy),
      program_(server.options.tarnwick().GetProcessName(session.access().type)),
      name_(server.options.tarnwick().GetClientName(session.access().type) + ": " + identity(session, copy)),
      statistics_(name_) {}

// The record is written to the log only if a process was started, as start() fills it after that.
WorkerProgram::~WorkerProgram() {
    disconnect();
    if (record_) logproperties(&*record_);
}

// ---- its process ----------------------------------------------------------------------------------------

std::vector<std::string> WorkerProgram::command_line(int port) const {
    // Both levels share one number, a byte each: debug level 2 and verbose level 3 give 2 * 256 +
    // 3 = 515. The program finds its arguments by position, and the identity needs session_, so
    // this can't be called after release().
    const TarnwickOptions& options = server_.options.tarnwick();
    const int levels = (server_.options.debug() & 0xFF) * 256 + (GetAppVerboseLevel() & 0xFF);
    return {program_,
            identity(*session_, copy_),
            "(null)",  // once a configuration file
            std::to_string(port),
            options.host.getValue(),
            std::to_string(levels),
            options.autocommit.getValue(),
            options.oracle_bind.getValue(),
            options.stored_proc_result_table.getValue(),
            options.ignore_dbname.getValue(),
            options.reconnect_timeout.getValue(),
            options.tran_batch_mode.getValue(),
            std::to_string(number_),
            ""};
}

// Seconds to register, and to end.
int WorkerProgram::time_limit() const {
    // The cap keeps the milliseconds within an int: 1,000,000 seconds are 1,000,000,000 ms, and
    // the extra second of rest still fits.
    return std::min(server_.options.tarnwick().client_stop_timeout.getIntValue(), 1'000'000);
}

void WorkerProgram::start(int port) {
    int error = 0;
    process_ = ChildProcess::start(command_line(port), *this, error);
    // Without a process there is no record and no deadline, and is_gone() is true, so a later
    // release() has nothing to end.
    if (!process_) return session_->failed(*this, std::strerror(error), error);
    server_.processes.successfully_start_count++;
    record_.emplace(program_, process_->id(), number_, copy_);
    server_.log(5022, program_.c_str());
    server_.trace(3, "%s is process %d\n", name_.c_str(), process_->id());
    const int seconds = time_limit();
    record_->expiration_time = time(nullptr) + seconds;
    const auto give_up = [this, seconds] {
        // The session may let go of this worker while it handles the failure; the shared pointer
        // keeps the object until the callback returns.
        const auto alive = shared_from_this();
        expired();
        session_->failed(*this, "it has not registered within " + std::to_string(seconds) + " seconds",
                         ETIMEDOUT);
    };
    // In two steps, since an application that comes back late takes the connection before the first one, and
    // what arrived there only before the second.
    deadline_ = server_.loop.after(1000 * seconds,
                                   [this, give_up] { deadline_ = server_.loop.after(rest, give_up); });
}

void WorkerProgram::expired() {
    server_.processes.time_expired_count++;
    server_.trace(3, "Process expired %d\n", process_ ? process_->id() : -1);
}

void WorkerProgram::printed(std::string_view lines) {
    // Without a line break rfind() gives npos, and npos + 1 is 0, so the whole text is kept.
    // "a\nb" leaves "b", which ended() quotes if the program ends before it registers.
    last_printed_ = lines.substr(lines.rfind('\n') + 1);
    server_.log(10739, std::string(lines).c_str());
}

void WorkerProgram::ended(const std::string& how, int code) {
    const auto alive = shared_from_this();
    // The registration may already have arrived on a connection that nobody has read. Hearing it
    // can set was_registered_, which is why the same condition is tested again below.
    if (session_ && !was_registered_) session_->hear_strangers();
    // Once it has registered, the end of its connection counts: answers may still wait there.
    if (session_ && !was_registered_) {
        const std::string words = last_printed_.empty() ? "" : " and the words: " + last_printed_;
        session_->failed(*this, "it ended with " + how + words, code);
    } else if (!was_stopped_ && !(is_asked_to_end_ && code <= 0)) {  // -1 where SIGCHLD is ignored
        // An end counts as unexpected unless we sent a signal, or asked by message and the code is
        // 0 or -1. A program that was asked to end and exits with 3 is therefore counted.
        server_.processes.unexpected_terminated++;
        server_.log(5024, program_.c_str(), how.c_str());
    }
    forget_when_gone();
}

void WorkerProgram::release() {
    // Cleared first, so that nothing that happens from here on reaches a session that may be going
    // away.
    session_ = nullptr;
    deadline_.stop();
    if (is_gone()) return;
    if (server_.traces(1) && server_.options.tarnwick().dump_connection.getIntValue())
        logproperties(&statistics_);
    server_.trace(3, "Process %s termination request\n", name_.c_str());
    // The session gives up its hold, so the server has to own the worker while its process or
    // connection lasts.
    server_.keep_until_it_ends(shared_from_this());
    // A program that hasn't registered has no connection on which it could be asked, so only the
    // signal remains.
    if (!was_registered_) return stop();
    int seconds = 0;  // the connection of a program that crashes ends a moment before the program does
    if (connection_) {
        is_asked_to_end_ = true;
        GCMessage end(MSG_DISCONNECTED, nullptr, 0);
        end.add_int_attrib(IATR_ERRORCODE, database_error::notConnected);
        ConnWrite(connection_, end.get_buffer(), end.get_size(), nullptr);
        if (server_.is_verbose(2)) server_.log(10734, DGetMessageName(MSG_DISCONNECTED), name_.c_str(), -1);
        seconds = time_limit();
    }
    record_->expiration_time = time(nullptr) + seconds;
    // With a limit of 30 seconds this fires after 31,000 ms; with the connection already lost,
    // after 1,000 ms. A program that ends earlier is dealt with in ended().
    deadline_ = server_.loop.after(1000 * seconds + rest, [this] {
        const auto alive = shared_from_this();
        expired();
        stop();
    });
}

void WorkerProgram::stop() {
    server_.trace(3, "Terminate %s\n", name_.c_str());
    // This has to come before disconnect(), since is_working() is false without a connection.
    if (is_working()) server_.log_dropped(unanswered().size(), (name_ + " was stopped").c_str());
    disconnect();
    if (process_) process_->wait_for_end(0);  // it may have, and nobody has read of it
    // Set only after the wait above, so that an end which is noticed there is still judged as the
    // program's own and not as our doing.
    was_stopped_ = true;
    // 0 means that the signal was sent and ESRCH that there is nothing left to end, which is no
    // error; another value is counted as a failed stop.
    const int refused = process_ ? process_->ask_to_end() : ESRCH;
    if (refused == 0) {
        server_.processes.successfully_stop_count++;
        server_.log(5023, program_.c_str());
    } else if (refused == ESRCH) {
        server_.trace(5, "[DBPROCMAN]: SIGTERM didnt found process: process with pid=%d already terminated\n",
                      process_ ? process_->id() : -1);
    } else {
        server_.processes.error_stop_count++;
        server_.log(5021, program_.c_str(), refused);
    }
    forget_when_gone();
}

void WorkerProgram::serve(int milliseconds) {
    if (connection_)
        ConnPollConnection(connection_, CONN_POLL_CONNECTION, milliseconds, nullptr);
    else if (process_)
        process_->wait_for_end(milliseconds);
}

// First the connection is polled in slices of at most 10 ms, until it closes, fails or the time is
// up. What remains of the time goes to the process, and if that isn't enough it is stopped by a
// signal and gets 100 ms more. A deadline in the past counts as 0 ms left, so the process is still
// looked at once.
void WorkerProgram::end_within(Clock::time_point deadline) {
    const auto left = [deadline] {
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(deadline - Clock::now());
        return std::max(int(left.count()), 0);
    };
    while (connection_ && left())
        if (ConnPollConnection(connection_, CONN_POLL_CONNECTION, std::min(left(), 10), nullptr) >=
            CONN_ERROR_INIT)
            break;
    if (!process_ || process_->wait_for_end(left())) return disconnect();
    stop();
    process_->wait_for_end(100);
}

// Both conditions are needed: a worker with a session belongs to that session, and one whose
// process or connection remains still has events to come. The server may drop its last hold here,
// so callers do this at the end.
void WorkerProgram::forget_when_gone() {
    if (!session_ && is_gone()) server_.forget(shared_from_this());
}

// ---- its connection -------------------------------------------------------------------------------------

void WorkerProgram::registered(CONN_HANDLE* connection, const Packet& registration) {
    connection_ = connection;
    // The cast picks the ConnectionUser base, whose address can differ from that of the whole
    // object because there are several bases.
    ConnSetupConnection(connection, 0, static_cast<ConnectionUser*>(this));
    was_registered_ = true;
    deadline_.stop();
    record_->expiration_time = 0;
    record_->dravel_name.setValue(name_.c_str());
    version_ = registration.integer(IATR_PROTOCOL_VERSION);
    server_.trace(3, "Set process %s owner\n", name_.c_str());
    // The version holds two halves of 16 bits: 0x00010006 is logged as 1 and 6.
    server_.log(10745, program_.c_str(), version_ >> 16 & 0xFFFF, version_ & 0xFFFF,
                identity(*session_, copy_).c_str());
}

void WorkerProgram::on_event(const CONN_EVENT& event) {
    const auto alive = shared_from_this();
    if (event.event == CONN_EVENT_REQUEST) take(static_cast<conn_queue*>(const_cast<void*>(event.data)));
    if (event.event != CONN_EVENT_EXCEPTION) return;  // one that reads nothing for long is busy, not dead
    // The connection is closed before the session hears of it, so a release() that follows from
    // lose() sends no message into it and allows only the short rest.
    disconnect();
    if (session_) session_->lose();
    forget_when_gone();
}

void WorkerProgram::take(conn_queue* queue) {
    // connection_ is looked at again for each message, because handling one may disconnect. The
    // owner keeps the bytes alive to which the packet refers.
    while (const RequestOwner next = connection_ ? next_request(queue) : nullptr) {
        const Packet packet(next->req_data, size_t(next->req_length));
        if (!session_) {
            if (packet.request() != -1) forget_answered(packet);  // else it answers nothing
            continue;
        }
        statistics_.req_rcvd++;
        statistics_.data_rcvd += next->req_length;
        // received() can run code of the application that polls the loop while more messages wait
        // here. The timer then takes them in a nested call, in order, and this loop finds the
        // queue empty when it continues.
        if (!conn_queue_is_empty(queue) && !rest_.is_running())  // a callback that polls may wait for it
            rest_ = server_.loop.after(0, [this, queue] {
                const auto alive = shared_from_this();
                take(queue);
            });
        received(packet);
    }
    rest_.stop();
}

void WorkerProgram::received(const Packet& packet) {
    if (!packet.is_readable()) {
        server_.trace(1, "%s sent a message that can't be read\n", name_.c_str());
        session_->tell(packet);
        // tell() may have released this worker, so session_ is tested again.
        if (session_) session_->lose();  // whose answer it was can't be told
        return;
    }
    switch (const int id = packet.id()) {
        case MSG_REGISTER:
            return;
        case MSG_STARTDB:
            return session_->open_database(*this);
        case MSG_SETLIMIT:
            is_ready_ = true;
            if (server_.is_verbose(3)) server_.log(10743, name_.c_str());
            return session_->forward_waiting();
        case MSG_CONNLOST:
        case MSG_LOSTDB:
            return session_->lose();
        case MSG_RECONNECTED:
            return forget_answered(packet);
        case MSG_DBLOG:
            statistics_.msg_log++;
            return server_.log(10739, std::string(packet.text(SATR_LOG)).c_str());
        default:
            // These are neither ticked off nor told to the session; MSG_MONITOR is the one id
            // above MSG_EXECSCRIPT that passes.
            if (id <= 0 || id == MSG_ECHO || (id > MSG_EXECSCRIPT && id != MSG_MONITOR)) return;
            if (id == MSG_ERROR) statistics_.msg_error++;
    }
    // Done before the session is told, so that unanswered() and is_working() no longer include a
    // finished request when the session reacts.
    forget_answered(packet);
    if (server_.is_verbose(3)) {
        // Replies to requests 5, 5 and 6 are logged with the counts 1, 2 and 1.
        answers_to_last_ = packet.request() == last_answered_ ? answers_to_last_ + 1 : 1;
        last_answered_ = packet.request();
        server_.log(10749, last_answered_, answers_to_last_, name_.c_str(), "TarnwickThread_app");
    }
    session_->tell(packet);
}

void WorkerProgram::disconnect() {
    // May be called repeatedly. asked_ is left as it is, so unanswered() still tells afterwards
    // which requests were lost.
    if (!connection_) return;
    ConnClose(connection_, 0);
    connection_ = nullptr;
    server_.trace(3, "Client %s is disconnected (complete).\n", name_.c_str());
}

// ---- its requests ---------------------------------------------------------------------------------------

void WorkerProgram::ask(int request, int message, const void* data, size_t size) {
    // The clock starts here only for an idle worker; for a request that queues behind others,
    // forget_answered() starts it when its turn comes.
    if (asked_.empty()) works_since_ = Clock::now();
    asked_.push_back({request, message});
    statistics_.req_sent++;
    statistics_.data_sent += int64_t(size);
    const int result = ConnWrite(connection_, data, size, nullptr);
    server_.trace(4, "TarnwickThread: Send message to Dravel (retCode: %d)\n", result);
}

// Ids repeat, but answers come in order: an answer to a later request also ends those before it.
void WorkerProgram::forget_answered(const Packet& reply) {
    // With 7, 8 and 9 asked, the last reply to 8 removes 7 and 8, and the clock starts anew for 9.
    // A reply that isn't the last one leaves both list and clock alone, so a request that sends
    // rows for long can still be late. As ids repeat, the search takes the oldest match.
    const auto found = std::find_if(asked_.begin(), asked_.end(),
                                    [&](const Asked& asked) { return asked.request == reply.request(); });
    if (found == asked_.end()) return;
    const bool is_for_nobody = !session_ && found->message == MSG_EXECSQL;  // the rest of its rows
    if (!is_for_nobody && !is_last_reply(found->message, reply)) return;
    asked_.erase(asked_.begin(), found + 1);
    works_since_ = Clock::now();
}

std::vector<int> WorkerProgram::unanswered() const {
    std::vector<int> requests;
    for (const Asked& asked : asked_)
        if (asked.is_of_session()) requests.push_back(asked.request);
    return requests;
}

bool WorkerProgram::is_working() const {
    return connection_ && std::any_of(asked_.begin(), asked_.end(),
                                      [](const Asked& asked) { return asked.is_of_session(); });
}

// Measures the first request alone: with a limit of 2 seconds, two requests of 1.5 seconds each
// are both in time, although the second was answered 3 seconds after it was asked. Our own request
// to open the database counts too.
bool WorkerProgram::is_late(std::chrono::seconds limit) const {
    return !asked_.empty() && Clock::now() - works_since_ > limit;
}

}  // namespace quorvane
