#include "server/application.h"

#include <strings.h>

#include <cstdlib>

#include "foundation/containers/support_list.h"
#include "foundation/lists/kvlist.h"
#include "foundation/lists/print_filter.h"
#include "foundation/text/safe.h"
#include "server/events.h"

using quorvane::PrintRules;

int port_number(const char* text) {
    return text ? std::atoi(text) : 0;
}

CfgConnInfo* connection_to(const CfgApplication* application, unsigned long server) {
    const LIST* connections = application ? application->appServerDBIDs : nullptr;
    for (const NODE* node = connections ? connections->pNodeHead : nullptr; node; node = node->pNodeNext) {
        auto* connection = static_cast<CfgConnInfo*>(node->pObject);
        if (connection->appServerDBID == server) return connection;
    }
    return nullptr;
}

const char* CGCfgApplication::GetCfgKVListStr(const TKVList* list, const char* section, const char* key) {
    if (section) list = TKVListGetListValueU(list, section);
    return TKVListGetStringValueU(list, key);
}

int CGCfgApplication::GetCfgKVListBool(const TKVList* list, const char* section, const char* key) {
    const char* value = GetCfgKVListStr(list, section, key);
    if (!value) return -1;
    for (const char* yes : {"on", "true", "1", "yes", "t", "y"})
        if (strcasecmp(value, yes) == 0) return 1;
    return 0;
}

int CGCfgApplication::GetCfgKVListInt(const TKVList* list, const char* section, const char* key) {
    const char* value = GetCfgKVListStr(list, section, key);
    return value ? std::atoi(value) : -1;
}

unsigned long CGCfgApplication::GetCfgKVListULong(const TKVList* list, const char* section, const char* key) {
    const char* value = GetCfgKVListStr(list, section, key);
    return value ? std::strtoul(value, nullptr, 10) : 0;
}

const char* CGCfgApplication::GetCfgOptionStr(const char* section, const char* key) const {
    return GetCfgKVListStr(options(), section, key);
}
int CGCfgApplication::GetCfgOptionBool(const char* section, const char* key) const {
    return options() ? GetCfgKVListBool(options(), section, key) : 0;
}
int CGCfgApplication::GetCfgOptionInt(const char* section, const char* key) const {
    return GetCfgKVListInt(options(), section, key);
}
unsigned long CGCfgApplication::GetCfgOptionULong(const char* section, const char* key) const {
    return GetCfgKVListULong(options(), section, key);
}
const char* CGCfgApplication::GetCfgUserPropertiesStr(const char* section, const char* key) const {
    return GetCfgKVListStr(user_properties(), section, key);
}
int CGCfgApplication::GetCfgUserPropertiesBool(const char* section, const char* key) const {
    return user_properties() ? GetCfgKVListBool(user_properties(), section, key) : 0;
}
int CGCfgApplication::GetCfgUserPropertiesInt(const char* section, const char* key) const {
    return GetCfgKVListInt(user_properties(), section, key);
}

int CGCfgApplication::GetKestrinInfoInt(const char* name) const {
    const ZuvIzaver* server = m_cfgAppInfo ? m_cfgAppInfo->serverInfo : nullptr;
    if (!server) return -1;
    if (strcasecmp(name, "port") == 0) return port_number(server->port);
    return strcasecmp(name, "timeout") == 0 ? static_cast<int>(server->timeout) : -1;
}

void CGCfgApplication::DumpOptions(const char* header) const {
    DumpKVList(header, options());
}
void CGCfgApplication::DumpUserPoperties(const char* header) const {
    DumpKVList(header, user_properties());
}

void CGCfgApplication::DumpKVList(const char* header, const TKVList* list) {
    if (header) _traceHigh("%s\n", header);
    const PrintRules rules;
    for (const TKVPair* pair = list ? list->list : nullptr; pair; pair = pair->kv_next) {
        std::string value;
        if (pair->type == KVTypeString)
            value = TKVListStringValue(pair);
        else if (pair->type == KVTypeInt)
            value = std::to_string(TKVListIntValue(pair));
        else if (pair->type != KVTypeList)
            continue;
        else if (!rules.setting(pair->key).hides_all()) {
            DumpKVList(nullptr, TKVListListValue(pair));
            continue;
        }
        if (safe_stristr(pair->key, "password")) value = "*******";
        if (const auto shown = rules.shown(pair->key, value))
            _traceHigh("Option '%s'='%s'\n", pair->key, shown->c_str());
    }
}
