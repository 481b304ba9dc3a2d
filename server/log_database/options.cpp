#include "server/log_database/options.h"

#include <strings.h>

#include <algorithm>
#include <charconv>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

#include "foundation/threads/told_once.h"
#include "server/application.h"
#include "server/events.h"

using quorvane::ToldOnce;

namespace {

constexpr long any = std::numeric_limits<long>::max();
constexpr struct Setting {
    const char* name;
    long LogDatabaseOptions::*value;
    long lowest, highest;
    bool is_switch = false;
    bool is_kept = false;  // when it is gone
} settings[] = {
    {"db_storage", &LogDatabaseOptions::db_storage, 0, 1, true, true},
    {"dbthread", &LogDatabaseOptions::dbthread, 0, 1, true},
    {"db_binding", &LogDatabaseOptions::db_binding, 0, 1, true},
    {"lmid-range", &LogDatabaseOptions::id_range, 1, 10000},
    {"lmid-range-delta", &LogDatabaseOptions::id_range_growth, 0, 200},
    {"log-queue-size", &LogDatabaseOptions::log_queue_size, 0, any},
    {"log-queue-exp-time", &LogDatabaseOptions::log_queue_exp_time, 0, any},
    {"log-queue-response", &LogDatabaseOptions::log_queue_response, 0, any},
};

constexpr const char* switches[][2] = {{"off", "on"}, {"false", "true"}, {"0", "1"},
                                       {"no", "yes"}, {"f", "t"},        {"n", "y"}};

std::optional<long> read(const Setting& setting, std::string_view text) {
    if (setting.is_switch) {
        for (const auto& words : switches)
            for (const int value : {0, 1})
                if (strcasecmp(text.data(), words[value]) == 0) return value;
        return std::nullopt;
    }
    long value;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return value;
}

}  // namespace

LogDatabaseOptions read_log_database_options(const CfgApplication& application,
                                             const LogDatabaseOptions& before) {
    static ToldOnce told;
    told.next_look();
    LogDatabaseOptions options;
    for (const Setting& setting : settings) {
        long& option = options.*setting.value;
        const char* text = CGCfgApplication::GetCfgKVListStr(application.options, "messages", setting.name);
        if (!text) {
            if (setting.is_kept) option = before.*setting.value;
            if (setting.is_kept && option == 1 && told.is_new(setting.name)) events().message(11020);
            continue;
        }
        const std::optional<long> value = read(setting, text);
        const bool fits = value && *value >= setting.lowest && *value <= setting.highest;
        if (fits) option = *value;
        if (!value) option = before.*setting.value;
        if (!fits && told.is_new(std::string(setting.name) + '=' + text))
            events().tell_wrong_option(setting.name, text,
                                       option == LogDatabaseOptions::undecided ? "neither on nor off"
                                       : setting.is_switch                     ? switches[0][option == 1]
                                                                               : std::to_string(option));
    }
    return options;
}

std::vector<std::string_view> log_database_option_names() {
    std::vector<std::string_view> names;
    for (const Setting& setting : settings) names.push_back(setting.name);
    return names;
}
