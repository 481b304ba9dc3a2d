#include "connection/core/engine.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <utility>

#include "connection/core/fd_port.h"
#include "connection/handles.h"
#include "foundation/text/print_hook.h"
#include "foundation/threads/seldom.h"

Visit::Visit(std::shared_ptr<ConnectionPort> port) : port_(std::move(port)) {
    if (port_) ++port_->visitors_;
}

Visit::~Visit() {
    if (port_ && --port_->visitors_ == 0) port_->retired_.clear();
}

// ---- the table of connections -------------------------------------------------------------------

namespace {

constexpr int background_timer_id = 0x100000;  // of every one: no timer of the queue has it
CONN_HANDLE* const no_connection = handle_of(-1);

}  // namespace

ConnLib::Slot* ConnLib::slot(int fd) {
    return fd >= 0 && static_cast<size_t>(fd) < table_.size() ? &table_[static_cast<size_t>(fd)] : nullptr;
}

Visit ConnLib::find(CONN_HANDLE* handle) const {
    const auto place = static_cast<size_t>(number_of(handle));
    return Visit(place < table_.size() ? table_[place].port : nullptr);
}

Visit ConnLib::find(DescriptorId id) {
    const Slot* found = slot(id.fd);
    return Visit(found && found->generation == id.generation ? found->port : nullptr);
}

void ConnLib::add(std::shared_ptr<ConnectionPort> port) {
    const auto place = static_cast<size_t>(port->handle);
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
    if (!found || found->port.get() != &port) return;
    set_interest(port.handle, 0);
    found->port.reset();
    ++found->generation;
}

bool ConnLib::reused(const ConnectionPort& port) const {
    const auto place = static_cast<size_t>(port.handle);
    return place < table_.size() && table_[place].port && table_[place].port.get() != &port;
}

int ConnLib::set_interest(int fd, int events) {
    Slot* found = slot(fd);
    if (!found || !found->port || found->interest == events || !poller_) return 0;
    const int error = poller_->set_interest({fd, found->generation}, found->interest, events);
    found->interest = error ? 0 : events;
    if (!poller_->notices_changes()) wake();
    return events ? error : 0;  // what can't be forgotten was unknown
}

void ConnLib::accepted(int fd) {
    if (!limits.silent_give_way) return;
    newcomers_.push_back({fd, slot(fd)->generation});
    if (newcomers_.size() <= 2 * table_.size()) return;
    std::erase_if(newcomers_, [this](DescriptorId id) {
        const Visit port = find(id);
        return !port || port->record.conn_bytes_received;
    });
}

bool ConnLib::fail_silent() {
    int patience = 100;  // for those who have sent more than is read at once: they are looked at again later
    for (size_t left = newcomers_.size(); left && patience && !newcomers_.empty(); --left) {
        const DescriptorId id = newcomers_.front();
        newcomers_.pop_front();
        const Visit port = find(id);
        if (!port || port->record.conn_bytes_received || port->GetState() == PORT_STATE_ERROR) continue;
        port->transport().handle_ready(READABLE);  // a message may have arrived
        if (port->closed()) return true;
        if (port->record.conn_bytes_received || port->GetState() == PORT_STATE_ERROR) continue;
        if (conn_arrived(id.fd).unread) {
            newcomers_.push_back(id);
            --patience;
            continue;
        }
        static Seldom times;
        char address[300];
        if (const int count = times.happened())
            comlib_printf(2109,
                          "A client at %s had sent no message and gave its place to a new one (%d times)\n",
                          ConnAddressToStringDebug(&port->address[1], address, sizeof address), count);
        port->RaiseException(CONN_ERROR_MEMORY, EMFILE, nullptr);
        return true;
    }
    return false;
}

// ---- life ---------------------------------------------------------------------------------------

ConnLib::~ConnLib() {
    stop_network_thread();
    std::exchange(kept_, {}).clear();  // as in Cleanup
    table_.clear();
    if (wake_fd_ >= 0) close(wake_fd_);
}

