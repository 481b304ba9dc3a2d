// Tells the log how it goes with the connection to a server, as events of the level "standard". While it
// can't be reached, or ends each connection at once, each reason is told once and not with every attempt.
#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "connection/loop.h"

namespace quorvane {

class PeerReport {
public:
    PeerReport(const char* kind, const char* name) : kind_(kind), name_(name) {}
    const std::string& name() const { return name_; }
    void set_name(const std::string& name) { name_ = name; }

    void connected(const char* host, int port);
    void failed(const char* host, int port, const char* reason);  // to connect, or to stay so
    void closed();                                                // by ourselves, which needs no word
    bool is_told_connected() const { return is_told_connected_; }

private:
    void tell_connected(const char* host, int port);

    const char* const kind_;
    std::string name_;
    bool is_told_connected_ = false;
    int64_t since_ = 0;           // of the last connection
    bool was_brief_ = false;      // the one before
    Timer proof_;                 // runs until the next one has lasted longer
    std::set<std::string> told_;  // reasons, since a connection lasted
};

}  // namespace quorvane
