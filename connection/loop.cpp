/*
 * Gives a thread an event loop on the connection library and lets other threads hand it work. post
 * adds to posted_ under lock_ and wakes the loop through an eventfd that the library watches as a
 * connection; poll then leaves ConnPoll and runs the whole list outside the lock. is_awake_ spares
 * the write while a wake-up is pending. Timers call their work from the library's polls. On a
 * thread of its own the loop goes through open, polls and close, which does the remaining work
 * before the instance is let go.
 */
#include "connection/loop.h"

#include <pthread.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <future>
#include <system_error>
#include <utility>

#include "connection/core/engine.h"
#include "connection/thrown.h"
#include "foundation/text/print_hook.h"

namespace quorvane {

using namespace std::chrono_literals;

namespace {
thread_local Loop* current_loop = nullptr;
}

// ---- timers ---------------------------------------------------------------------------------------------

struct Timer::State : std::enable_shared_from_this<State> {
    std::function<void()> work;
    bool is_periodic;
    CONN_HTIMER* handle = nullptr;
};

Timer::Timer(int milliseconds, int kind, std::function<void()> work) : state_(std::make_shared<State>()) {
    state_->work = std::move(work);
    state_->is_periodic = kind != 0;
    CONN_CREATE create{};
    create.flags = kind | CONN_TIMER_QUIET;
    create.cookie = state_.get();
    const auto fire = [](CONN_EVENT* event) {
        const auto state =
            static_cast<State*>(event->cookie)->shared_from_this();  // it may end its own timer
        // A single shot is over once it fires. Clearing the handle before the work makes
        // is_running() false in there, and keeps stop() from deleting the timer again.
        if (!state->is_periodic) state->handle = nullptr;
        state->work();
        return 0;
    };
    ConnCreateTimer(&create, fire, milliseconds, &state_->handle);
}

Timer& Timer::operator=(Timer&& other) noexcept {
    // Ends the old timer first: its cookie is a bare pointer to the State that the next line may
    // free.
    stop();
    state_ = std::move(other.state_);
    return *this;
}

void Timer::stop() {
    if (state_ && state_->handle) ConnDeleteTimer(&state_->handle);
    state_.reset();
}

bool Timer::is_running() const {
    return state_ && state_->handle;
}

Timer Loop::every(int milliseconds, std::function<void()> work) {
    return Timer(milliseconds, CONN_TIMER_FIXED_DELAY, std::move(work));
}

Timer Loop::after(int milliseconds, std::function<void()> work) {
    return Timer(milliseconds, 0, std::move(work));
}

// ---- the loop's thread ----------------------------------------------------------------------------------

Loop::Loop() {
    if (open()) return;
    // open has set this even though it failed, and no destructor runs after a constructor that
    // throws.
    current_loop = nullptr;
    throw std::system_error(EMFILE, std::generic_category(), "network loop");
}

Loop::Loop(const char* name, std::function<void()> serve) {
    thread_ = std::thread([this, name = std::string(name), serve = std::move(serve)] {
        // Linux takes 15 characters and a zero at most, and refuses a longer name.
        pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
        wait_for_descriptors(name);
        do_posted();  // what it is told first may be to end
        if (serve) serve();
        while (!is_ending_) poll(3'600'000);
        close();
    });
}

Loop::~Loop() {
    if (thread_.joinable()) {
        // The flag is set before the wake-up, so that the thread finds it when its poll returns.
        is_ending_ = true;
        wake();
        thread_.join();
    } else {
        close();
    }
    ::close(wake_fd_);
}

Loop* Loop::current() {
    return current_loop;
}

bool Loop::open() {
    owner_ = std::this_thread::get_id();
    current_loop = this;
    // An instance that the thread already has is shared; only one started here is ended by close.
    if (!ConnThreadHasInstance())
        owns_instance_ = ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr) == CONN_SUCCESS;
    wake_fd_ = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
    CONN_CREATE create{};
    create.cookie = this;
    const auto on_event = [](CONN_EVENT* event) {
        if (event->event != CONN_EVENT_INPUT) return 0;
        auto* loop = static_cast<Loop*>(event->cookie);
        uint64_t count;
        // In this order: a wake-up between the two finds the loop about to look anyway.
        if (read(loop->wake_fd_, &count, sizeof count) < 0) return 0;
        loop->is_awake_ = false;
        return 0;
    };
    if (ConnThreadHasInstance() &&
        ConnCreateConnection(&create, on_event, wake_fd_, 1, 0, &wake_handle_) == CONN_SUCCESS) {
        // Until now wake() wrote nothing, as is_awake_ began as true. What a new thread's loop was
        // given meanwhile is done by the do_posted that follows the wait.
        is_awake_ = false;
        return true;
    }
    // Undoes each step, so that wait_for_descriptors can call open again from the start.
    if (std::exchange(owns_instance_, false)) ConnCleanup(nullptr);
    ::close(std::exchange(wake_fd_, -1));
    return false;
}

