/*
 * Turns the texts of section "messages" into numbers, in an array that runs parallel to the table
 * messages_options. The constructor fills it with defaults, and each later read() works on what
 * the one before left, so an unreadable text can keep its old value. Two texts are made from the
 * array: one for people, one whose change shows that the connection needs renewal.
 */
#include "server/log_database/options.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <system_error>

#include "foundation/text/safe.h"
#include "foundation/threads/told_once.h"
#include "server/application.h"
#include "server/events.h"

using quorvane::Option;
using quorvane::ToldOnce;

namespace {

bool is_switch(const Option& option) {
    return option.form == quorvane::on_or_off;
}

// Nothing when the text can't be read. It must end in a null character, as the switch branch
// passes on only its pointer.
std::optional<long> value_of(const Option& option, std::string_view text) {
    if (is_switch(option)) {
        const int answer = TKVListGetBooleanU(text.data());
        // Zero is the answer for "on", so it becomes 1, and a positive one becomes 0.
        return answer < 0 ? std::nullopt : std::optional<long>(answer == 0);
    }
    long value;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // The whole text must be a number: "10k" stops at the k, and one too big for a long is an
    // error.
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return value;
}

long default_of(const Option& option) {
    // Dereferenced unchecked, so each default in the table has to be readable.
    return option.by_default ? *value_of(option, option.by_default) : LogDatabaseOptions::undecided;
}

std::string shown(const Option& option, long value) {
    if (!is_switch(option)) return std::to_string(value);
    return value == LogDatabaseOptions::undecided ? "neither on nor off" : value ? "on" : "off";
}

}  // namespace

LogDatabaseOptions::LogDatabaseOptions() {
    std::transform(messages_options.begin(), messages_options.end(), values_.begin(), default_of);
}

void LogDatabaseOptions::read(const CfgApplication& application) {
    static ToldOnce told;
    told.next_look();
    for (size_t i = 0; i < values_.size(); i++) {
        const Option& option = messages_options[i];
        const char* text = CGCfgApplication::GetCfgKVListStr(application.options, "messages", option.name);
        if (!text) {
            if (option.by_default)
                values_[i] = default_of(option);
            else if (values_[i] == 1 && told.is_new(option.name))
                events().message(11020);
            continue;
        }
        const std::optional<long> value = value_of(option, text);
        const bool fits = value && *value >= option.lowest && *value <= option.highest;
        // A readable -5 for log-queue-exp-time gives its default 0, while "10k" leaves the old
        // value.
        if (value) values_[i] = fits ? *value : default_of(option);
        if (!fits && told.is_new(std::string(option.name) + '=' + text))
            events().tell_wrong_option(option.name, text, shown(option, values_[i]));
    }
}

std::string LogDatabaseOptions::listed() const {
    std::string lines;
    for (size_t i = 0; i < values_.size(); i++)
        lines += std::string("\t") + messages_options[i].name + '=' +
                 std::to_string(std::max(values_[i], 0L)) + '\n';
    return lines;
}

std::string LogDatabaseOptions::for_connection() const {
    std::string values;
    for (size_t i = 0; i < values_.size(); i++)
        if (messages_options[i].renews_database) values += ' ' + std::to_string(values_[i]);
    return values;
}
