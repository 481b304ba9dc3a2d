// What the library keeps for the whole process.
#pragma once

#include <string>

#include "configuration/cfgenum.h"

class cfg_connection_manager {
public:
    _CfgPackCodeType get_pack_type() const { return pack_type_; }
    void set_pack_type(_CfgPackCodeType type) { pack_type_ = type; }
    static std::string get_protocol_str(int protocol);  // 354: "CfgProtocol 5.1.3.54"

private:
    _CfgPackCodeType pack_type_ = CFGPackCode2;  // of the free-standing texts
};

class cfg_lib_manager {
public:
    static cfg_lib_manager* instance();  // made on the first call
    cfg_connection_manager* get_connection_manager() { return &connection_manager_; }

private:
    cfg_connection_manager connection_manager_;
};

extern "C" int ConfSetPackCodeType(_CfgPackCodeType type);  // 1
