// The application's own object at Kestrin, the configuration service, with its options. It follows all
// changes, also after Kestrin has restarted or its backup has taken over. When Kestrin hangs, its thread
// stands still: for a minute if it was just asked, and then for a tenth of the time, or more while it has no
// object yet. So a change may be heard ten minutes late.
//
// A program has one at a time, on the thread that polls the connection library, and before its ConnCleanup.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "configuration/cfglib.h"
#include "connection/loop.h"
#include "foundation/lists/kvlist.h"
#include "foundation/lists/xkvlist.h"
#include "peers/peer_report.h"
#include "peers/startup.h"

struct _CfgEvent;

namespace quorvane {

class OwnApplication {
public:
    // Connects as the command line says, and reads the object, which has that type.
    OwnApplication(const _TGStartupInfo& start, int type);
    ~OwnApplication();
    OwnApplication(const OwnApplication&) = delete;
    OwnApplication& operator=(const OwnApplication&) = delete;

    // Lives until the next change. Null: Kestrin doesn't know it, or can't be reached, and is asked again.
    // Its options are texts; conn_get_option() in connection/options.h reads one as a number.
    const _CfgApplication* get() const { return object_.get(); }
    // As hubs_of() in peers/named_hubs.h gives them. Waits for Kestrin. A hub that moves counts after the
    // application's next start.
    KVListOwner hubs() const;
    // Runs in a poll, and may end this object.
    void on_change(std::function<void()> function) { on_change_ = std::move(function); }

    // For calls of configuration/cfgoper.h that wait for their answers; 0 while there is none. Whoever wants
    // events opens a connection of his own. So does who changes this object, or on_change() isn't called.
    int connection() const { return connection_; }

private:
    struct Address {
        std::string host, port;
        bool operator==(const Address&) const = default;
    };

    void follow();            // connects, unless it is connected, and reads the object
    unsigned long connect();  // an error word, or 0, as the next one
    unsigned long read();
    void take(const _CfgEvent& event);
    void lose(unsigned long error, int pause);

    const std::string name_;
    const XKVListOwner parameters_;  // of the connection
    Address address_, other_;        // of the pair; the same when there is one
    int connection_ = 0;
    Timer retry_;
    int longest_wait_ = 0;  // for Kestrin, since it last answered; milliseconds
    PeerReport report_{"configuration service", "Kestrin"};
    std::shared_ptr<const _CfgApplication> object_;
    std::function<void()> on_change_ = [] {};
};

}  // namespace quorvane
