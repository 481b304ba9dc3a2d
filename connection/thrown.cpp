/*
 * Runs callbacks of the application and carries what they throw to the end of a poll on the same
 * thread. call_application catches and logs an exception and stores it in a record that each
 * thread has for itself; throw_kept takes it out again and throws it. While keep_exceptions runs
 * its call, has_kept denies that there is one, so the polls inside leave it for later.
 */
#include "connection/thrown.h"

#include <cxxabi.h>

#include <cstdlib>
#include <exception>
#include <memory>
#include <typeinfo>
#include <utility>

#include "connection/of_this_thread.h"
#include "foundation/text/print_hook.h"
#include "foundation/threads/seldom.h"

namespace quorvane {

namespace {

struct Thrown {
    std::exception_ptr first;
    bool is_kept = false;  // for a later poll
};

// The stack no longer shows the place.
void tell_exception() {
    static Seldom times(100);
    const int count = times.happened();
    if (!count) return;
    const std::type_info* const type = abi::__cxa_current_exception_type();
    // The demangled name comes from malloc, hence free. It is null on failure, and the raw name is
    // logged.
    const std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(type->name(), nullptr, nullptr, nullptr), std::free);
    const char* text = "";
    try {
        // Throws the current exception again to reach its text, so this works only from within a
        // catch block.
        throw;
    } catch (const std::exception& exception) {
        text = exception.what();
    } catch (...) {
    }
    comlib_printf(2111, "A callback has thrown %s: %s (%d times)\n", name ? name.get() : type->name(), text, count);
}

}  // namespace

bool call_application(const std::function<void()>& callback) {
    bool has_returned = false;
    Thrown& thrown = of_this_thread<Thrown>();
    Thrown before = std::exchange(thrown, {});  // not for the polls within
    try {
        callback();
        has_returned = true;
    } catch (const abi::__forced_unwind&) {
        // Swallowing this one would make glibc abort the process.
        throw;  // the thread is being cancelled
    } catch (...) {
        if (!thrown.first) thrown.first = std::current_exception();
        tell_exception();
    }
    // An exception from before the callback takes precedence; is_kept comes back with `before`,
    // too.
    if (!before.first) before.first = std::move(thrown.first);
    thrown = std::move(before);
    return has_returned;
}

bool has_kept() {
    const Thrown& thrown = of_this_thread<Thrown>();
    return thrown.first && !thrown.is_kept;
}

void throw_kept() {
    // Emptied before it is thrown, so it comes out once.
    if (has_kept()) std::rethrow_exception(std::exchange(of_this_thread<Thrown>().first, nullptr));
}

void keep_exceptions(const std::function<void()>& call) {
    const struct Kept {
        Thrown& thrown = of_this_thread<Thrown>();
        const bool before = std::exchange(thrown.is_kept, true);
        ~Kept() { thrown.is_kept = before; }  // also when the memory is full
    } here;
    call();
}

}  // namespace quorvane
