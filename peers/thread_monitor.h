// Tells the agent which threads of this process live, so that it notices one that hangs: datagrams to the
// local host, up to 16 records each. A record has 80 bytes, big-endian:
//
//   0  application DBID    16  class             28  1 running, 0 ended
//   4  process id          20  flags             32  name, filled with zeros
//   8  kernel thread id    24  signs of life
#pragma once

#include <condition_variable>
#include <cstdint>
#include <list>
#include <mutex>
#include <string>
#include <thread>

struct _ThreadRegistrationParams_T;

// Any thread may call it; all but report_to() and stop() concern the calling thread and give 0 or -1.
class ThreadMonitor {
public:
    explicit ThreadMonitor(std::chrono::milliseconds period) : period_(period) {}
    ~ThreadMonitor() { stop(); }
    ThreadMonitor(const ThreadMonitor&) = delete;
    ThreadMonitor& operator=(const ThreadMonitor&) = delete;

    void report_to(int port, uint32_t application);  // from now on, every period
    void stop();

    int enter(const _ThreadRegistrationParams_T* params);
    int live();
    int leave();  // three more reports tell of it, then it is forgotten

private:
    struct Thread {
        int id;  // the kernel's
        std::string name;
        uint32_t thread_class;
        uint32_t flags;
        uint32_t signs;
        int reports_left;  // once it has ended; -1: it runs
    };
    void run();
    // With the lock held.
    Thread* calling_thread();
    void forget_ended();
    std::string records();

    const std::chrono::milliseconds period_;
    std::mutex lock_;
    std::condition_variable changed_;
    std::list<Thread> threads_;
    int port_ = 0;  // 0: nobody listens
    uint32_t application_ = 0;
    std::thread reporter_;
};
