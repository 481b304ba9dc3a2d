#include "configuration/cfgdesc.h"

#include <cstdio>

std::string cfg_connection_manager::get_protocol_str(int protocol) {
    char text[48];
    std::snprintf(text, sizeof text, "CfgProtocol 5.1.%d.%02d", protocol / 100, protocol % 100);
    return text;
}

cfg_lib_manager* cfg_lib_manager::instance() {
    static cfg_lib_manager manager;
    return &manager;
}

int ConfSetPackCodeType(_CfgPackCodeType type) {
    cfg_lib_manager::instance()->get_connection_manager()->set_pack_type(type);
    return 1;
}