int ConnLib::Init(const CONN_CREATE* info) {
    conn_adjust_rlimit();
    poller_ = make_poller(ConnGetProvider(info));
    if (!poller_)
        return conn_traced("CreateQueue(info,this,threadModel,connQueue,provider)", CONN_ERROR_INIT);
    configure_proxy(info);
    if (lock.multi_threaded()) {
        wake_fd_ = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
        if (wake_fd_ < 0 || !poller_->serves(wake_fd_)) return CONN_ERROR_INIT;
        poller_->set_interest({wake_fd_, 0}, 0, READABLE);
    }
    if (networked_) start_network_thread();
    return CONN_SUCCESS;
}

int ConnLib::ShutDown() {
    Locked hold(lock);
    leaving_ = true;
    wake();
    lock.notify();
    return CONN_SUCCESS;
}

int ConnLib::Cleanup() {
    stop_network_thread();
    Locked hold(lock);
    conn_printf("ConnCleanup: %s\n", commonlib_get_version_info());
    Print();
    close_resolver();
    for (size_t fd = 0; fd < table_.size(); ++fd)
        if (const Visit port(table_[fd].port); port) {
            port->silence();
            // A close that waits for its output has waited in vain if nobody polls any more.
            FDPort& transport = port->transport();
            size_t left = SIZE_MAX;
            while (transport.GetState() == PORT_STATE_CLOSING && transport.output_size() < left) {
                left = transport.output_size();
                transport.write_output();
            }
            transport.force_close();
        }
    std::exchange(kept_, {}).clear();  // connections end here, and their timers look for events of their own
    wake();
    poller_.reset();  // threads that still wait hold it, and find it gone when they return
    lock.notify();
    return CONN_SUCCESS;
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
    for (const auto& [format, value] : lines) conn_printf(format, static_cast<int>(value));
}

// ---- polling ------------------------------------------------------------------------------------

void ConnLib::wake() {
    if (waiting_ == 0 || wake_fd_ < 0) return;
    ++wakes_;
    // An earlier call may still stand. It stays until all have noticed who wait now, too.
    if (std::exchange(asleep_, waiting_) > 0) return;
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = write(wake_fd_, &one, sizeof one);
}

ConnLib::Waiting::Waiting(ConnLib& lib) : lib_(lib), wakes_(lib.wakes_) {
    for (Reading* each : lib_.readings_)
        if (each->is_mine() && !each->in_place_) each->give_up();
    ++lib_.waiting_;
}

// The last one that was to wake up takes the call back, so that nobody sleeps through it.
ConnLib::Waiting::~Waiting() {
    --lib_.waiting_;
    if (wakes_ == lib_.wakes_ || --lib_.asleep_) return;
    uint64_t count;
    [[maybe_unused]] const ssize_t taken = read(lib_.wake_fd_, &count, sizeof count);
}

ConnLib::Reading::Reading(FDPort& port, const OutputPiece& input)
    : lib_(port.lib()),
      port_(&port),
      input_(input),
      thread_(std::this_thread::get_id()),
      in_place_(port.connection().messages_in_place) {
    lib_.readings_.push_back(this);
}

ConnLib::Reading::~Reading() {
    give_up();
    lib_.readings_.erase(std::find(lib_.readings_.begin(), lib_.readings_.end(), this));
    lib_.output_blocks.release(input_);
}

void ConnLib::Reading::give_up() {
    FDPort* const port = std::exchange(port_, nullptr);
    if (port && more_came_ && port->in_use()) port->resume_input();
}

bool ConnLib::is_read_elsewhere(FDPort& port) {
    for (Reading* each : readings_) {
        if (each->port_ != &port || (each->is_mine() && !each->in_place_)) continue;
        each->more_came_ = true;
        port.pause_input();
        return true;
    }
    return false;
}

