/*
 * Reads and compares version numbers, turns protocol numbers into text and back, and looks after
 * the structures in which a server describes itself. The settings and locales hang on one manager
 * for the whole process, which instance() creates and ConfSetPackCodeType changes.
 */
#include "configuration/cfgdesc.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <tuple>
#include <utility>

#include "configuration/items/cfgtypeproc.h"

cfg_product_version::cfg_product_version(const char* text) {
    constexpr size_t longest = 64;
    if (!text || std::strlen(text) > longest) return;
    // Skips dots, reads a number, then moves to the next dot or the end, where atoi gives 0. So
    // "8..5" reads as 8, 5, 0, 0, and "x.5" as 0, 5, 0, 0.
    for (int* number : {&major_version, &minor_version, &build, &index}) {
        text += std::strspn(text, ".");
        *number = std::atoi(text);
        text += std::strcspn(text, ".");
    }
}

int cfg_product_version::compare(const cfg_product_version& other) const {
    const auto parts = [](const cfg_product_version& of) {
        return std::tie(of.major_version, of.minor_version, of.build, of.index);
    };
    // Tuples compare from the left, so the first number that differs decides: 8.10 is above 8.9.
    return parts(*this) < parts(other) ? -1 : parts(*this) > parts(other);
}

cfg_server_schema::cfg_server_schema()
    : server_version(cfg_type_processor<ZuvIzaverVersion>::alloc(nullptr, {false, false})),
      server_host(cfg_type_processor<ZuvIzaverHostID>::alloc(nullptr, {false, false})) {}

void cfg_server_schema::free() {
    // Leaves both pointers null, so the destructor can run after an explicit free() without
    // freeing anything twice.
    cfg_type_processor<ZuvIzaverVersion>::free(std::exchange(server_version, nullptr));
    cfg_type_processor<ZuvIzaverHostID>::free(std::exchange(server_host, nullptr));
}

void cfg_server_schema::copy(const cfg_server_schema& other) {
    free();
    server_version = cfg_type_processor<ZuvIzaverVersion>::copy(other.server_version, CM_COPYALL);
    server_host = cfg_type_processor<ZuvIzaverHostID>::copy(other.server_host, CM_COPYALL);
}

cfg_locale* cfg_locale_manager::get_locale(unsigned long id) const {
    if (id < 2) id = 1033;
    // The manager keeps ownership of the result. Of two locales with the same id, the one added
    // first is found.
    for (const auto& locale : locales_)
        if (locale->locale_id == id) return locale.get();
    return nullptr;
}

std::string cfg_connection_manager::get_protocol_str(int protocol) {
    char text[48];
    std::snprintf(text, sizeof text, "CfgProtocol 5.1.%d.%02d", protocol / 100, protocol % 100);
    return text;
}

int cfg_connection_manager::get_protocol_id(const char* text) {
    int hundreds = 0, rest = 0;
    if (!text || std::sscanf(text, "CfgProtocol 5.1.%1d.%2d", &hundreds, &rest) != 2) return 0;
    const int protocol = hundreds * 100 + rest;
    return text == get_protocol_str(protocol) ? protocol : 0;
}

cfg_lib_manager* cfg_lib_manager::instance() {
    static cfg_lib_manager manager;
    return &manager;
}

int ConfSetPackCodeType(_CfgPackCodeType type) {
    cfg_lib_manager::instance()->get_connection_manager()->set_pack_type(type);
    return 1;
}
