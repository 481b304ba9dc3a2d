/*
 * Keeps the connections in a table indexed by descriptor number and drives them with a polling
 * loop. Init must have made the poller before Poll can wait. A pass on the networking thread
 * writes pending output, waits for the system, hands ready events to the transports, then runs
 * timers and writes again. With a network thread, polls from other threads go to poll_application
 * instead. Since the lock is given up during waits and callbacks may end the instance, the code
 * looks at poller_ and leaving_ again after them.
 */
#include "connection/core/engine.h"

#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <utility>

#include "connection/events/requests.h"
#include "connection/handles.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

// ---- the table of connections -------------------------------------------------------------------

ConnLib::Slot* ConnLib::slot(int fd) {
    // The pointer holds only until add() resizes the table, so don't keep it across anything that
    // may add a connection.
    return fd >= 0 && static_cast<size_t>(fd) < table_.size() ? &table_[static_cast<size_t>(fd)] : nullptr;
}

Visit ConnLib::find(CONN_HANDLE* handle) const {
    const auto place = static_cast<size_t>(number_of(handle));
    return Visit(place < table_.size() ? table_[place].port : nullptr);
}

Visit ConnLib::find(DescriptorId id) {
    // An id taken before its connection was removed carries the old generation, so it finds
    // nothing even if the system has given the same number to a new connection.
    const Slot* found = slot(id.fd);
    return Visit(found && found->generation == id.generation ? found->port : nullptr);
}

void ConnLib::add(std::shared_ptr<ConnectionPort> port) {
    const auto place = static_cast<size_t>(port->handle);
    // Doubling keeps repeated growth cheap, and place + 1 covers an empty table or a far number:
    // with 8 slots, descriptor 8 gives 16 slots and descriptor 40 gives 41.
    if (place >= table_.size()) table_.resize(std::max(place + 1, table_.size() * 2));
    // The application may have closed a wrapped descriptor
    // without a word, and the system given its number again.
    if (const Visit forgotten(table_[place].port); forgotten) {
        forgotten->silence();
        forgotten->transport().force_close();
    }
    table_[place].port = std::move(port);
}

void ConnLib::remove(ConnectionPort& port) {
    Slot* found = slot(port.handle);
    // A connection whose number has passed to another must not empty the other's slot.
    if (!found || found->port.get() != &port) return;
    // Has to come before the reset and the new generation: set_interest does nothing for a slot
    // without a port, and the poller is addressed with the generation still in force.
    set_interest(port.handle, 0);
    found->port.reset();
    ++found->generation;
    wake_application();  // which may poll it
}

bool ConnLib::reused(const ConnectionPort& port) const {
    const auto place = static_cast<size_t>(port.handle);
    return place < table_.size() && table_[place].port && table_[place].port.get() != &port;
}

int ConnLib::set_interest(int fd, int events) {
    Slot* found = slot(fd);
    // Zero also comes back when nothing was done, so it doesn't prove that the poller watches the
    // descriptor.
    if (!found || !found->port || found->interest == events || !poller_) return 0;
    const int error = poller_->set_interest({fd, found->generation}, found->interest, events);
    // After a failure the slot counts as unwatched, so asking again for the same events makes a
    // new attempt instead of ending at the test above.
    found->interest = error ? 0 : events;
    // Such a poller goes on waiting with the old set, so its waits have to end and begin again
    // with the new one.
    if (!poller_->notices_changes()) wake();
    return events ? error : 0;  // what can't be forgotten was unknown
}

// ---- life ---------------------------------------------------------------------------------------

ConnLib::~ConnLib() {
    stop_network_thread();
    untold.clear();  // as in Cleanup
    table_.clear();
}

int ConnLib::Init(const CONN_CREATE* info) {
    conn_adjust_rlimit();
    poller_ = make_poller(ConnGetProvider(info));
    if (!poller_)
        return conn_traced("CreateQueue(info,this,threadModel,connQueue,provider)", CONN_ERROR_INIT);
    configure_proxy(info);
    if (lock.multi_threaded()) {
        if (!sleepers_.open() || !poller_->serves(sleepers_.fd())) return CONN_ERROR_INIT;
        // Lets wake() end a wait of the poller. The descriptor has no slot in the table, hence the
        // fixed generation 0, and wait_for_all passes over it.
        poller_->set_interest({sleepers_.fd(), 0}, 0, READABLE);
    }
    if (networked_) start_network_thread();
    return CONN_SUCCESS;
}

