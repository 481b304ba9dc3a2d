#include "peers/peer_report.h"

#include "peers/startup.h"

namespace quorvane {

void PeerReport::connected(const char* host, int port) {
    logMessageL(4503, kind_, name_.c_str(), host, port);
    connected_ = true;
    told_.clear();
}

void PeerReport::failed(const char* host, int port, const char* reason) {
    if (connected_) {
        logMessageL(4504, kind_, name_.c_str(), host, port);
        connected_ = false;
    } else if (told_ != reason) {
        logMessageL(4502, kind_, name_.c_str(), host, port, reason);
        told_ = reason;
    }
}

}  // namespace quorvane
