// Which log records stay out of the database: those whose number the option section "db-filter" names, for
// every sender, for one application or for a type of applications.
#pragma once

#include <set>
#include <tuple>

#include "foundation/lists/kvlist.h"
#include "foundation/threads/told_once.h"
#include "logging/log_record.h"

class CGQVFilterManager {
public:
    // Replaces the whole filter. What can't be understood is left out, and told in the log, once.
    void ApplicationOptionsChanged(const TKVList* options);

    bool isMessageDisabled(const TLogMessage& message) const;

private:
    enum TFilterType { FILTER_ANY = 0, FILTER_APPID = 1, FILTER_APPTYPE = 2 };

    bool read(const TKVPair& option);
    void ParseAndSetMessages(TFilterType type, long key, const char* value, const char* option);

    std::set<std::tuple<TFilterType, long, long>> blocked_;  // whose messages, and which number
    quorvane::ToldOnce told_;
};
