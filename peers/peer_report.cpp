/*
 * Turns the ups and downs of one connection into log events without repeating itself: after a
 * connection that lasted under 5 seconds, the next is told only once it has lasted that long.
 */
#include "peers/peer_report.h"

#include <utility>

#include "connection/locks.h"
#include "peers/startup.h"

constexpr int brief = 5000;  // milliseconds: whoever ends a connection so soon will do so again

namespace quorvane {

void PeerReport::connected(const char* host, int port) {
    since_ = g_clock64();
    if (!was_brief_) return tell_connected(host, port);
    proof_ =
        Loop::after(brief, [this, host = std::string(host), port] { tell_connected(host.c_str(), port); });
}

void PeerReport::tell_connected(const char* host, int port) {
    logMessageL(4503, kind_, name_.c_str(), host, port);
    is_told_connected_ = true;
}

void PeerReport::failed(const char* host, int port, const char* reason) {
    proof_.stop();
    if (std::exchange(is_told_connected_, false)) {
        logMessageL(4504, kind_, name_.c_str(), host, port);
        // If a told connection ends after 3 seconds, its end is logged, and the reason too if it
        // is new. After 6 only the end is, and all reasons may be told again.
        was_brief_ = g_clock64() - since_ < brief;
        if (!was_brief_) return told_.clear();
    }
    if (*reason && told_.insert(reason).second) logMessageL(4502, kind_, name_.c_str(), host, port, reason);
}

void PeerReport::closed() {
    proof_.stop();
    is_told_connected_ = false;
}

}  // namespace quorvane
