// An application's connection to one database: the worker programs that serve it, and its requests. A session
// that has lost a worker is over; the application opens another.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "database/server/worker_program.h"

namespace quorvane {

// Where a database is, and as whom to open it.
struct DatabaseAccess {
    int type = DATABASE_NONE;
    std::string server;
    std::string name;
    std::string user;
    std::string password;
    std::shared_ptr<const TKVList> options;  // of the access point; may be null
};

class Session final : public std::enable_shared_from_this<Session>, ConnectionUser {
public:
    // Called from polls only, never inside a call of the application. It may close the session.
    using Listener = std::function<void(const Packet& reply)>;

    // The outcome of an open carries the ids 1, 2, ... or, for a server of its own, the id of the request.
    enum Opens { with_own_ids, with_request_id };

    // Without a number of workers: as many as the options say.
    Session(DatabaseServer& server, DatabaseAccess access, int workers, Listener listener,
            Opens opens = with_own_ids);
    ~Session();

    int id() const { return id_; }
    int workers() const { return workers_wanted_; }
    bool is_asked_to_open() const { return state_ != State::Created; }

    bool ask(const void* request, size_t size);  // false: the session is over
    void close();                                // sends what was asked, and tells nothing more
    void lose();                                 // answers every open request, then tells of the end
    void tell_now();                             // what would wait for the next poll
    bool serve_first_worker(int milliseconds);   // polls only for that one; false: there is none

    // For its workers.
    const DatabaseAccess& access() const { return access_; }
    void hear_strangers();  // at once: one of them may be a worker, which may even have ended
    void failed(const WorkerProgram& worker, const std::string& reason, int code);  // before it registered
    void open_database(WorkerProgram& worker);
    void forward_waiting();
    void tell(const Packet& reply);

private:
    struct Waiting {
        int request;
        std::string data;
    };
    enum class State { Created, Starting, Open, Over };

    void open(const Packet& request);
    KVListOwner complete_options(KVListOwner options) const;
    void start_workers();
    void stop_late_worker(int limit);
    int listen();
    void stop_listening();
    void release_workers();
    void refuse_open(const std::string& text);

    void on_event(const CONN_EVENT& event) override;
    void first_words(CONN_HANDLE* stranger, conn_queue* received);
    std::shared_ptr<WorkerProgram> expected(CONN_HANDLE* stranger, const Packet& first);

    void hand_over(const Packet& reply);
    void abandon(const Packet& request);
    void answer(int request, int message, const Attributes& attributes);
    void answer_error(int request, int code, const std::string& text);
    WorkerProgram* ready_worker() const;
    void forward(WorkerProgram& worker, const Packet& request);

    DatabaseServer& server_;
    const int id_;
    DatabaseAccess access_;
    const int workers_wanted_;
    Listener listener_;
    const Opens opens_;
    bool is_closed_ = false;  // by the application
    State state_ = State::Created;
    int open_request_ = 0;  // the id that the next open carries

    CONN_HANDLE* port_ = nullptr;  // while a worker is expected
    std::set<CONN_HANDLE*> strangers_;
    std::vector<std::shared_ptr<WorkerProgram>> workers_;  // the first does all the work
    std::deque<Waiting> waiting_;                          // for that one to be ready
    Timer late_check_;

    std::deque<std::string> replies_;  // our own, for the next poll
    Timer reply_timer_;
};

}  // namespace quorvane
