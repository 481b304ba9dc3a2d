// Why the calling thread's last attempt to connect or to listen failed, for whoever runs the program.
#pragma once

#include <string>

namespace quorvane {

struct ConnFailure {
    int result = 0;      // 0: it didn't, but a port that has to wait gives the reason, too
    std::string reason;  // in plain words: "Connection refused", "unknown host", "certificate has expired"
};

}  // namespace quorvane
const quorvane::ConnFailure& ConnLastFailure();

// For the layers of the library, each of which may know more than the one that called it: the last word
// counts.
void conn_begin_attempt();
void conn_tell_failure(int result, const std::string& reason);
int conn_end_attempt(int result);  // fills in what nobody told, and gives the result back
