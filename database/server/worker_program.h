// One worker program: it is started for a session, connects and registers, works one request after the other,
// and is released. From then on it may finish what it was asked, and has some time to end.
#pragma once

#include <chrono>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "database/protocol/packet.h"
#include "database/server/child_process.h"
#include "database/server/database_server.h"

namespace quorvane {

class Session;

class WorkerProgram final : public std::enable_shared_from_this<WorkerProgram>,
                            ChildProcess::Listener,
                            ConnectionUser {
public:
    WorkerProgram(DatabaseServer& server, Session& session, int copy);
    ~WorkerProgram();

    void start(int port);                   // a failure is told to the session
    int number() const { return number_; }  // as its command line tells it
    int copy() const { return copy_; }      // among those of its session, from 0
    const std::string& name() const { return name_; }
    const std::string& program() const { return program_; }

    bool is_expected() const { return process_ && !was_registered_; }
    bool has_ended() const { return process_ && process_->has_ended(); }
    void registered(CONN_HANDLE* connection, const Packet& registration);
    void take(conn_queue* received);
    bool is_connected() const { return connection_; }
    int version() const { return version_; }  // of its protocol, or -1

    bool is_ready() const { return is_ready_; }  // has taken a request before, and queues what it is asked
    void ask(int request, int message, const void* data, size_t size);
    // Of the session's requests, not of our own; in order.
    std::vector<int> unanswered() const;
    bool is_working() const;                         // on one of these, also once released
    bool is_late(std::chrono::seconds limit) const;  // with the request that it works

    void release();
    void stop();  // now
    bool is_gone() const { return !connection_ && (!process_ || !process_->is_running()); }
    // These poll only for it.
    void serve(int milliseconds);
    void end_within(std::chrono::steady_clock::time_point deadline);

private:
    struct Asked {
        int request;
        int message;
        bool is_of_session() const { return message != MSG_OPENDB && message != MSG_RECONNECT; }
    };
    using Clock = std::chrono::steady_clock;

    std::vector<std::string> command_line(int port) const;
    int time_limit() const;
    void printed(std::string_view lines) override;
    void ended(const std::string& how, int code) override;
    void on_event(const CONN_EVENT& event) override;
    void received(const Packet& packet);
    void forget_answered(const Packet& reply);
    void expired();
    void disconnect();
    void forget_when_gone();

    DatabaseServer& server_;
    Session* session_;  // null once released
    const int number_;
    const int copy_;
    const std::string program_;
    const std::string name_;
    std::unique_ptr<ChildProcess> process_;
    std::optional<ProcessRecord> record_;  // once it was started
    std::string last_printed_;
    CONN_HANDLE* connection_ = nullptr;
    Timer deadline_;  // to register, or to end
    Timer rest_;      // of what came at once
    int version_ = -1;
    bool was_registered_ = false;
    bool is_ready_ = false;
    bool is_asked_to_end_ = false;  // by a message
    bool was_stopped_ = false;      // by a signal

    std::deque<Asked> asked_;  // and not answered; it works the first
    Clock::time_point works_since_;
    int answers_to_last_ = 0;  // for the log
    int last_answered_ = 0;
    WorkerStatistics statistics_;
};

}  // namespace quorvane
