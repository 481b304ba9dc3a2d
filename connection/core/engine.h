// An instance of the library: the table of its connections, and the loop that looks after them. What else an
// instance has is a class of its own, named beside its lock below.
#pragma once

#include <deque>
#include <list>
#include <memory>
#include <thread>
#include <vector>

#include "connection/core/address_lookups.h"
#include "connection/core/brake.h"
#include "connection/core/connection_port.h"
#include "connection/core/instance_lock.h"
#include "connection/core/poller.h"
#include "connection/core/port_scan.h"
#include "connection/core/readings.h"
#include "connection/core/sleepers.h"
#include "connection/core/slow_readers.h"
#include "connection/core/strangers.h"
#include "connection/events/callback_waits.h"
#include "connection/events/waiting_events.h"
#include "connection/forks.h"
#include "connection/timers/instance_timers.h"
#include "connection/transport/output.h"

namespace quorvane {

class ConnLib {
public:
    ConnLib(bool multi_threaded, bool network_thread) : lock(multi_threaded), networked_(network_thread) {}
    ~ConnLib();
    int Init(const CONN_CREATE* info);
    void Cleanup();  // closes everything. Afterwards nobody is inside a callback, as after ConnClose
    bool cleaned_up() const { return !poller_; }
    int ShutDown();
    void Print();

    // ---- connections (creation.cpp) ----
    int ConnectEx(const CONN_CREATE* info, CONN_EVENT_PROC proc, const CONN_ADDRESS* remote,
                  const CONN_ADDRESS* local, CONN_HANDLE** out);
    int CreateServer(const CONN_CREATE* info, CONN_EVENT_PROC proc, const CONN_ADDRESS* local, int backlog,
                     CONN_HANDLE** out);
    int CreateConnection(const CONN_CREATE* info, CONN_EVENT_PROC proc, int fd, int type, CONN_HANDLE** out);

    // ---- the table: by descriptor, which is the handle ----
    Visit find(CONN_HANDLE* handle) const;
    Visit find(DescriptorId id);
    DescriptorId id_of(int fd) const { return {fd, table_[static_cast<size_t>(fd)].generation}; }
    size_t table_size() const { return table_.size(); }
    void add(std::shared_ptr<ConnectionPort> port);
    void remove(ConnectionPort& port);
    bool reused(const ConnectionPort& port) const;  // its handle names another connection by now
    int set_interest(int fd, int events);           // READABLE, WRITABLE; 0: forget it. The system's error
    bool serves(int fd) const {
        return ConnVerifyFileDescriptor(fd) == CONN_SUCCESS && poller_ && poller_->serves(fd);
    }

    // ---- writing to many (writing.cpp) ----
    int WriteAll(CONN_HANDLE* const* handles, int count, const void* data, size_t size);
    int WritePackets(CONN_HANDLE* const* handles, int count, const char* begin, const char* end);
    void has_output(const FDPort& port);  // to be written when the connections have been looked at

    // ---- polling ----
    int Poll(PORT_SCAN_ARGS& scan);
    int pass(PORT_SCAN_ARGS& scan, int timeout);  // a single one
    // Those that asked for what the application has heard of just now: a connection's event, or, without one,
    // something else, such as a timer.
    void end_polls(ConnectionPort* of = nullptr, int event = 0);
    void wake() { sleepers_.wake(); }  // threads that wait for the network look again
    void wake_application();           // and so do its polls
    bool let_sleepers_notice();        // for a millisecond; false: all have
    bool is_ending() const { return leaving_ || cleaned_up(); }

    // ---- calling the application (callbacks.cpp) ----
    // Now, or when it may hear of it. `of_application`: it made the event itself.
    int deliver(ConnectionPort& port, CONN_EVENT event, bool of_application = false);
    bool has_to_wait(const ConnectionPort& port, const CONN_EVENT& event, bool of_application = false) const;
    void tell_of_messages(ConnectionPort& port);         // in its queue, with the next poll
    void forget(ConnectionPort& port);                   // what waits to be told of it
    void wait_for_callback(const ConnectionPort& port);  // which was silenced: nothing follows it
    bool has_network_thread() const { return networked_; }
    bool on_network_thread() const { return networked_ && std::this_thread::get_id() == network_thread_id_; }

