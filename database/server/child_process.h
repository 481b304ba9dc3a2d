// A program that we started: what it prints and its end come through the calling thread's connection library.
// It inherits its standard streams and the environment, and nothing else of ours: also not the terminal's
// signals, so that Ctrl+C leaves it to us to end it.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "connection/connlib.h"
#include "connection/forks.h"

namespace quorvane {

class ChildProcess {
public:
    struct Listener {
        virtual void printed(std::string_view lines) = 0;  // whole lines, but for the last one
        // Comes last; the process may be destroyed in it. "status 3" or "signal 9 (Killed)"; the code is the
        // status as a shell tells it, or -1: unknown.
        virtual void ended(const std::string& how, int code) = 0;

    protected:
        ~Listener() = default;
    };

    // Names without "/" are looked for in PATH. Null, and the system's error number, when it can't be
    // started.
    static std::unique_ptr<ChildProcess> start(const std::vector<std::string>& words, Listener& listener,
                                               int& error);
    ~ChildProcess();  // leaves it running
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;

    int id() const { return id_; }  // the system's, for people: it may be another process's by now
    bool is_running() const;        // until its end was told
    bool has_ended(int milliseconds = 0) const;  // within so many; also when that was not told yet
    int ask_to_end();                     // 0, or the system's error number; never reaches another process
    bool wait_for_end(int milliseconds);  // polls only for it

private:
    // A descriptor that the connection library watches for us.
    class Watched {
    public:
        Watched(int fd, CONN_EVENT_PROC on_event, ChildProcess* process);
        ~Watched();
        Watched(const Watched&) = delete;
        Watched& operator=(const Watched&) = delete;
        int fd() const { return fd_; }

    private:
        int fd_;
        CONN_HANDLE* handle_ = nullptr;
    };

    ChildProcess(Listener& listener, int id, int output, int process);
    void read_output(int rounds);
    void read_end();
    bool is_ours() const { return started_after_ == forks; }  // not a parent's, who waits for it and ends it

    Listener& listener_;
    const int started_after_ = forks;
    const int id_;
    std::string line_;                 // printed, without its end yet
    std::unique_ptr<Watched> output_;  // null once all is read
    std::unique_ptr<Watched> process_;
};

}  // namespace quorvane