int ConnLib::ShutDown() {
    Locked hold(lock);
    // Connections stay open here. Polls find the flag and end with CONN_ERROR_ABORTED, and this
    // call doesn't wait for them.
    leaving_ = true;
    wake_all();
    return CONN_SUCCESS;
}

void ConnLib::Cleanup() {
    stop_network_thread();
    for (; queries; --queries) lock.unlock();  // the answer can't come any more
    conn_printf("ConnCleanup: %s\n", commonlib_get_version_info());
    Print();
    lookups.close();
    for (size_t fd = 0; fd < table_.size(); ++fd)
        if (const Visit port(table_[fd].port); port) {
            port->silence();
            // A close that waits for its output has waited in vain if nobody polls any more.
            FDPort& transport = port->transport();
            // Writes for as long as each attempt shrinks the output. SIZE_MAX lets the first one
            // through; with 3000 bytes, then 1000, then still 1000, the loop ends after two
            // writes, so a peer that takes nothing can't hold up the cleanup.
            size_t left = SIZE_MAX;
            while (transport.GetState() == PORT_STATE_CLOSING && transport.output_size() < left) {
                left = transport.output_size();
                transport.write_output();
            }
            transport.force_close();
        }
    untold.clear();   // connections end here
    poller_.reset();  // threads that still wait hold it, and find it gone when they return
    wake_all();
    wait_for_callbacks();  // the caller frees next what they use
}

void ConnLib::wake_all() {
    // Counted before anybody is woken, so that a thread comparing news_ with what it saw earlier
    // finds a difference.
    ++news_;
    wake();
    lock.notify();
}

bool ConnLib::let_sleepers_notice() {
    // True says only that some were still waking before the wait, so the caller has to ask again
    // until it gets false.
    if (!sleepers_.are_waking()) return false;
    lock.wait_until(std::chrono::steady_clock::now() + std::chrono::milliseconds(1));
    return true;
}

// Who was woken up for nothing doesn't wait again before all have noticed: his waits would end at once, and
// keep the lock from the others.
void ConnLib::let_others_notice() {
    const Unlocked gap(lock);
    // Declared after the gap, so it is destroyed first: the hooks begin and end while the lock is
    // free.
    const AroundWait hooks;
    std::this_thread::sleep_for(std::chrono::microseconds(100));
}

void ConnLib::Print() {
    int number = 0;
    for (const Slot& each : table_)
        if (each.port) each.port->print(number++);
    const std::pair<const char*, int64_t> lines[] = {
        {"Timers created \t%d\n", stat.timers_created},
        {"Timers deleted \t%d\n", stat.timers_deleted},
        {"Invalid timers \t%d\n", stat.invalid_timers},
        {"Conn created   \t%d\n", stat.created},
        {"Conn accepted  \t%d\n", stat.accepted},
        {"Conn connected \t%d\n", stat.connected},
        {"Conn exceptions\t%d\n", stat.exceptions},
        {"Conn closed    \t%d\n", stat.closed},
        {"Conn deleted   \t%d\n", stat.deleted},
        {"Conn balance   \t%d\n", stat.created - stat.deleted},
        {"Errors         \t%d\n", stat.errors},
    };
    // The formats take %d, so the 64-bit counters must be narrowed before they go into the
    // variable arguments.
    for (const auto& [format, value] : lines) conn_printf(format, static_cast<int>(value));
}

// ---- polling ------------------------------------------------------------------------------------

int ConnLib::Poll(PORT_SCAN_ARGS& scan) {
    polled_after.store(forks, std::memory_order_relaxed);
    if (scan.timeout < 0) scan.timeout = 100;
    const Polling here(polls, scan);
    const bool is_networking = !networked_ || on_network_thread();
    // A networking thread that asked for no particular connection returns after one pass, even
    // with time left. Others repeat passes until the scan is over or the time is up.
    const bool is_single_pass = !scan.is_for_some() && is_networking;
    const int64_t end = g_clock64() + scan.timeout;
    find_news(scan);
    while (!scan.is_over) {
        // Taken before the pass, so a timeout of 0 still gets one full pass before
        // CONN_TIME_PASSED.
        const int left = static_cast<int>(std::max<int64_t>(end - g_clock64(), 0));
        if (const int result = pass(scan, left); result >= CONN_ERROR_INIT) return result;
        if (scan.is_over) break;
        if (is_networking && left && sleepers_.are_waking()) let_others_notice();
        if (is_single_pass || !left) return CONN_TIME_PASSED;
    }
    return CONN_SUCCESS;
}

