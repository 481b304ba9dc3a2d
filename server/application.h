// An application object with its host, and typed readers of its options.
#pragma once

#include <memory>

#include "configuration/cfglib.h"

// As the main thread last heard of them: all threads share them, and nobody changes them.
using SharedApplication = std::shared_ptr<const CfgApplication>;
using SharedHost = std::shared_ptr<const CfgHost>;

int port_number(const char* text);  // 0 for none
// The application's connection to that server; nothing when it has none.
CfgConnInfo* connection_to(const CfgApplication* application, unsigned long server);

// The wrapper owns neither object. Sections and keys are found in any letter case; without a section the key
// is looked for at the top.
class CGCfgApplication {
public:
    explicit CGCfgApplication(const CfgApplication* application = nullptr, const CfgHost* host = nullptr)
        : m_cfgAppInfo(application), m_cfgHost(host) {}

    const CfgApplication* GetThisCfgApplication() const { return m_cfgAppInfo; }
    const CfgHost* GetThisCfgHost() const { return m_cfgHost; }
    unsigned long GetDBID() const { return m_cfgAppInfo ? m_cfgAppInfo->DBID : 0; }
    const char* GetName() const { return m_cfgAppInfo ? m_cfgAppInfo->name : nullptr; }
    const LIST* GetConnections() const { return m_cfgAppInfo ? m_cfgAppInfo->appServerDBIDs : nullptr; }

    static const char* GetCfgKVListStr(const TKVList* list, const char* section, const char* key);
    static int GetCfgKVListBool(const TKVList* list, const char* section, const char* key);  // -1 when absent
    static int GetCfgKVListInt(const TKVList* list, const char* section, const char* key);   // -1 when absent
    static unsigned long GetCfgKVListULong(const TKVList* list, const char* section, const char* key);

    // Without any list a boolean reads as 0.
    const char* GetCfgOptionStr(const char* section, const char* key) const;
    int GetCfgOptionBool(const char* section, const char* key) const;
    int GetCfgOptionInt(const char* section, const char* key) const;
    unsigned long GetCfgOptionULong(const char* section, const char* key) const;
    const char* GetCfgUserPropertiesStr(const char* section, const char* key) const;
    int GetCfgUserPropertiesBool(const char* section, const char* key) const;
    int GetCfgUserPropertiesInt(const char* section, const char* key) const;

    int GetKestrinInfoInt(const char* name) const;  // "port" or "timeout" of the server; else -1

    // Traces the options, but no passwords.
    void DumpOptions(const char* header) const;
    void DumpUserPoperties(const char* header) const;
    static void DumpKVList(const char* header, const TKVList* list);

private:
    const TKVList* options() const { return m_cfgAppInfo ? m_cfgAppInfo->options : nullptr; }
    const TKVList* user_properties() const { return m_cfgAppInfo ? m_cfgAppInfo->userProperties : nullptr; }

    const CfgApplication* m_cfgAppInfo;
    const CfgHost* m_cfgHost;
};
