/*
 * Counts ticks on a thread of its own, about one every 10 milliseconds, until it is stopped or the
 * global exit flag is set. Once the thread is disabled, Start still reports success but starts
 * none.
 */
#include "connection/timer_thread.h"

#include <sys/socket.h>
#include <unistd.h>

#include <system_error>

#include "connection/connlib.h"
#include "connection/locks.h"
#include "connection/results.h"

namespace {

std::atomic<bool> is_disabled{false};

}  // namespace

int ConnTimerThread::Start() try {
    if (is_disabled) return CONN_SUCCESS;
    thread_ = std::jthread([this](const std::stop_token& stop) {
        constexpr int period = 10;
        for (; !stop.stop_requested() && !conn_global_exit; ConnSleep(period)) ++ticks_;
    });
    return CONN_SUCCESS;
} catch (const std::system_error&) {
    return CONN_ERROR_INIT;
}

int ConnTimerThread::Stop() {
    // Assigning an empty jthread asks the old one to stop and joins it, so ticks() stands still
    // afterwards.
    thread_ = {};
    return CONN_SUCCESS;
}

void ConnDisableTimerThread() {
    is_disabled = true;
}

int SpecialSleep(int seconds) {
    return static_cast<int>(sleep(static_cast<unsigned>(seconds)));
}

int SocketKeepAlive(int socket, int value) {
    return setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &value, sizeof value) == 0;
}
