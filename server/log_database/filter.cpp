/*
 * Turns an option section into a set of triples (scope, key, message number), and looks records up
 * in it. A change of options empties the set and fills it again: the option's name gives scope and
 * key, its value the numbers. What can't be understood goes to the event log and leaves the rest
 * of the options in force.
 */
#include "server/log_database/filter.h"

#include <strings.h>

#include <cctype>
#include <cstdlib>
#include <cstring>

#include "server/events.h"

void CGQVFilterManager::ApplicationOptionsChanged(const TKVList* options) {
    blocked_.clear();
    told_.next_look();
    const TKVList* section = TKVListGetListValueU(options, "db-filter");
    for (const TKVPair* option = section ? section->list : nullptr; option; option = option->kv_next) {
        // The order matters: read() already adds to the filter, so keys behind a '#' must be
        // sorted out before it, and told_ is asked about unknown keys alone.
        if (option->key[0] == '#' || read(*option) || !told_.is_new(option->key)) continue;
        events().printf("Unknown option key='%s'\n", option->key);
        events().message(4105, option->key);
    }
}

// False for a key that is none.
bool CGQVFilterManager::read(const TKVPair& option) {
    constexpr struct {
        const char* name;
        TFilterType type;
    } kinds[] = {{"block-messages-from-", FILTER_APPID}, {"block-messages-by-", FILTER_APPTYPE}};

    // Without a string, "block-messages" is still a known key that blocks nothing, while the two
    // kinds below count as unknown.
    const char* value = option.type == KVTypeString ? option._value._string_value : nullptr;
    if (strcasecmp(option.key, "block-messages") == 0) {
        ParseAndSetMessages(FILTER_ANY, 0, value, option.key);
        return true;
    }
    for (const auto& [name, type] : kinds) {
        const size_t length = std::strlen(name);
        if (strncasecmp(option.key, name, length) != 0) continue;
        const char* number = option.key + length;
        // Needs a digit right behind the prefix: "block-messages-from-112" gives 112, but
        // "-from-x" and "-from--5" give 0, which is no key.
        const long key = isdigit(static_cast<unsigned char>(*number)) ? std::atol(number) : 0;
        if (key > 0 && value) ParseAndSetMessages(type, key, value, option.key);
        return key > 0 && value;
    }
    return false;
}

void CGQVFilterManager::ParseAndSetMessages(TFilterType type, long key, const char* value,
                                            const char* option) {
    constexpr char separators[] = ",; \t";
    std::string taken;
    bool is_wrong = false;
    for (const char* at = value; at && *(at += std::strspn(at, separators));) {
        if (isdigit(static_cast<unsigned char>(*at))) {
            char* end;
            const long number = std::strtol(at, &end, 10);
            at = end;
            // Zero is passed over without a report.
            if (number == 0) continue;
            events().printf("Add message filter %d,%ld,%ld\n", type, key, number);
            blocked_.insert({type, key, number});
            taken += (taken.empty() ? "" : ",") + std::to_string(number);
            continue;
        }
        is_wrong = true;
        // A letter ends the reading, and what came before it stays: "1001,abc,1002" blocks 1001
        // alone. Other signs cost just their own piece, so "1001,-5,1002" blocks both numbers.
        if (isalpha(static_cast<unsigned char>(*at))) {
            events().printf("Unsupported value='%s' for log filter option '%s' \n", value, option);
            break;
        }
        const size_t length = std::strcspn(at, separators);
        events().printf("Incorrect value for log filter option. Ignoring value ['%s']\n",
                        std::string(at, length).c_str());
        at += length;
    }
    // With the value in the key, a changed but still wrong value is told again. A null value can't
    // get here, as the loop didn't run.
    if (is_wrong && told_.is_new(std::string(option) + '=' + value))
        events().tell_wrong_option(option, value, taken.empty() ? "no number" : taken);
}

bool CGQVFilterManager::isMessageDisabled(const TLogMessage& message) const {
    // The scope is part of the triple, so type 9 and application 9 don't get mixed up.
    return !blocked_.empty() && (blocked_.contains({FILTER_ANY, 0, message.ID}) ||
                                 blocked_.contains({FILTER_APPTYPE, message.appType, message.ID}) ||
                                 blocked_.contains({FILTER_APPID, message.appDBID, message.ID}));
}
