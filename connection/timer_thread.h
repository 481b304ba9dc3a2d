// The tick thread that short-lived tools run beside their instance of the library: it counts, and delivers
// nothing. The instance's timers don't need it.
#pragma once

#include <atomic>
#include <cstdint>
#include <thread>

// A tick as those get it who handle ticks as events. This thread has none to give out.
struct TIMER_MSG {
    int64_t timerTime, delta, changed, delayed, seq;
    void* data;
};

class ConnTimerThread {
public:
    int Start();  // 0, also when the thread is disabled; else there is none
    int Stop();   // returns when the thread has ended: 0. The destructor does the same
    int64_t ticks() const { return ticks_; }  // one every 10 milliseconds

    void ReturnMessage(TIMER_MSG*) { ++returned_; }  // from whoever has handled one
    int64_t returned() const { return returned_; }

private:
    std::atomic<int64_t> ticks_{0}, returned_{0};
    std::jthread thread_;
};

void ConnDisableTimerThread();  // for all that are started later

int SpecialSleep(int seconds);               // what is left of them when a signal came
int SocketKeepAlive(int socket, int value);  // 1 when the system took it, else 0
