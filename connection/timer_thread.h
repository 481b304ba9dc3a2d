// The tick thread that short-lived tools run beside their instance of the library: it counts, and delivers
// nothing. The instance's timers don't need it.
#pragma once

#include <atomic>
#include <cstdint>
#include <thread>

class ConnTimerThread {
public:
    int Start();  // 0, also when the thread is disabled; else there is none
    int Stop();   // returns when the thread has ended: 0. The destructor does the same
    int64_t ticks() const { return ticks_; }  // one every 10 milliseconds

private:
    std::atomic<int64_t> ticks_{0};
    std::jthread thread_;
};

void ConnDisableTimerThread();  // for all that are started later

int SpecialSleep(int seconds);               // what is left of them when a signal came
int SocketKeepAlive(int socket, int value);  // 1 when the system took it, else 0