// What came just before the poll, on other threads, and messages that were left.
void ConnLib::find_news(PORT_SCAN_ARGS& scan) const {
    if (scan.looks_at_one()) return;
    const auto look = [&](int fd) {
        const Visit port = find(handle_of(fd));
        if (!port) return;
        const bool has_messages =
            std::exchange(port->has_left_messages, false) && conn_queue_holds(port->input_queue(), fd);
        // inform() comes first in the condition, as it would be skipped whenever there are
        // messages.
        if (port->inform(scan.thread) || has_messages) scan.end_with(fd);
        scan.nRequests += has_messages;
    };
    if (scan.handle) look(number_of(*scan.handle));
    for (int fd = 0; scan.filter && fd < FD_SETSIZE; ++fd)
        if (scan.includes(fd)) look(fd);
}

int ConnLib::pass(PORT_SCAN_ARGS& scan, int timeout) {
    return networked_ && !on_network_thread() ? poll_application(scan, timeout) : poll_network(scan, timeout);
}

int ConnLib::poll_network(PORT_SCAN_ARGS& scan, int timeout) {
    if (leaving_) return CONN_ERROR_ABORTED;
    now = g_clock64();
    resume_senders();
    // Remembered before callbacks and writes. If news_ has moved by the time the timeout is
    // chosen, this pass doesn't sleep on something that was left for it meanwhile.
    const uint64_t seen = news_;
    // Which another thread has left for this one.
    if (!networked_ && !scan.looks_at_one()) tell_what_waits(scan);
    write_outputs();
    if (scan.nRequests) return CONN_SUCCESS;
    if (leaving_) return CONN_ERROR_ABORTED;
    if (!poller_) {
        conn_error_line("Connection library initialization error, no queue\n");
        return CONN_ERROR_INIT;
    }
    timeout = timers.milliseconds_to_next(timeout, scan.mode & CONN_POLL_TIMERS);
    // Work that is left over makes the wait a mere look at the network. The brake has the last
    // word, even on a timeout of 0.
    if (scan.is_over || (!networked_ && news_ != seen) || output_blocks.trim() || !outputs_.empty() ||
        !large_outputs_.empty() || timers.has_background())
        timeout = 0;
    timeout = brake.longest_wait(timeout);

    // The connections come before the timers: when the application was away, what has arrived meanwhile is in
    // time. And what either sends leaves at once, as the next pass may be late.
    const int result = scan.handle ? wait_for_one(scan, timeout) : wait_for_all(scan, timeout);
    if (!poller_) return CONN_ERROR_INIT;
    run_timers(scan);
    write_outputs();
    // Returned only now, so that due timers and pending output get their turn although the wait
    // failed.
    if (result >= CONN_ERROR_INIT) return result;
    return leaving_ ? CONN_ERROR_ABORTED : CONN_SUCCESS;
}

void ConnLib::run_timers(PORT_SCAN_ARGS& scan) {
    const bool of_application = scan.mode & CONN_POLL_TIMERS;
    scan.calls_no_others = !of_application;
    if (!leaving_ && timers.run(of_application)) scan.did_something();
    scan.calls_no_others = false;
    // Background work runs only if the application asked for timers and nothing has ended its poll
    // yet.
    if (of_application && !leaving_ && !scan.is_over) timers.run_background();
}

