/*
 * Turns message files into the table of numbered events and decides what may replace an event that
 * is already there. A file passes through load(), which compares its checksum, then add(), which
 * checks the head and the version, then add_event() for each line. Callers pass arguments without
 * seeing the text, so a new text must take the same kinds of arguments as the present one. Files
 * and lines that are turned down go to refuse(), which either leaves the known events alone or
 * gives them a text without arguments.
 */
#include "logging/catalogue.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <optional>
#include <system_error>
#include <vector>

#include "foundation/files/files.h"
#include "foundation/files/whole_file.h"
#include "foundation/text/gprintf.h"
#include "foundation/text/names.h"
#include "foundation/text/safe.h"
#include "logging/event_number.h"
#include "logging/log_record.h"
#include "logging/trouble.h"

namespace quorvane {

namespace {

constexpr size_t checksum_digits = 8;

// Moves `rest` behind the line and drops a carriage return, so files with either kind of line end
// read alike.
std::string_view next_line(std::string_view& rest) {
    std::string_view line = take_line(rest);
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

// There is one field more than separators: "a||b" gives "a", "" and "b", and an empty line gives
// one empty field, so front and back exist. The fields point into `line` and last only as long as
// its text.
std::vector<std::string_view> split(std::string_view line, char separator) {
    std::vector<std::string_view> fields;
    for (size_t end; (end = line.find(separator)) != line.npos; line.remove_prefix(end + 1))
        fields.push_back(line.substr(0, end));
    fields.push_back(line);
    return fields;
}

// The whole text must be a number from 0 up that fits an int: "", "12x", "-1" and an overflow all
// give nullopt.
std::optional<int> number(std::string_view text) {
    int value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size() || value < 0) return std::nullopt;
    return value;
}

// The print engine ends a text at a conversion that it doesn't know, "%%" included.
bool prints_whole(const char* format) {
    FMTINFO arguments;
    parse_printf(&arguments, format);
    return std::find(arguments.spec, arguments.spec + arguments.count, SP_UNKNOWN) ==
           arguments.spec + arguments.count;
}

}  // namespace

// Compares kinds and count of the arguments, not the wording: "%lu: %d did not reach all of %d"
// can stand in for "Message %lu, type %d, from client %d".
bool LogEvent::takes_arguments_of(const char* other_format) const {
    FMTINFO own, other;
    parse_printf(&own, format.c_str());
    parse_printf(&other, other_format);
    return std::equal(own.spec, own.spec + own.count, other.spec, other.spec + other.count);
}

const LogCatalogue& LogCatalogue::built_in() {
    static const LogCatalogue& catalogue = *[] {  // never destroyed: static objects log, too
        auto* const events = new LogCatalogue;
        events->add(common_events[0], "built-in catalogue", nullptr);
        return events;
    }();
    return catalogue;
}

void LogCatalogue::load(const std::string& file, const char* lowest_version, RefusedEvent refused) {
    const auto content = read_whole_file(file);
    // An unreadable file changes nothing, whatever `refused` says, since no line of it is known.
    if (!content) {
        tell_log_trouble("%s cannot be read", file.c_str());
        return;
    }
    char checksum[checksum_digits + 1];
    // Padded to eight digits, as the file has them: 0x1A2B becomes 00001A2B.
    std::snprintf(checksum, sizeof checksum, "%08X", fget_crc(file.c_str(), checksum_digits));
    if (!same_name(std::string_view(*content).substr(0, checksum_digits), checksum)) {
        tell_log_trouble("%s is ignored: it begins with %.8s, but its checksum is %s", file.c_str(),
                         content->c_str(), checksum);
        return refuse(*content, refused);
    }
    add(*content, file, lowest_version, refused);
}

void LogCatalogue::add(std::string_view content, const std::string& file, const char* lowest_version,
                       RefusedEvent refused) {
    // The checksum line is dropped unread. load() has compared it already, and texts that are
    // compiled in come here without that check.
    next_line(content);
    const auto head = split(next_line(content), '|');
    if (head.size() != 3 || head[0] != "LMS") {
        tell_log_trouble("%s is ignored: its second line is not LMS|name|version", file.c_str());
        return refuse(content, refused);
    }
    // A copy, because the field points into the middle of the content and cmp_versions needs a
    // text that ends.
    const std::string version(head[2]);
    if (lowest_version && cmp_versions(version.c_str(), lowest_version) < 0) {
        tell_log_trouble("%s is ignored: its version is %s, and %s is needed", file.c_str(), version.c_str(),
                         lowest_version);
        return refuse(content, refused);
    }
    // Two lines are gone, so counting starts at 3. Empty lines are skipped but still counted,
    // which keeps the numbers in the messages right.
    for (int line_number = 3; !content.empty(); line_number++) {
        const std::string_view line = next_line(content);
        if (line.empty()) continue;
        if (const char* wrong = add_event(line)) {
            tell_log_trouble("%s, line %d is ignored: %s", file.c_str(), line_number, wrong);
            refuse(line, refused);
        }
    }
}

void LogCatalogue::refuse(std::string_view lines, RefusedEvent refused) {
    if (refused == RefusedEvent::keeps_text) return;
    while (!lines.empty()) {
        const std::string_view line = next_line(lines);
        const auto id = number(line.substr(0, line.find_first_of("|:")));
        // Only events that are known already are changed. A refused line for a new number leaves
        // that number unknown.
        const auto event = id ? events_.find(*id) : events_.end();
        if (event == events_.end()) continue;
        event->second.id = *id;
        // Raises the level to error at least: 2 becomes 4, while an alarm, 5, stays.
        event->second.priority = std::max<int>(event->second.priority, LOG_MSG_ERROR);
        event->second.format = "Event " + std::to_string(*id) + ", whose text was refused";
    }
}

// Returns null when the event was taken. The table is touched only in the last step, so a refused
// line leaves the present event as it was.
const char* LogCatalogue::add_event(std::string_view line) {
    const auto fields = split(line, '|');
    if (fields.size() != 4 && fields.size() != 5) return "it is not id|level|name|format or ...|category";
    const auto ids = split(fields[0], ':');
    // "90001:4524" is kept under 90001 and shown as 4524. Without a colon, front and back are the
    // same field and both numbers agree.
    const auto id = number(ids[0]), shown = number(ids.back()), priority = number(fields[1]);
    // A missing category is 0, but one that is there and is no number refuses the line.
    const auto category = fields.size() == 5 ? number(fields[4]) : 0;
    if (!id || !shown || ids.size() > 2 || !priority || !category) return "a number is missing";
    if (*priority < LOG_MSG_DEBUG || *priority > LOG_MSG_ALARM) return "its level is not from 1 to 5";

    LogEvent event{*shown, *priority, *category, std::string(fields[3])};
    if (!prints_whole(event.format.c_str())) return "its format has a conversion that the log does not know";
    // The present event may also come from an earlier line of the same file, so repeated numbers
    // must agree in their arguments, and the last one stays.
    if (const LogEvent* present = find(*id)) {
        if (!present->takes_arguments_of(event.format.c_str()))
            return "its format takes other arguments than the event has";
        // A file can make an event local but cannot undo it.
        if (present->category == log_category_local) event.category = log_category_local;
    }
    events_.insert_or_assign(*id, std::move(event));
    return nullptr;
}

}  // namespace quorvane
