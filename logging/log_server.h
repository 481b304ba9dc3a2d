// A program's log: numbered events and debug text, written to the outputs that section "log" of the
// application's options names. Any thread may log. An event below the level asked for costs one look-up.
// Others are written a moment later: disconnect() waits for that, also where abort() or _exit() comes next.
//
// The texts and levels of events stand in message files: common.lms has those that the libraries log, and an
// application has a file of its own, with numbers that common.lms doesn't use.
//
//   6F492BE0                                       checksum of all that follows
//   LMS|name|version
//   id[:id to show]|level|name|format[|category]   one event a line; the level is a TLogPriority
//
// Debug events, and those of category 1, never go to a hub.
//
// The format is one of printf, as in CGLogServer::printf, but the text ends at %%, %lld, %zu and the like, of
// which no compiler warns: 64-bit numbers are %ld, and a size_t is %lu.
//
// A file lies in the folder that -lmspath names, else in the working directory. One with a wrong checksum is
// left out, and standard error names the right one. An event without a text is logged by its number, as a
// standard one: a program with alarms brings its events along, which open() takes.
//
// The libraries log through a function that the program supplies: logMessageL, in peers/startup.h.
#pragma once

#include <atomic>
#include <cstdarg>

#include "configuration/cfglib.h"
#include "foundation/containers/GServerT.h"
#include "logging/log_record.h"

using TLogServerHandle = struct TLogServerHandleRecord*;  // null and stale ones are recognised, not followed

// 0, or log_bad_argument for a handle that is none.
int logMessage(TLogServerHandle handle, int id, ...);
int logSetSegmentHeader(TLogServerHandle handle, const char* text);  // no handle: of every log

// Whether the event that the libraries log under this id takes the same kinds of argument as this format.
// Whoever receives an id with a format and arguments from elsewhere asks before logging the event.
bool logFormatFits(int id, const char* format);

class CGLogServer : public GTServer<TLogServerHandle, int> {
public:
    CGLogServer();
    ~CGLogServer() override;

    // Opens the log with the application's name, type and options, its message file and the lowest versions
    // that the common message file and this one must have. A program that brings its events along, in the
    // form of such a file but with any first line, needs no file: that only changes their texts. 0 on
    // success.
    long open(const _CfgApplication* application, const TLogCluster* cluster, const char* messageFile,
              const char* commonVersion, const char* appVersion, const char* events = nullptr);
    // Both give the connection library its options, too.
    long configure(const _CfgApplication* application, const TLogCluster* cluster);
    long reconfigure(const _CfgDeltaApplication* delta);

    TLogServerHandle do_connect() override;
    int do_disconnect() override;

    // Whether records of this priority go anywhere: for callers who would do much for an event that nobody
    // wants.
    bool wants(int priority) const;

    // Without an open log these print to standard output, of a program's own events only the number. What
    // nobody reads there is lost, as it would hold up the program's end.
    virtual long printfV(const char* format, va_list args);
    virtual long printf(const char* format, ...) __attribute__((format(printf, 2, 3)));
    virtual long messageV(int id, va_list args);
    virtual long message(int id, ...);
    virtual long message_dataV(int id, int length, const void* data, int dataFormat, va_list args);
    virtual long message_data(int id, int length, const void* data, int dataFormat, ...);

private:
    std::atomic<TLogServerHandle> log_ = nullptr;  // the one last connected; threads log while it changes
};

int log_multithreaded();
const char* loglib_get_version_info();