int ConnLib::wait_for_all(PORT_SCAN_ARGS& scan, int timeout) {
    // Moved out, not shared: a callback that polls again finds an empty spare and can't disturb
    // the list being walked here. The capacity is kept for the next pass.
    std::vector<ReadyDescriptor> ready = std::move(spare_ready_);
    ready.clear();
    const auto poller = poller_;
    readings.give_up_mine();
    int result;
    {
        const Sleepers::Sleeper here(sleepers_);
        fd_set some;
        if (scan.filter) {
            // A copy, so the caller's set stays as it was. Numbers from FD_SETSIZE on don't fit
            // into an fd_set, and FD_SET would write outside it.
            some = *scan.filter;
            if (const int fd = sleepers_.fd(); fd >= 0 && fd < FD_SETSIZE) FD_SET(fd, &some);
        }
        result = poller->wait(lock, timeout, scan.filter ? &some : nullptr, ready);
    }
    if (result >= CONN_ERROR_INIT) return result;
    now = g_clock64();
    brake.begin_reading(ready);
    {
        // Where callbacks take long, answers and signs of life don't wait for those of all others.
        constexpr int long_time = 200;
        // If reading starts at 1000 and a connection is done at 1250, past 1200, timers and
        // outputs run before the next one, and the following turn is due 200 ms after they finish.
        // With a network thread this is left out.
        int64_t next_turn = now + long_time;
        Strangers::Turn turn(strangers);
        for (const ReadyDescriptor& each : ready) {
            if (each.id.fd == sleepers_.fd()) continue;
            const Visit port = find(each.id);
            if (!port) continue;  // closed since
            scan.did_something();
            turn.serve(*port, [&] { handle(*port, each.events); });
            if (networked_ || g_clock64() < next_turn) continue;
            run_timers(scan);
            write_outputs();
            if (!poller_ || leaving_) break;
            now = g_clock64();
            next_turn = now + long_time;
        }
    }
    spare_ready_ = std::move(ready);
    return poller_ ? CONN_SUCCESS : CONN_ERROR_INIT;
}

int ConnLib::wait_for_one(PORT_SCAN_ARGS& scan, int timeout) {
    const Visit port = find(*scan.handle);
    if (!port) return CONN_ERROR_HANDLE;
    if (port->GetState() == PORT_STATE_ERROR) return CONN_ERROR_STATE;  // and not closed yet
    int wanted = port->transport().interest();
    if (scan.looks_at_one()) wanted = scan.looks_for(wanted);
    if (!port->transport().hears()) {  // its input may go on without a word to this thread
        wanted &= ~READABLE;
        timeout = std::min(timeout, 10);
    }
    const auto descriptor = port->transport().descriptor();
    pollfd waits[] = {
        {wanted ? descriptor->fd() : -1,
         static_cast<short>((wanted & READABLE ? POLLIN : 0) | (wanted & WRITABLE ? POLLOUT : 0)), 0},
        {sleepers_.fd(), POLLIN, 0}};
    readings.give_up_mine();
    {
        const Sleepers::Sleeper here(sleepers_);
        Unlocked gap(lock);
        AroundWait hooks;
        ::poll(waits, sleepers_.fd() < 0 ? 1 : 2, timeout);
    }
    now = g_clock64();
    const short seen = waits[0].revents;
    // The lock was free during the wait, so another thread may have closed the connection. A
    // timeout or a wake-up also ends here, as success without events.
    if (port->closed() || !seen) return CONN_SUCCESS;
    // Such a scan only learns that the connection is ready; its input stays unread.
    if (scan.looks_at_one())
        scan.is_over = true;
    else
        handle(*port, (seen & POLLIN ? READABLE : 0) | (seen & POLLOUT ? WRITABLE : 0) |
                          (seen & (POLLERR | POLLHUP | POLLNVAL) ? BROKEN : 0));
    return CONN_SUCCESS;
}

// What a look at one connection finds when the network thread does the reading.
bool ConnLib::is_ready(const PORT_SCAN_ARGS& scan) const {
    if (scan.mode & CONN_POLL_CONNECTION && untold.has_input(scan)) return true;
    const Visit port = find(*scan.handle);
    const int wanted = port ? scan.looks_for(port->transport().interest()) : 0;
    // With nothing wanted, or no such connection, the answer is false without asking the system.
    return wanted && _ConnScanSocket(port->handle, wanted, 0, nullptr) == CONN_SUCCESS;
}

void ConnLib::handle(ConnectionPort& port, int events) {
    port.transport().handle_ready(events);
    // Checked after each connection, so that one pass over many can't run far beyond the limits.
    keep_limits();
}

}  // namespace quorvane
