// A thread's own instance of the connection library, and the way in from other threads.
//
//     Loop network("network");
//     network.post([] { ... });   // runs on that thread, where connections and timers may be made
//
// Threads share by handing over whole values: what crosses is posted. Only the main thread waits for others.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "connection/connlib.h"

namespace quorvane {

// A timer of a Loop; it ends with this object, on the loop's thread and before the loop does. Where threads
// share an instance, any that polls runs it.
class Timer {
public:
    Timer() = default;
    Timer(Timer&& other) noexcept = default;
    Timer& operator=(Timer&& other) noexcept;
    ~Timer() { stop(); }

    void stop();  // also from its own work
    bool is_running() const;

private:
    friend class Loop;
    struct State;
    Timer(int milliseconds, int kind, std::function<void()> work);
    std::shared_ptr<State> state_;
};

class Loop {
public:
    // Of the calling thread, on the instance it has or a new one. Threads that have joined that may take its
    // wake-ups: then what is posted waits for the end of the poll. Throws std::system_error when no
    // descriptor is left.
    Loop();
    // Of a new thread, served until the destructor, or by `serve`, which polls and returns when told to. What
    // its polls throw ends the process, unless `serve` catches it.
    // While no descriptor is left, the thread waits for one, and with it what is posted.
    explicit Loop(const char* name, std::function<void()> serve = {});
    ~Loop();  // does what was posted, then cleans up and joins
    Loop(const Loop&) = delete;
    Loop& operator=(const Loop&) = delete;

    static Loop* current();  // the calling thread's, or null

    // Any thread.
    void post(std::function<void()> work);  // done by a later poll, in order; never waits
    // Returns when the work is done, or has thrown, and throws that. The loop's own thread does it at once.
    void call(const std::function<void()>& work);
    void wake();  // ends the poll, as a signal alone may not; its handler may call it, too

    // The loop's own thread. Timers also run without a Loop, wherever the thread has an instance.
    [[nodiscard]] static Timer every(int milliseconds, std::function<void()> work);  // first after one period
    [[nodiscard]] static Timer after(int milliseconds, std::function<void()> work);  // once
    // Waits for events, at most this long, and handles them; then does what was posted, unless it was called
    // from a callback or from posted work. Throws the first exception of these, as ConnPoll does.
    void poll(int milliseconds);
    bool is_polling() const;  // true in posted work and callbacks, also of a poll without the loop

private:
    bool open();
    void close();
    void wait_for_descriptors(const std::string& name);
    bool has_work();
    void do_posted();

    std::atomic<std::thread::id> owner_;
    int wake_fd_ = -1;
    CONN_HANDLE* wake_handle_ = nullptr;
    bool owns_instance_ = false;
    int depth_ = 0;                      // of polls within polls
    std::atomic<bool> is_awake_ = true;  // it looks for work anyway, or a wake-up is on its way
    std::mutex lock_;
    std::vector<std::function<void()>> posted_;
    std::atomic<bool> is_ending_ = false;
    std::thread thread_;
};

}  // namespace quorvane
