// A client's sessions with Kestrin. A session lives in one connection after the other: when a connection is
// lost, a new one can take up its session where it stopped.
//
// Nothing here waits for a lock or calls the application, but CfgClient::deliver. All runs on the thread that
// polls the connection library.
#pragma once

#include <chrono>
#include <climits>
#include <list>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "configuration/cfgdesc.h"
#include "configuration/cfgevent.h"
#include "connection/loop.h"
#include "connection/sockets.h"
#include "foundation/lists/xkvlist.h"

namespace quorvane {

// An open connection with the queue of its messages.
class CfgLink {
public:
    explicit CfgLink(XKVList* parameters);  // of the connection library; `fd` is below 0 when it fails
    ~CfgLink();
    CfgLink(const CfgLink&) = delete;
    CfgLink& operator=(const CfgLink&) = delete;

    int fd;
    conn_queue queue{};
};

// What Kestrin answered to a request. An answer without an error has the message that completes it at its
// end.
struct CfgAnswer {
    unsigned long error = 0;  // an error word
    struct Part {
        cfg_message message;
        unsigned long arrival;  // as CfgClient counts the notices: those with a lower number came before
    };
    std::vector<Part> parts;

    const cfg_message& last() const { return parts.back().message; }
};

struct CfgReadObject {
    Item object;
    unsigned long arrival;  // as of its part
};

class CfgSession {
public:
    // Connects to Kestrin, and takes up the lost session when there is one. An error word, or 0.
    unsigned long open(XKVList* parameters, const CfgSession* lost);

    // A request that waits while no request is answered loses the connection: whoever hangs or vanishes
    // closes none. Kestrin may answer one after the other, so that an answer to any counts for all.
    // `limit`: milliseconds, when that is less than all requests have. Where the answer isn't needed, silence
    // costs nothing else.
    CfgAnswer ask(cfg_message request, int limit = INT_MAX, bool is_needed = true);  // waits for the answer
    // Leaves the answer to the events: the request's id, or 0 when it can't be sent.
    int post(cfg_message request);

    void read();  // takes what has arrived; finds out when the connection is lost
    void lose(unsigned long error = CFGConnReadError, int event_number = 0);
    bool is_lost() const { return !link_; }
    bool owns(int fd) const { return link_ && link_->fd == fd; }
    void close() { link_.reset(); }

    // False when an object can't be read, or is of another type.
    bool take_objects(const CfgAnswer& answer, int type, std::vector<CfgReadObject>& objects) const;
    // An object that the application gets contains what earlier notices tell of it: they go. Only for the
    // first time, as a later copy need not take the place of the one that the application keeps.
    void forget_contained_changes(int type, const std::vector<CfgReadObject>& objects);

    void hand_over(CfgNotice& notice);  // to the dispatch function

    struct Address {
        std::string host, port;
    };

    int handle = 0;
    CfgCallMode call_mode = CFGSync;
    CfgDispatchFunction dispatch = nullptr;

    int protocol = 0;           // the lower one of both sides
    const std::string& name();  // of Kestrin's application, which is asked for; "" when it isn't told
    std::string login_name;
    bool is_restored = false;
    int encoding = CFGLocalEncoding;  // of Kestrin's texts
    unsigned long dbid = 0, backup_dbid = 0;
    std::string schema_version, locale_version;
    cfg_server_schema server;
    Address address, next_address;

private:
    using Clock = std::chrono::steady_clock;
    struct Posted {
        int event;                        // which completes the answer
        std::chrono::milliseconds limit;  // without a part of any answer; 0: none
        Clock::time_point sent;
        bool is_needed;
    };

    // The steps of opening; an error word, or 0.
    unsigned long negotiate(XKVList* parameters);
    unsigned long register_client(XKVList* parameters, const CfgSession* lost);
    unsigned long fill_registration(XKVList* parameters, cfg_message& message) const;
    unsigned long replay_missed_changes(const CfgSession& lost);
    void end_replay();
    unsigned long read_description();
    void find_next_address();
    Item read_object(int type, unsigned long dbid);

    int begin(cfg_message request, int limit = INT_MAX, bool is_needed = true);  // 0: it can't be sent
    bool send(const cfg_message& message);
    void lose_when_silent();
    void watch_posted();
    void take(cfg_message message);
    void notify(const cfg_message& message);

    std::unique_ptr<CfgLink> link_;  // none: lost. The notice of the loss has it then.
    XKVList* upgrade_ = nullptr;     // parameters of the TLS layer that the next message puts in

    int last_request_ = 0;
    int waits_for_ = 0;  // the request of ask()
    CfgAnswer answer_;
    std::map<int, Posted> posted_;   // requests without an answer yet
    Clock::time_point last_answer_;  // when the last part of an answer came, to any of them
    Timer watch_;                    // over them, while nobody waits in ask()

    std::string name_;
    int number_ = 0;      // by which Kestrin knows the session
    int last_event_ = 0;  // the number of the last change that we heard of
    bool is_replaying_ = false;
    std::map<int, cfg_message> replayed_;  // changes by number: missed ones, and new ones between them
    // What the application has, from a call or an event, by type and DBID.
    std::set<std::pair<int, unsigned long>> known_;
};

// All sessions, and the events that wait for the application.
class CfgClient {
public:
    static CfgClient& instance();

    CfgSession* find(int handle);
    CfgSession* find_link(int fd);  // whose connection it is now

    int open(int previous, XKVList* parameters, unsigned long& error);
    void close(CfgSession& session);  // the session ends, and its notices
    void close_all();

    void add(CfgSession& session, CfgNotice notice, std::unique_ptr<CfgLink> lost_link = nullptr);
    unsigned long arrivals() const { return arrivals_; }
    void forget_changes(const CfgSession& session, int type, unsigned long dbid, unsigned long before);

    void deliver();       // calls the dispatch functions, unless one of them is running
    void deliver_soon();  // from a timer, as no further message may ever come to start it

private:
    struct Waiting {
        CfgSession* session;
        CfgNotice notice;
        unsigned long arrival;
        // Closed with the notice of its loss: until then no new connection gets its number.
        std::unique_ptr<CfgLink> lost_link;
    };
    std::list<Waiting>::iterator next_to_deliver();

    std::vector<std::unique_ptr<CfgSession>> sessions_;
    std::list<Waiting> waiting_;  // of all sessions, in the order in which they came
    unsigned long arrivals_ = 0;
    unsigned long timer_ = 0;
    bool is_delivering_ = false;
};

}  // namespace quorvane
