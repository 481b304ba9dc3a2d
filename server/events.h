// The server's own log: numbered events, trace lines at three levels, and the events that the server itself
// sends to its subscribers.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "logging/event_number.h"
#include "logging/log_server.h"

// A trace line is written when the level set by the option debug_level is at least its own.
enum TGQVLogTraceLevel : int { TL_NO = 0, TL_HIGH = 1, TL_NORMAL = 2, TL_LOW = 3 };

inline constexpr std::string_view hub_events[] = {
#include "CFGQuorvane.lms.inc"
    ,
#include "common.lms.inc"
};
template <class... Arguments>
using HubEvent = quorvane::EventNumber<hub_events, std::type_identity_t<Arguments>...>;

class CGQVLogSystem : public CGLogServer {
public:
    static CGQVLogSystem* instance();
    static void destroy_instance();  // closes the log; what comes later goes to standard output

    int initialize(const char* appName);
    long configure(const _CfgApplication* app, const TLogCluster* cluster);  // again after each change

    void set_trace_level(TGQVLogTraceLevel level);
    TGQVLogTraceLevel get_trace_level() const { return trace_level_.load(std::memory_order_relaxed); }

    // Both in place of the same of CGLogServer, which take anything.
    template <class... Arguments>
    long message(HubEvent<Arguments...> event, Arguments... arguments) {
        return CGLogServer::message(event, arguments...);
    }
    template <class... Arguments>
    long message_data(HubEvent<Arguments...> event, int length, const void* data, int format,
                      Arguments... arguments) {
        return CGLogServer::message_data(event, length, data, format, arguments...);
    }

    // An event of the server's own for its subscribers; it stays out of the log database. Any thread.
    int QueueLogMessage(int id, const char* text);
    // How they get there; said before other threads start.
    void send_own_events_with(std::function<void(int id, const char* text)> send) { send_ = std::move(send); }

    // A value that an option can't have, and what counts in its place.
    void tell_wrong_option(const std::string& name, const std::string& value, const std::string& taken);

private:
    std::function<void(int id, const char* text)> send_ = [](int, const char*) {};
    std::atomic<TGQVLogTraceLevel> trace_level_ = TL_HIGH;
};

// An own event as the hub message that subscribers get; empty when it can't be packed.
std::string pack_own_event(const CfgApplication& sender, int id, const std::string& text);

inline CGQVLogSystem& events() {
    return *CGQVLogSystem::instance();
}

// Write a line, led by its place in the source. One that is switched off costs a comparison.
#define _traceHigh(...) _traceFrom(TL_HIGH, __VA_ARGS__)
#define _traceNormal(...) _traceFrom(TL_NORMAL, __VA_ARGS__)
#define _traceLow(...) _traceFrom(TL_LOW, __VA_ARGS__)
#define _traceFrom(level, ...)                                       \
    do {                                                             \
        if (CGQVLogSystem::instance()->get_trace_level() >= (level)) \
            _traceFL(__FILE__, __LINE__, __VA_ARGS__);               \
    } while (0)
void _traceFL(const char* file, int line, const char* format, ...) __attribute__((format(printf, 3, 4)));

int kestrinlib_print(int level, char* format, va_list args);  // what the configuration client prints through
