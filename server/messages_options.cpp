/*
 * Turns the texts of section "messages" into numbers and keeps the latest set for all threads.
 * Each value remembers the text it came from, so a new reading touches only options whose text is
 * different, and faults are told once rather than at every reading. What a missing or wrong text
 * does depends on the row: its own fallback, its default, or no change.
 */
#include "server/messages_options.h"

#include <algorithm>
#include <charconv>
#include <mutex>
#include <system_error>
#include <utility>

#include "foundation/text/safe.h"
#include "server/application.h"
#include "server/events.h"

using quorvane::Option;

namespace {

bool is_switch(const Option& option) {
    return option.form == quorvane::on_or_off;
}

// Nothing when the text can't be read. The function for switches gets no length, so the text must
// end with a zero; it answers 0 for on, which becomes 1 here.
std::optional<long> value_of(const Option& option, std::string_view text) {
    if (is_switch(option)) {
        const int answer = TKVListGetBooleanU(text.data());
        return answer < 0 ? std::nullopt : std::optional<long>(answer == 0);
    }
    long value;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // The whole text must be a number: "10k" stops at the k and is refused, not taken as 10.
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return value;
}

// A default is taken without a check, so each one in the rows must be readable.
long default_of(const Option& option) {
    return option.by_default ? *value_of(option, option.by_default) : MessagesOptions::undecided;
}

std::string shown(const Option& option, long value) {
    if (!is_switch(option)) return std::to_string(value);
    return value == MessagesOptions::undecided ? "neither on nor off" : value ? "on" : "off";
}

std::mutex lock;
MessagesOptions last_read;

}  // namespace

MessagesOptions::MessagesOptions() {
    std::transform(rows.begin(), rows.end(), values_.begin(),
                   [](const MessagesOption& row) { return Value{default_of(row.option)}; });
}

void MessagesOptions::read(const TKVList* options) {
    for (size_t i = 0; i < rows.size(); i++) {
        const auto& [option, renews_database, when_wrong, when_removed] = rows[i];
        const char* text = CGCfgApplication::GetCfgKVListStr(options, "messages", option.name);
        const auto now = text ? std::optional<std::string>(text) : std::nullopt;
        Value& value = values_[i];
        // The exchange stores the new text and gives the old one for the comparison. Going from
        // "on" to "yes" therefore counts as new, although the number stays 1.
        value.is_new = std::exchange(value.text, now) != now;
        if (!value.is_new) continue;
        if (!text) {
            // Only who says "off" wants to lose the log records that wait.
            if (option.by_default)
                value.number = when_removed.value_or(default_of(option));
            else if (value.number == 1)
                events().message(11020);
            continue;
        }
        const std::optional<long> number = value_of(option, text);
        if (number && *number >= option.lowest && *number <= option.highest) {
            value.number = *number;
            continue;
        }
        // For lmid-range, 20000 is a number out of range and gives the default 2500, while "abc"
        // is none and leaves the value as it was.
        value.number = when_wrong.value_or(number ? default_of(option) : value.number);
        events().tell_wrong_option(option.name, text, shown(option, value.number));
    }
}

std::string MessagesOptions::listed() const {
    std::string lines;
    // Undecided is -1 inside and is listed as 0.
    for (size_t i = 0; i < rows.size(); i++)
        lines += std::string("\t") + rows[i].option.name + '=' +
                 std::to_string(std::max(values_[i].number, 0L)) + '\n';
    return lines;
}

// The defaults give " -1 0 1 0 2500 10". Undecided storage stays -1 here, so it differs from
// storage that is off.
std::string MessagesOptions::for_connection() const {
    std::string values;
    for (size_t i = 0; i < rows.size(); i++)
        if (rows[i].renews_database) values += ' ' + std::to_string(values_[i].number);
    return values;
}

MessagesOptions messages_options() {
    const std::lock_guard guard(lock);
    return last_read;
}

// The copy carries the old texts along, which the comparison needs. It is read without the lock,
// so other threads get the former values meanwhile; two calls at once could lose one result, hence
// a single thread.
void read_messages_options(const TKVList* options) {
    MessagesOptions now = messages_options();
    now.read(options);
    const std::lock_guard guard(lock);
    last_read = std::move(now);
}