void Loop::wait_for_descriptors(const std::string& name) {
    for (bool is_told = false; !open() && !is_ending_; std::this_thread::sleep_for(100ms))
        if (!std::exchange(is_told, true))
            comlib_printf(2107, "Connections have to wait: %s (%d times)\n",
                          (name + ": " + std::strerror(EMFILE)).c_str(), 1);
}

// Posted work may post more, so the list is looked at until it stays empty. The handle is closed
// while its instance still exists.
void Loop::close() {
    while (has_work()) do_posted();
    if (wake_handle_) ConnClose(wake_handle_, 0);
    if (owns_instance_) ConnCleanup(nullptr);
    current_loop = nullptr;
}

void Loop::poll(int milliseconds) {
    // A poll made from a callback or from posted work counts 2 here, and the tests for 1 below
    // leave posted work to the outermost poll.
    const struct Deeper {
        int& depth;
        explicit Deeper(int& depth) : depth(++depth) {}
        ~Deeper() { --depth; }  // also when the memory is full, and the application goes on
    } here(depth_);
    // An exception kept from before is thrown at the end, so there must be no wait ahead of it.
    if (has_kept()) milliseconds = 0;
    keep_exceptions([&] {
        // The wake-up for what waits may have ended a wait elsewhere, such as one for an answer of Kestrin.
        if (depth_ == 1 && has_work()) milliseconds = 0;
        // Sleeps 100 milliseconds at most, so posted work is still found soon. A negative time
        // turns into a large unsigned number and so gives 100 as well.
        if (!wake_handle_)  // and so nothing that would end a long wait
            std::this_thread::sleep_for(std::min(static_cast<unsigned>(milliseconds), 100u) * 1ms);
        else if (ConnPoll(CONN_POLL_ALL, milliseconds, nullptr) == CONN_ERROR_INIT)
            wake_handle_ = nullptr;  // another thread has ended the instance
        if (depth_ == 1) do_posted();
    });
    throw_kept();
}

bool Loop::is_polling() const {
    return depth_ > 0 || Entered::by_this_thread > 0;
}

bool Loop::has_work() {
    const std::lock_guard guard(lock_);
    return !posted_.empty();
}

void Loop::do_posted() {
    std::vector<std::function<void()>> now;
    {
        const std::lock_guard guard(lock_);
        // Taken out as a whole and run without the lock, because the work may call post, which
        // locks it again. What is added meanwhile waits for the next round.
        now.swap(posted_);
    }
    for (const auto& work : now) call_application(work);
}

// ---- the way in -----------------------------------------------------------------------------------------

void Loop::post(std::function<void()> work) {
    {
        const std::lock_guard guard(lock_);
        posted_.push_back(std::move(work));
    }
    wake();
}

void Loop::call(const std::function<void()>& work) {
    // Posted from its own thread, the work would wait for a poll which that thread, blocked in
    // get(), never reaches.
    if (std::this_thread::get_id() == owner_) return work();
    // Carries an exception from the work to get(), which throws it here. The references stay good,
    // as this function doesn't return before the task has run.
    std::packaged_task<void()> task(work);
    post([&] { task(); });
    task.get_future().get();
}

void Loop::wake() {
    constexpr uint64_t one = 1;
    // Only the caller that changes false to true writes: ten posts before the loop reads cost one
    // write.
    if (is_awake_.exchange(true)) return;
    [[maybe_unused]] const auto written = write(wake_fd_, &one, sizeof one);
}

}  // namespace quorvane
