// A client's connection to the hub, and the pair of a primary and a backup hub for whoever must get through.
// A connection belongs to the thread that opened it; received forms are valid only during the callback.
#pragma once

#include <memory>

#include "peers/hub_message.h"

struct xkv_list_tag;

enum TQVOpenMode : int { QV_OPENMODE_SYNC = 0, QV_OPENMODE_ASYNC = 1 };

using qvMessageCallback = void (*)(_TQVMessage* form);

// Connects, in the clear only, and registers. In synchronous mode waits for the connection (5 s) and then for
// the confirmation (2 s); the handle comes back even without one, since a backup hub closes at once though
// its port is taken. -1: nobody answers. The hub's 102 is the first form that the callback gets.
int qvOpenServer(const char* host, int port, qvMessageCallback callback, TQVOpenMode mode);
int qvSendMessage(int handle, const _TQVMessage* form);  // 0, or -1 when the connection is gone
int qvCloseServer(int handle);  // what was sent still leaves while the thread goes on polling

class TQVBaseConsumer {
public:
    virtual ~TQVBaseConsumer() = default;
    virtual void OnMessage(_TQVMessage* form) = 0;
    // The connection to a hub is lost or given up, and it hasn't said that it has read so many of the
    // messages sent last. Who can't miss any sends these again, once a hub has confirmed this client. The
    // lost hub may have read some of the last 100 milliseconds, or of as long as this thread didn't poll.
    // When it hangs for longer than 20 seconds and then goes on, or when its disk is too slow for a burst, it
    // may read later ones, too. The pair may be given up in here. A vain try to connect is told, too, with 0.
    virtual void OnLoss(size_t) {}
};

// Gives "primary" or "backup" of a cluster, as logCreateClusterEx makes it, the section "transport" of a
// connection's properties. Either may be missing.
void add_transport(TKVList* server, xkv_list_tag* parameters);

// Keeps a connection to one of two hubs: after a loss the other is tried at once, then both every second.
// A hub that has just confirmed this client, with a QVMSG_REGISTERED, knows of no subscription. Subscribe at
// the first one, also after each OnLoss(): who subscribes to all messages gets those of others, too. A hub
// drops whoever sends a message of more than 16 MB, or is minutes behind: long work on each message belongs
// on another thread. The pair runs in the connection-library instance of the thread that made it.
class QVServerPair {
public:
    // `servers` as logCreateClusterEx makes it, each with the parameters of its section "transport", if there
    // is one. The consumer may be absent. The time is in milliseconds. Who keeps messages while no hub is
    // there sends them a second after one has confirmed this client: then subscribers are back, too.
    QVServerPair(const TKVList* servers, TQVBaseConsumer* consumer, int retry_time = 1'000);
    ~QVServerPair();  // gives the connection up

    bool is_registered() const;         // a hub has confirmed this client
    bool is_connecting() const;         // one is being tried
    int send(const _TQVMessage* form);  // 0, or -1 while no hub has
    size_t unsent() const;              // bytes that wait for the network
    // Messages, as OnLoss() would tell. The hub is asked about ten times a second; `ask`: now, too.
    size_t unsent_messages(bool ask = false);

private:
    class Cluster;
    std::unique_ptr<Cluster> cluster_;
};
