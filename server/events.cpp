/*
 * Connects the server's log to what feeds it: configuration options, the trace macros, and
 * libraries that print through plain functions. These meet in the one CGQVLogSystem, which is made
 * at first use and stays for the life of the process. The trace level is checked in the macros, so
 * _traceFL() writes whatever it is given. pack_own_event() stands apart: it turns an event into a
 * hub message and writes nothing to the log.
 */
#include "server/events.h"

#include <cstring>

#include "foundation/text/timestr.h"
#include "peers/hub_message.h"
#include "peers/startup.h"
#include "server/messages_options.h"

static_assert(quorvane::event_in_both(hub_events[0], hub_events[1]) == 0,
              "two message files have an event of this number");

CGQVLogSystem* CGQVLogSystem::instance() {
    static auto* log = new CGQVLogSystem;  // never destroyed: libraries print until the process ends
    return log;
}

void CGQVLogSystem::destroy_instance() {
    instance()->disconnect();
}

int CGQVLogSystem::initialize(const char* appName) {
    CfgApplication application{};
    application.name = const_cast<char*>(appName);
    application.type = CFGQuorvane;
    open(&application, nullptr, "CFGQuorvane.lms", "7.0.000", "7.0.000", hub_events[0].data());
    return 0;
}

long CGQVLogSystem::configure(const _CfgApplication* app, const TLogCluster* cluster) {
    const long result = CGLogServer::configure(app, cluster);
    if (!app) return result;
    read_messages_options(app->options);  // last, so that the log may take what that says
    // Only a changed option sets the level, so one that was set directly through set_trace_level()
    // isn't undone by an unrelated change.
    const MessagesOptions options = messages_options();
    if (options.has_changed("debug_level"))
        set_trace_level(static_cast<TGQVLogTraceLevel>(options["debug_level"]));
    return result;
}

void CGQVLogSystem::tell_wrong_option(const std::string& name, const std::string& value,
                                      const std::string& taken) {
    message(4106,
            ("Option '" + name + "' can't have the value '" + value + "'; it counts as " + taken).c_str());
}

// `names` is indexed by the level, so it must follow the enum, whose values run from 0 to 3.
// `printf` is the member inherited from the log here, not the C function.
void CGQVLogSystem::set_trace_level(TGQVLogTraceLevel level) {
    constexpr const char* names[] = {"TL_NO", "TL_HIGH", "TL_NORMAL", "TL_LOW"};
    trace_level_ = level;
    printf("Debug level has been set to the value %d (%s)\n", level, names[level]);
}

// Until send_own_events_with() has given a sender, `send_` does nothing: the event goes nowhere,
// and the result is still 0.
int CGQVLogSystem::QueueLogMessage(int id, const char* text) {
    send_(id, text);
    _traceLow("[QueueLogMessage] Message ID %d placed in queue to be send to ODW for Alarm generation\n", id);
    return 0;
}

std::string pack_own_event(const CfgApplication& sender, int id, const std::string& text) {
    const int dbid = static_cast<int>(sender.DBID);
    const timeval now = usectime();
    TLogMessage record{};
    record.length = sizeof record;
    record.timeGenerated = record.timeWritten = now.tv_sec;
    record.usec = static_cast<int>(now.tv_usec);
    record.ID = id;
    record.priority = LOG_MSG_DEBUG;
    record.priorityMask = 1;
    record.appType = sender.type;
    record.appDBID = dbid;
    log_copy_text(record.appname, sender.name ? sender.name : "");
    log_copy_text(record.hostname, "localhost");
    log_copy_text(record.text, text);

    const QVMessageOwner form(qvAllocMessage());
    form->msgType = QVMSG_LOG_RECORD;
    form->msgOrigin = dbid;
    // The flags announce both parts of the key. For DBID 101 and event 4106 the integer part is
    // 101 and the unsigned long part 4106.
    form->msgKey.iFlags = QVKEY_INT | QVKEY_ULONG;
    form->msgKey.iKeyValue = dbid;
    form->msgKey.ulKeyValue = static_cast<unsigned long>(id);
    form->pvData = log_pack_on_heap(record, &form->lDataLength);
    return form->pvData ? pack_hub_message(form.get()) : "";
}

void _traceFL(const char* file, int line, const char* format, ...) {
    // Keeps the file name only: "server/events.cpp" becomes "events.cpp", and a path without a
    // slash stays whole.
    const char* name = std::strrchr(file, '/');
    events().printf("[%s:%d] ", name ? name + 1 : file, line);
    va_list args;
    va_start(args, format);
    events().printfV(format, args);
    va_end(args);
}

int kestrinlib_print(int, char* format, va_list args) {
    events().printfV(format, args);
    return 0;
}

extern "C" int logprintfL(const char* format, ...) {
    va_list args;
    va_start(args, format);
    events().printfV(format, args);
    va_end(args);
    return 0;
}

// The arguments must fit the event's text: a va_list carries no types, so this way lacks the typed
// event number that message() takes.
extern "C" int logMessageL(int id, ...) {
    va_list args;
    va_start(args, id);
    events().messageV(id, args);
    va_end(args);
    return 0;
}