int ConnLib::Poll(PORT_SCAN_ARGS& scan) {
    if (scan.timeout < 0) scan.timeout = 100;
    if (networked_ && std::this_thread::get_id() != network_thread_.get_id()) return poll_kept(scan);
    const int64_t end = g_clock64() + scan.timeout;
    for (;;) {
        bool busy = false;
        const int left = static_cast<int>(std::max<int64_t>(end - g_clock64(), 0));
        if (const int result = poll_once(scan, left, busy); result >= CONN_ERROR_INIT) return result;
        if (busy || scan.nRequests) return CONN_SUCCESS;
        if (!scan.handle || g_clock64() >= end) return CONN_TIME_PASSED;
    }
}

// `busy`: something was done. For a single connection: the application heard of it.
int ConnLib::poll_once(PORT_SCAN_ARGS& scan, int timeout, bool& busy) {
    if (leaving_) return CONN_ERROR_ABORTED;
    now = g_clock64();
    write_outputs();
    if (leaving_) return CONN_ERROR_ABORTED;
    if (!poller_) {
        conn_error_line("Connection library initialization error, no queue\n");
        return CONN_ERROR_INIT;
    }
    const bool with_timers = scan.mode & CONN_POLL_TIMERS;
    if (with_timers) timeout = milliseconds_to_timer(timeout);
    if (output_blocks.trim() || !outputs_.empty() || !large_outputs_.empty() || !background_.empty())
        timeout = 0;

    // The connections come before the timers: when the application was away, what has arrived meanwhile is in
    // time. And what either sends leaves at once, as the next pass may be late.
    const int result = scan.handle ? wait_for_one(scan, timeout, busy) : wait_for_all(scan, timeout, busy);
    if (!poller_) return CONN_ERROR_INIT;
    if (with_timers && !leaving_) {
        busy |= run_timers() > 0;
        if (!busy && !leaving_) busy = run_background_timers();
    }
    write_outputs();
    if (result >= CONN_ERROR_INIT) return result;
    return leaving_ ? CONN_ERROR_ABORTED : CONN_SUCCESS;
}

int ConnLib::wait_for_all(PORT_SCAN_ARGS& scan, int timeout, bool& busy) {
    std::vector<ReadyDescriptor> ready = std::move(spare_ready_);
    ready.clear();
    const auto poller = poller_;
    int result;
    {
        const Waiting here(*this);
        result = poller->wait(lock, timeout, scan.filter, ready);
    }
    if (result >= CONN_ERROR_INIT) return result;
    now = g_clock64();
    // Strangers can cost milliseconds each at will, with the start of a TLS handshake. They get a part of
    // each pass, and are reported again when it is over. No more of them come in than had their turn.
    using std::chrono::steady_clock;
    steady_clock::duration left = std::chrono::milliseconds(5);
    int served = 0;
    bool all_served = true;
    for (const ReadyDescriptor& each : ready) {
        if (each.id.fd == wake_fd_) continue;
        const Visit port = find(each.id);
        if (!port) continue;  // closed since
        busy = true;
        const bool is_stranger = limits.silent_give_way && !port->record.conn_bytes_received &&
                                 port->GetState() != PORT_STATE_LISTEN;
        if (!is_stranger) {
            handle(*port, each.events, scan);
        } else if (left.count() > 0) {
            const auto begin = steady_clock::now();
            handle(*port, each.events, scan);
            left -= steady_clock::now() - begin;
            ++served;
        } else {
            all_served = false;
        }
    }
    most_accepts = all_served ? accepts_of_a_pass : served;
    spare_ready_ = std::move(ready);
    return poller_ ? CONN_SUCCESS : CONN_ERROR_INIT;
}

