/*
 * Keeps the options of the latest open in one list for the whole process and looks them up by
 * section and key. Each new list replaces the earlier one, even when it is empty. What is kept is
 * also logged, section by section.
 */
#include "workers/framework/access_point.h"

#include "foundation/text/safe.h"
#include "workers/framework/log.h"

namespace {

KVListOwner access_point;

void PrintDAP(TKVList* list, int indent) {
    TKVListInitScanLoop(list);
    while (const TKVPair* pair = TKVListNextPair(list)) {
        const char* key = TKVListKey(pair);
        const int type = TKVListType(pair);
        // Tested before the type, so a matching key hides its value whatever it is, even a whole
        // section.
        if (safe_stristr(key, "password")) {
            dblog("%*s\"%s\" = \"***\"\n", indent, "", key);
        } else if (type == KVTypeInt) {
            dblog("%*s\"%s\" = %d\n", indent, "", key, TKVListIntValue(pair));
        } else if (type == KVTypeString) {
            dblog("%*s\"%s\" = \"%s\"\n", indent, "", key, TKVListStringValue(pair));
        } else if (type == KVTypeList) {
            dblog("%*ssection \"%s\":\n", indent, "", key);
            // Nested sections are printed by recursion, two columns further in.
            PrintDAP(TKVListListValue(pair), indent + 2);
        }
    }
}

}  // namespace

int DGetDBAPOptionInt(const char* key, const char* section) {
    return TKVListGetIntValue(TKVListGetListValue(access_point.get(), section), key);
}

const char* DGetDBAPOptionString(const char* key, const char* section) {
    return TKVListGetStringValue(TKVListGetListValue(access_point.get(), section), key);
}

void keep_access_point(KVListOwner options) {
    access_point = std::move(options);
    dblog("Database Access Point in TKVList%s\n", access_point ? ":" : " is empty.");
    // Logged from the kept list, because `options` has been moved from.
    if (access_point) PrintDAP(access_point.get(), 2);
}
