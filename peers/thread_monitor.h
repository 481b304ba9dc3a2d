// Tells the agent which threads of this process live, so that it notices one that hangs: datagrams to the
// local host, up to 16 records each. A record has 80 bytes, big-endian:
//
//   0  application DBID    16  class             28  1 running, 0 ended
//   4  process id          20  flags             32  name, filled with zeros
//   8  kernel thread id    24  signs of life
#pragma once

#include <cstdint>
#include <list>
#include <mutex>
#include <string>

struct _ThreadRegistrationParams_T;

namespace quorvane {

class ThreadMonitor {  // any thread may call it
public:
    ThreadMonitor();
    ~ThreadMonitor();
    ThreadMonitor(const ThreadMonitor&) = delete;
    ThreadMonitor& operator=(const ThreadMonitor&) = delete;

    // For the calling thread: 0 or -1.
    int enter(const _ThreadRegistrationParams_T* params);
    int live();
    int leave();  // three more reports tell of it, then it is forgotten

    void report(int port, uint32_t application);  // to the agent on this host; never waits

private:
    struct Thread {
        int id;  // the kernel's
        std::string name;
        uint32_t thread_class;
        uint32_t flags;
        uint32_t signs;
        int reports_left;  // once it has ended; -1: it runs
    };
    Thread* calling_thread();  // with the lock held
    std::string take_records(uint32_t application);

    const int socket_;
    std::mutex lock_;
    std::list<Thread> threads_;
};

}  // namespace quorvane
