// What the library keeps for the whole process, and what a server tells of itself.
#pragma once

#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "configuration/cfglib.h"
#include "configuration/dictionary/cfgschema.h"

// "8.5.100.25": up to four numbers. Missing ones are 0, as are all of a text above 64 characters.
struct cfg_product_version {
    int major_version = 0;
    int minor_version = 0;
    int build = 0;
    int index = 0;

    explicit cfg_product_version(const char* text);
    int compare(const cfg_product_version& other) const;  // -1, 0 or 1
};

struct cfg_locale {  // what the values of the enumerations are called in one language
    unsigned long locale_id = 0;
    unsigned long locale_version = 99;  // 100: the values have styles
    CGSString locale_data_version_str;
    cfglib_table<cfglib_enumerator> enums;
};

struct cfg_server_schema {
    ZuvIzaverVersion* server_version;  // its own, as is the host; either may be null
    ZuvIzaverHostID* server_host;
    unsigned long server_protocol = 0;
    int server_max_object_type = CFGMaxObjectType - 1;
    cfg_locale* locale = nullptr;  // not its own
    CGSString schema_version;

    cfg_server_schema();  // with an empty version and host
    ~cfg_server_schema() { free(); }
    cfg_server_schema(const cfg_server_schema&) = delete;
    cfg_server_schema& operator=(const cfg_server_schema&) = delete;

    void free();                                // the version and the host
    void copy(const cfg_server_schema& other);  // the same two
};

class cfg_locale_manager {
public:
    void add_locale(std::unique_ptr<cfg_locale> locale) { locales_.push_back(std::move(locale)); }
    cfg_locale* get_locale(unsigned long id) const;  // 0 and 1 stand for 1033; null when unknown

private:
    std::vector<std::unique_ptr<cfg_locale>> locales_;
};

class cfg_connection_manager {  // the settings of all connections
public:
    int get_request_timeout() const { return request_timeout_; }
    // Milliseconds without an answer; 0: no limit.
    void set_request_timeout(int milliseconds) { request_timeout_ = milliseconds; }
    _CfgPackCodeType get_pack_type() const { return pack_type_; }
    void set_pack_type(_CfgPackCodeType type) { pack_type_ = type; }
    static std::string get_protocol_str(int protocol);  // 354: "CfgProtocol 5.1.3.54"
    static int get_protocol_id(const char* text);       // the other way; 0 for any other text

private:
    int request_timeout_ = 60000;
    _CfgPackCodeType pack_type_ = CFGPackCode2;  // of free-standing texts
};

class cfg_lib_manager {
public:
    static cfg_lib_manager* instance();  // made on the first call
    cfg_connection_manager* get_connection_manager() { return &connection_manager_; }
    cfg_locale_manager* get_locale_manager() { return &locale_manager_; }
    const cfglib_schema* get_schema_manager() const { return &schema_manager_; }

private:
    cfg_connection_manager connection_manager_;
    cfg_locale_manager locale_manager_;
    cfglib_schema schema_manager_;
};

inline const cfglib_schema& cfg_dictionary() {
    return *cfg_lib_manager::instance()->get_schema_manager();
}

extern "C" int ConfSetPackCodeType(_CfgPackCodeType type);  // 1
