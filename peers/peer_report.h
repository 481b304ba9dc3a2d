// Tells the log how it goes with the connection to a server, as events of the level "standard". While it
// can't be reached, each reason is told once and not with every attempt.
#pragma once

#include <string>

namespace quorvane {

class PeerReport {
public:
    PeerReport(const char* kind, const char* name) : kind_(kind), name_(name) {}
    void set_name(const std::string& name) { name_ = name; }

    void connected(const char* host, int port);
    void failed(const char* host, int port, const char* reason);  // to connect, or to stay so

private:
    const char* const kind_;
    std::string name_;
    bool connected_ = false;
    std::string told_;  // the reason, since the last connection
};

}  // namespace quorvane