int ConnLib::wait_for_one(PORT_SCAN_ARGS& scan, int timeout, bool& busy) {
    const Visit port = find(*scan.handle);
    if (!port) return CONN_ERROR_HANDLE;
    int wanted = port->transport().interest();
    if (!wanted) return CONN_ERROR_STATE;  // failed, and not closed yet
    if (!port->transport().hears()) {      // another thread has its input
        wanted &= ~READABLE;
        timeout = std::min(timeout, 10);
    }
    const auto descriptor = port->transport().descriptor();
    pollfd waits[] = {
        {wanted ? descriptor->fd() : -1,
         static_cast<short>((wanted & READABLE ? POLLIN : 0) | (wanted & WRITABLE ? POLLOUT : 0)), 0},
        {wake_fd_, POLLIN, 0}};
    {
        const Waiting here(*this);
        Unlocked gap(lock);
        AroundWait hooks;
        ::poll(waits, wake_fd_ < 0 ? 1 : 2, timeout);
    }
    now = g_clock64();
    const short seen = waits[0].revents;
    if (port->closed() || !seen) return CONN_SUCCESS;
    const int64_t heard = port->heard;
    handle(*port,
           (seen & POLLIN ? READABLE : 0) | (seen & POLLOUT ? WRITABLE : 0) |
               (seen & (POLLERR | POLLHUP | POLLNVAL) ? BROKEN : 0),
           scan);
    busy = port->heard != heard;
    return CONN_SUCCESS;
}

void ConnLib::handle(ConnectionPort& port, int events, PORT_SCAN_ARGS& scan) {
    scan.worked_on(port.handle);
    PORT_SCAN_ARGS* const outer = std::exchange(port.scan, &scan);
    port.transport().handle_ready(events);
    port.scan = outer;
    keep_limits();
}

// ---- timers -------------------------------------------------------------------------------------

int ConnLib::milliseconds_to_timer(int most) const {
    const auto due = timers_.next_due();
    return due ? static_cast<int>(std::clamp<int64_t>(*due - g_clock64(), 0, most)) : most;
}

int ConnLib::CreateTimer(const CONN_CREATE* info, CONN_EVENT_PROC proc, int milliseconds, CONN_HTIMER** out,
                         bool internal) {
    if (info && info->flags & CONN_TIMER_BACKGROUND) {
        CONN_EVENT event{};
        event.event = CONN_EVENT_TIMER;
        event.handle = no_connection;
        event.id = background_timer_id;
        event.cookie = info->cookie;
        event.arg = info->arg;
        event.app_proc = info->app_proc;
        background_.push_back({event, proc, {}, 0, false, false});
        if (out) *out = reinterpret_cast<CONN_HTIMER*>(intptr_t{background_timer_id});
        wake();
        lock.notify();
        return CONN_SUCCESS;
    }
    const auto earliest = timers_.next_due();
    const int result = timers_.create(info, proc, milliseconds, out, internal);
    if (result != CONN_SUCCESS) return result;
    ++stat.timers_created;
    if (!earliest || timers_.next_due() < earliest) wake();
    return result;
}

int ConnLib::DeleteTimer(CONN_HTIMER** timer) {
    if (!timer) return conn_null_argument("id");
    const int id = static_cast<int>(reinterpret_cast<intptr_t>(*timer));
    int result = timers_.remove(*timer);
    *timer = nullptr;
    // One that has expired but waits for the application's thread will not be told either.
    if (kept_.remove_if([id](const KeptEvent& each) { return each.timer && each.timer->event.id == id; }))
        result = CONN_SUCCESS;
    ++(result == CONN_SUCCESS ? stat.timers_deleted : stat.invalid_timers);
    // The caller frees next what the procedure uses.
    const auto inside = [&] {
        const RunningTimer* other = runs_elsewhere(id);
        return other && other->waited_for ? other->thread : std::thread::id();
    };
    wait_until_left(inside, INT64_MAX);
    return result;
}

const ConnLib::RunningTimer* ConnLib::runs_elsewhere(int id) const {
    const std::thread::id self = std::this_thread::get_id();
    for (const RunningTimer& each : running_)
        if (each.id == id && each.thread != self) return &each;
    return nullptr;
}

