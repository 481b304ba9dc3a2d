#include "server/log_database/options.h"

#include "server/application.h"
#include "server/events.h"

namespace {

constexpr struct {
    const char* name;
    int LogDatabaseOptions::*value;
    int otherwise, lowest, highest;
    bool is_switch;
} settings[] = {
    {"db_storage", &LogDatabaseOptions::db_storage, 0, 0, 1, true},
    {"dbthread", &LogDatabaseOptions::dbthread, 1, 0, 1, true},
    {"db_binding", &LogDatabaseOptions::db_binding, 0, 0, 1, true},
    {"lmid-range", &LogDatabaseOptions::id_range, 2500, 1, 10000, false},
    {"lmid-range-delta", &LogDatabaseOptions::id_range_growth, 10, 0, 200, false},
    {"request_queue_size", &LogDatabaseOptions::request_queue_size, 300, 1, 10000, false},
};

constexpr struct {
    const char* name;
    unsigned long LogDatabaseOptions::*value;
} limits[] = {
    {"log-queue-size", &LogDatabaseOptions::log_queue_size},
    {"log-queue-exp-time", &LogDatabaseOptions::log_queue_exp_time},
    {"log-queue-response", &LogDatabaseOptions::log_queue_response},
};

}  // namespace

LogDatabaseOptions read_log_database_options(const CfgApplication& application) {
    const TKVList* all = application.options;
    LogDatabaseOptions options{};
    for (const auto& setting : settings) {
        int value = setting.is_switch ? CGCfgApplication::GetCfgKVListBool(all, "messages", setting.name)
                                      : CGCfgApplication::GetCfgKVListInt(all, "messages", setting.name);
        if (setting.is_switch && !all) value = 0;
        const bool fits = value >= setting.lowest && value <= setting.highest;
        options.*setting.value = fits ? value : setting.otherwise;
        const char* text = CGCfgApplication::GetCfgKVListStr(all, "messages", setting.name);
        if (text && !fits) events().tell_wrong_option(setting.name, text, std::to_string(setting.otherwise));
    }
    for (const auto& limit : limits)
        options.*limit.value = CGCfgApplication::GetCfgKVListULong(all, "messages", limit.name);
    return options;
}
