/*
 * Makes the options of a log from the command line, section "log" and the defaults. The table of
 * settings pairs each option with a function that reads its value into TLogOptions.
 * read_log_options goes through the table and offers each function the sources in turn until it
 * takes one. A refused value leaves a sentence in the faults, and the next source has its chance.
 */
#include "logging/log_options.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <string_view>
#include <system_error>

#include "foundation/memory/allocator.h"
#include "foundation/text/names.h"
#include "foundation/text/safe.h"

namespace quorvane {

// The place of a name is its priority, so the order must follow the numbers of the levels.
const char* const log_level_names[log_nothing] = {"none",        "debug",    "trace",
                                                  "interaction", "standard", "alarm"};

namespace {

std::string_view trim(std::string_view text) {
    while (text.starts_with(' ')) text.remove_prefix(1);
    while (text.ends_with(' ')) text.remove_suffix(1);
    return text;
}

// The number above 0 before `unit`; 0 when the text is something else.
uint32_t amount(std::string_view text, std::string_view unit) {
    // The whole rest must be the unit: "10 MB" gives 10 for MB, but "1KB2" gives 0 for KB. A minus
    // sign or a number beyond 32 bits is an error for from_chars and gives 0 as well.
    uint32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    const bool fits = error == std::errc() && same_name(trim(text.substr(end - text.data())), unit);
    return fits ? value : 0;
}

bool take_verbose(TLogOptions& options, std::string_view value) {
    const auto* level = std::find_if(std::begin(log_level_names), std::end(log_level_names),
                                     [value](const char* name) { return same_name(value, name); });
    if (level == std::end(log_level_names)) return false;
    // "none" stands at place 0, but as a lowest level 0 would let all records through; hence the
    // level above alarm.
    options.verbose = level == log_level_names ? log_nothing : static_cast<int>(level - log_level_names);
    return true;
}

constexpr char outputs[] = "stdout, stderr, network or a file, separated by commas";

template <int level>
bool take_outputs(TLogOptions& options, std::string_view value) {
    while (!value.empty()) {
        const std::string_view word = trim(value.substr(0, value.find(',')));
        // Removes the word and its comma. Without a comma find() gives the largest number, and the
        // minimum then removes all that is left. The loop's condition keeps size() - 1 from
        // wrapping.
        value.remove_prefix(std::min(value.find(','), value.size() - 1) + 1);
        std::string name(word);
        // One spelling for the known names, as they are keys of the map and TLogOutput::make
        // compares them exactly. Paths keep their case.
        for (const char* known : {"stdout", "stderr", "network"})
            if (same_name(word, known)) name = known;
        if (name.empty()) continue;
        // A new name gets this level, a known one the lower of both: a file under both "alarm" and
        // "trace" gets everything from trace on.
        int& lowest = options.outputs.try_emplace(name, level).first->second;
        lowest = std::min(lowest, level);
    }
    return true;
}

// Both fields are set at each call, so a refused value leaves nothing behind: "3hr" gives 3 hours
// and size 0. "0 MB" is refused, as only "off" may mean zero.
bool take_segment(TLogOptions& options, std::string_view value) {
    options.segment_hours = amount(value, "hr");
    // Widened before the shift: 5000 MB are 5242880000 bytes, more than 32 bits hold.
    options.segment_size = std::max(uint64_t{amount(value, "KB")} << 10, uint64_t{amount(value, "MB")} << 20);
    return options.segment_hours || options.segment_size || same_name(value, "off");
}

// A bare number counts files, one with "days" counts days; the other field becomes 0.
bool take_expire(TLogOptions& options, std::string_view value) {
    options.expire_files = amount(value, "");
    options.expire_days = amount(value, "days");
    return options.expire_files || options.expire_days || same_name(value, "off");
}

bool take_buffering(TLogOptions& options, std::string_view value) {
    const int answer = TKVListGetBooleanU(std::string(value).c_str());
    // 0 is yes, above 0 is no, and below 0 the word is unknown and refused.
    options.buffering = answer == 0;
    return answer >= 0;
}

bool take_spool(TLogOptions& options, std::string_view value) {
    options.spool = value;
    return true;
}

// Between two words.
bool take_choice(bool& choice, std::string_view value, const char* off, const char* on) {
    // An empty value is taken as `off`.
    choice = same_name(value, on);
    return choice || value.empty() || same_name(value, off);
}

// An option without a default is passed over when neither source gives a value.
constexpr struct {
    Option option;
    bool (*take)(TLogOptions& options, std::string_view value);  // false: a bad value
} settings[] = {
    {{"verbose", "debug, trace, interaction, standard, alarm or none", "standard"}, take_verbose},
    {{"debug", outputs}, take_outputs<LOG_MSG_DEBUG>},
    {{"trace", outputs}, take_outputs<LOG_MSG_INFORMATION>},
    {{"interaction", outputs}, take_outputs<LOG_MSG_INTERACTION>},
    {{"standard", outputs}, take_outputs<LOG_MSG_ERROR>},
    {{"alarm", outputs}, take_outputs<LOG_MSG_ALARM>},
    {{"segment", "off, or a number with KB, MB or hr", "off"}, take_segment},
    {{"expire", "off, a number of segments, or a number with days", "off"}, take_expire},
    {{"buffering", on_or_off, "off"}, take_buffering},
    {{"spool", "a folder"}, take_spool},
    {{"time-format", "time or iso", "time"},
     [](auto& options, auto value) { return take_choice(options.iso_time, value, "time", "iso"); }},
    {{"time-convert", "local or utc", "local"},
     [](auto& options, auto value) { return take_choice(options.utc, value, "local", "utc"); }},
    {{"message-format", "short or full", "short"},
     [](auto& options, auto value) { return take_choice(options.full_format, value, "short", "full"); }},
};

const char* command_line_value(const char* name, int argc, char** argv) {
    const std::string word = std::string("-log-") + name;
    // A word that begins with '-' is the next option and no value, so "-log-alarm -x" gives
    // nothing. The last word has no value either.
    for (int i = 1; i + 1 < argc; i++)
        if (tstrcasecmp(argv[i], word.c_str()) == 0 && argv[i + 1][0] != '-') return argv[i + 1];
    return nullptr;
}

// A value that isn't a string counts as absent and makes no fault.
const char* section_value(const char* name, const TKVList* section) {
    const TKVPair* pair = section ? TKVListGetPairIC(section, name) : nullptr;
    return pair && TKVListType(pair) == KVTypeString ? TKVListStringValue(pair) : nullptr;
}

}  // namespace

TLogOptions read_log_options(const TKVList* application_options, int argc, char** argv) {
    const TKVPair* log = application_options ? TKVListGetPairIC(application_options, "log") : nullptr;
    const TKVList* section = log && TKVListType(log) == KVTypeList ? TKVListListValue(log) : nullptr;
    TLogOptions options;
    // With "-log-segment 1KB2" and "10" in the section both are refused, which makes two faults,
    // and then "off" is taken. Once a value is taken, the later sources aren't looked at.
    for (const auto& [option, take] : settings)
        for (const char* value : {command_line_value(option.name, argc, argv),
                                  section_value(option.name, section), option.by_default}) {
            if (!value) continue;
            if (take(options, trim(value))) break;
            options.faults.push_back(std::string("Option '") + option.name + "' can't have the value '" +
                                     value + "', it can be " + option.form);
        }
    // This output takes every level from debug on, which leaves the choice to verbose.
    if (options.outputs.empty()) options.outputs["stdout"] = LOG_MSG_DEBUG;
    return options;
}

std::vector<Option> all_log_options() {
    std::vector<Option> all;
    for (const auto& setting : settings) all.push_back(setting.option);
    return all;
}

}  // namespace quorvane
