/*
 * Turns one record into text at the end of the caller's string: a head line, then lines behind a
 * tab for attached data. append_log_lines sets the order of the parts and leaves each to a helper.
 * LogDay::is_over is asked before it, for the records in their order, and its answer comes in as
 * with_date. Host, application, text and attributes pass append_clean, so a line feed in them
 * can't begin a line of its own.
 */
#include "logging/log_lines.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <utility>

#include "foundation/files/clock.h"
#include "foundation/text/safe.h"

namespace quorvane {

namespace {

constexpr int hexadecimal_bytes = 256;

// Fills the buffer from its end: 7 with 3 digits becomes 007, and a longer number is written in
// full. A negative number that was cast to unsigned has ten digits, which still fit.
void append_number(std::string& text, unsigned number, int digits) {
    char buffer[16];
    char* first = std::end(buffer);
    for (; number || digits > 0; number /= 10, digits--) *--first = static_cast<char>('0' + number % 10);
    text.append(first, std::end(buffer));
}

void append_time(std::string& text, const TLogMessage& record, bool utc, bool with_date) {
    struct Second {
        time_t time = 0;
        bool utc = false;
        char date[32] = "";  // 2024-03-01T10:15:30.
    };
    // Records of one second share the formatted date. Each thread has its own, so no lock is
    // needed.
    thread_local Second last;
    const time_t time = log_time(record);
    // An empty date marks that nothing is kept yet; no value of the time could, since a record may
    // carry any.
    if (!last.date[0] || time != last.time || utc != last.utc) {
        tm parts{};
        utc ? g_gmtime(&time, &parts) : g_localtime(&time, &parts);
        strftime(last.date, sizeof last.date, "%Y-%m-%dT%H:%M:%S.", &parts);
        last.time = time;
        last.utc = utc;
    }
    const char* time_of_day = strchr(last.date, 'T') + 1;
    text += with_date ? last.date : time_of_day;
    // Cut, not rounded: 123999 microseconds give 123.
    append_number(text, static_cast<unsigned>(record.usec) / 1000, 3);
}

// Only what is added gets blanked; the tabs and line feeds already in the text are its layout.
void append_clean(std::string& text, const char* added) {
    const size_t start = text.size();
    text += added;
    log_blank_controls(text.data() + start, text.size() - start);
}

void append_attributes(std::string& text, const TLogMessage& record) {
    TLogAttributes* attributes;
    // What isn't a whole block of attributes adds nothing, and the head line stands alone.
    if (logParseAttributes(record.data, record.datalen, &attributes) != 0) return;
    for (int i = 0; i < attributes->count; i++) {
        text += '\t';
        append_clean(text, attributes->attributes[i].name);
        text += " = ";
        append_clean(text, attributes->attributes[i].value);
        text += '\n';
    }
    logDeleteAttributes2(attributes);
}

void append_hexadecimal(std::string& text, const TLogMessage& record) {
    char* dump = nullptr;
    size_t size = 0;
    FILE* stream = open_memstream(&dump, &size);
    if (!stream) return;
    safe_hexdump(stream, record.data,
                 static_cast<unsigned long>(std::min(record.datalen, hexadecimal_bytes)));
    // Only closing the stream makes the buffer complete; it must then be freed here.
    fclose(stream);
    for (const char *line = dump, *end; (end = strchr(line, '\n')); line = end + 1)
        text.append(1, '\t').append(line, end + 1);
    free(dump);
}

}  // namespace

// Within one quarter of an hour the day can't change, so the costly conversion is left out. From
// 23:59 to 00:00 both the quarter and the day change, which gives true. A step back to an earlier
// day counts, too.
bool LogDay::is_over(const TLogMessage& next, bool utc) {
    constexpr time_t quarter = 15 * 60;  // at which midnight comes in all time zones
    const time_t time = log_time(next);
    if (std::exchange(quarter_, time / quarter) == time / quarter) return false;
    tm parts{};
    utc ? g_gmtime(&time, &parts) : g_localtime(&time, &parts);
    const int before = std::exchange(day_, parts.tm_yday);
    return before >= 0 && before != day_;
}

void append_log_lines(std::string& text, const TLogMessage& record, const TLogOptions& options,
                      bool with_date) {
    append_time(text, record, options.utc, options.iso_time || with_date);
    const bool known =
        record.priority >= LOG_MSG_NONE && record.priority < log_nothing;  // others' may not be
    text.append(1, ' ').append(known ? log_level_names[record.priority] : "unknown").append(1, ' ');
    if (options.full_format) {
        append_clean(text, record.hostname);
        text += ' ';
        append_clean(text, record.appname);
        text += " VTRX-";
        append_number(text, static_cast<unsigned>(record.appType), 2);
        text += '-';
    }
    append_number(text, static_cast<unsigned>(record.ID), 5);
    text += ' ';
    append_clean(text, record.text);
    text += '\n';
    if (!record.data || record.datalen <= 0) return;
    if (record.dataFmt == LOG_DATA_FMT_ATTRIBUTES)
        append_attributes(text, record);
    else
        append_hexadecimal(text, record);
}

}  // namespace quorvane