    InstanceLock lock;
    CallbackWaits callback_waits{lock};
    InstanceTimers timers{*this};
    WaitingEvents untold;
    OutputBlocks output_blocks;
    Readings readings;
    CONNLIB_LIMITS limits;
    Strangers strangers{*this};
    AddressLookups lookups{*this};
    Brake brake;
    SlowReaders slow_readers;
    int behind = 0;         // connections whose peers don't take all that they are sent
    size_t held_input = 0;  // bytes of messages that have not arrived to their end
    CONNLIB_STATISTICS stat{};
    int threads = 0;  // that are bound to the instance
    int entered = 0;  // public calls that are inside it
    std::atomic<int> polled_after = forks.load();  // the number when it was polled last, or made
    // Levels of the lock that the calling thread holds since ConnQueryConnection.
    static inline thread_local int queries = 0;
    int64_t now = 0;                     // g_clock64 when the present pass began
    std::vector<PORT_SCAN_ARGS*> polls;  // in progress
    // Milliseconds, in which connections or timers have the application to themselves.
    static constexpr int turn = 20;

private:
    struct Slot {
        std::shared_ptr<ConnectionPort> port;
        uint32_t generation = 0;
        int interest = 0;
    };

    Slot* slot(int fd);
    void wake_all();  // whatever they wait for
    void let_others_notice();

    int poll_network(PORT_SCAN_ARGS& scan, int timeout);
    int wait_for_all(PORT_SCAN_ARGS& scan, int timeout);
    int wait_for_one(PORT_SCAN_ARGS& scan, int timeout);
    void run_timers(PORT_SCAN_ARGS& scan);
    bool is_ready(const PORT_SCAN_ARGS& scan) const;
    void find_news(PORT_SCAN_ARGS& scan) const;
    void handle(ConnectionPort& port, int events);

    // writing.cpp
    template <class Packets, class Each>
    int write_all(CONN_HANDLE* const* handles, int count, Packets make_packets, Each send_messages);
    void write_outputs();
    Room room() const;
    void resume_senders();
    void keep_limits();
    std::vector<Reader> readers() const;
    bool fail_oldest(int64_t (*since)(ConnectionPort&), int result, int error);
    static void fail(ConnectionPort& port, int result, int error);

    // callbacks.cpp
    PORT_SCAN_ARGS* present_poll() const;
    void call(ConnectionPort& port, CONN_EVENT& event, conn_queue& messages);
    void tell_of_rest(ConnectionPort& port, const conn_queue& told);
    bool leaves_messages(ConnectionPort& port);
    bool tell(std::list<WaitingEvent> taken);
    void tell_what_waits(PORT_SCAN_ARGS& scan);
    void wait_for_callbacks();

    // network_thread.cpp
    int poll_application(PORT_SCAN_ARGS& scan, int timeout);
    void wait_for_news(const PORT_SCAN_ARGS& scan, uint64_t seen, int timeout);
    void start_network_thread();
    void stop_network_thread();

    // creation.cpp
    int open_client(ConnectionPort& port, const CONN_ADDRESS& remote, const CONN_ADDRESS* local);
    int make_port(const CONN_CREATE& info, CONN_EVENT_PROC proc, std::unique_ptr<FDPort> transport,
                  enum conn_type type, std::shared_ptr<ConnectionPort>& out);
    void configure_proxy(const CONN_CREATE* info);

    std::vector<Slot> table_;
    std::shared_ptr<Poller> poller_;  // none: not started, or cleaned up
    Sleepers sleepers_;               // of a multi-threaded instance
    bool leaving_ = false;
    std::deque<DescriptorId> outputs_;        // connections to write
    std::deque<DescriptorId> large_outputs_;  // those among them that wait until the others are written
    std::vector<ReadyDescriptor> spare_ready_;

    const bool networked_;
    std::thread network_thread_;
    std::thread::id network_thread_id_;
    bool stopping_ = false;  // the network thread
    uint64_t news_ = 0;      // for the application's polls, so far: who has seen all may wait
    int most_calls_ = 1000;  // of one poll, with a network thread

    bool use_proxy_ = false;
    CONN_ADDRESS proxy_{};
};

// For the duration of a public call: holds the instance's
// lock, and the instance itself, should a callback end it.
class Entered {
public:
    explicit Entered(ConnLib& lib);
    ~Entered();
    Entered(const Entered&) = delete;
    Entered& operator=(const Entered&) = delete;
    ConnLib* operator->() const { return &lib_; }

    static inline thread_local int by_this_thread = 0;  // calls that it is inside

private:
    ConnLib& lib_;
};

// The current instance: the calling thread's, else the process's, else none.
ConnLib* ConnLibInstance();
bool ConnThreadHasInstance();  // of its own: not the process's, which serves threads without one
void ConnSetGlobalInstance();  // the current one becomes the process's, which keeps no reference
void ConnClrGlobalInstance();
void ConnBindNetworkThread(ConnLib* lib);
int ConnGetProvider(const CONN_CREATE* info);

}  // namespace quorvane
