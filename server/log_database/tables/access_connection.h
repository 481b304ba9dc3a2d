// A connection to the log database through the access layer.
#pragma once

#include <chrono>
#include <deque>
#include <string>
#include <utility>
#include <vector>

#include "server/log_database/tables/connection.h"

// How the thread waits: events are handled meanwhile, and waiting records are looked after.
class Waiting {
public:
    virtual void poll(int milliseconds) = 0;  // shorter when something happens
    virtual bool must_end() = 0;              // soon, but answers are waited for
    virtual bool is_too_late() = 0;           // for answers, too
    virtual ~Waiting() = default;
};

class AccessConnection : public DatabaseConnection {
public:
    // `most_unanswered` requests may be under way; 0: as many as are useful. Whoever answers nothing for
    // `longest_answer` is given up; 0: never.
    AccessConnection(Waiting& waiting, unsigned long most_unanswered, std::chrono::seconds longest_answer);
    ~AccessConnection() override;

    bool open(const CfgApplication* own, const CfgApplication* access_point, XKVList* parameters);
    int socket() const { return DGetSocket(handle_); }
    const std::string& failure() const { return failure_; }  // why it didn't open, or ended

private:
    struct Request {
        int id;
        bool is_call;  // its rows come before its end
    };

    static long on_event(DEvent* event);
    void received(const DEvent& event);
    void answered(const DEvent& event);
    void lose(const DEvent& event);
    void give_up(const char* reason);
    void keep_row(const DEvent& event);
    void sent(int id, bool is_call = false);
    void poll(int milliseconds);
    void wait_for_answer();
    void tell_silence();

    void begin() override { sent(DBeginTransaction(handle_)); }
    void commit() override { sent(DCommitTransaction(handle_)); }
    void rollback() override { sent(DRollbackTransaction(handle_)); }
    void execute(const std::string& statement) override { sent(DExecSQL(handle_, statement.c_str())); }
    void call(const std::string& procedure) override { sent(DExecProc(handle_, procedure.c_str()), true); }
    bool prepare(const std::string& statement, std::span<const LogColumn> columns,
                 DBindingData& rows) override;
    void insert(int binding, DBindingData& rows) override;
    Answer wait() override;
    std::string value(const char* name) override;
    bool must_end() override { return waiting_.must_end(); }
    void pause(int milliseconds) override;
    void wait_for_records(int milliseconds) override { poll(milliseconds); }

    Waiting& waiting_;
    const size_t most_unanswered_;
    const std::chrono::seconds longest_answer_;
    int handle_ = -1;
    bool is_open_ = false, is_lost_ = false;
    std::string failure_;
    std::deque<Request> unanswered_;                     // answers come in this order
    Answer answer_;                                      // to what was sent since the last wait()
    std::chrono::steady_clock::time_point last_answer_;  // or since when one is waited for
    bool is_silence_told_ = false;
    std::vector<std::pair<std::string, std::string>> row_;
};