// Until no other thread is inside a callback, unless that one waits for this thread, too. False when it took
// longer than that.
template <class Thread>
bool ConnLib::wait_until_left(Thread inside, int64_t milliseconds) {
    constexpr int64_t step = 100;  // a standstill of the whole machine counts no more
    const std::thread::id self = std::this_thread::get_id();
    int64_t last = g_clock64();
    for (std::thread::id other; (other = inside()) != std::thread::id() && other != self;) {
        if (waits_for(other, self)) return true;
        const int64_t time = g_clock64();
        milliseconds -= std::min(time - std::exchange(last, time), step);
        if (milliseconds <= 0) return false;
        waits_for_[self] = other;
        lock.wait_until(std::chrono::steady_clock::now() + std::chrono::milliseconds(step));
        waits_for_.erase(self);
    }
    return true;
}

// Directly or through others.
bool ConnLib::waits_for(std::thread::id thread, std::thread::id other) const {
    for (auto next = waits_for_.find(thread); next != waits_for_.end(); next = waits_for_.find(next->second))
        if (next->second == other) return true;
    return false;
}

void ConnLib::wait_for_callback(const ConnectionPort& port) {
    // Whoever closes while he holds a lock that the callback wants would wait for ever.
    constexpr int patience = 1000;
    if (!wait_until_left([&] { return port.caller; }, patience))
        conn_error_line("ConnClose(%d): its callback still runs on another thread\n", port.handle);
}

int ConnLib::run_timers() {
    constexpr int most = 1000;  // then the connections get their turn
    const int64_t begin = g_clock64();
    int ran = 0;
    for (int before = -1; before != ran && ran < most && !leaving_;) {
        before = ran;
        const int64_t due = g_clock64();
        const uint64_t armed = timers_.armed();  // what a procedure arms waits for the next round
        while (auto timer = timers_.take(due, armed)) {
            run_timer(*timer);
            ++ran;
            if (leaving_ || (extended_timers_processing_enabled && took_too_long(g_clock64() - begin)))
                return ran;
        }
    }
    return ran;
}

bool ConnLib::took_too_long(int64_t milliseconds) {
    if (milliseconds <= maximum_timers_processing_timeout_msec) return false;
    conn_printf("._%s_timers WARNING: timers processing exceeded maximum timeout %d ms and took %d ms\n",
                trace_time().c_str(), maximum_timers_processing_timeout_msec.load(),
                static_cast<int>(milliseconds));
    return break_timers_processing_loop;
}

void ConnLib::run_timer(ConnTimerQueue::Expired& timer) {
    if (!timer.internal && on_network_thread()) {
        keep(timer);
        return;
    }
    // A procedure that still runs on another thread misses a beat.
    if (timer.periodic && runs_elsewhere(timer.event.id)) return;
    const int64_t begin = extended_timers_processing_enabled ? g_clock64() : 0;
    if (timer.internal) {
        timer.proc(&timer.event);
    } else {
        const bool of_library = timer.name.starts_with('$');
        const auto mine =
            running_.insert(running_.end(), {timer.event.id, std::this_thread::get_id(), !of_library});
        {
            Unlocked gap(lock);
            timer.proc(&timer.event);
        }
        running_.erase(mine);
        lock.notify();
    }
    if (!extended_timers_processing_enabled) return;
    if (const int64_t took = g_clock64() - begin; took > warning_timers_processing_timeout_msec)
        conn_printf("._%s_timer(id=%lx,name='%s') WARNING: long timer procedure %d ms\n",
                    trace_time().c_str(), static_cast<long>(timer.event.id), timer.name.c_str(),
                    static_cast<int>(took));
}

// At least one, then as many as the time allows.
bool ConnLib::run_background_timers() {
    if (background_.empty()) return false;
    const int64_t end = g_clock64() + conn_get_max_bgtimer_timeout();
    do {
        ConnTimerQueue::Expired timer = std::move(background_.front());
        background_.pop_front();
        timer.event.timeStamp = g_clock64();
        run_timer(timer);
    } while (!leaving_ && !background_.empty() && g_clock64() < end);
    return true;
}
