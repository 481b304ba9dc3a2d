#include "connection/properties.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <string>
#include <string_view>

#include "connection/of_this_thread.h"
#include "foundation/lists/xkvlist.h"

namespace {

struct NumberTexts : std::set<std::string> {};  // not in their list, which other threads may read, too

constexpr size_t longest_text = 254;  // of a key or a value

std::string_view trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(' ');
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(' ') - first + 1);
}

int add(XKVList* list, std::string_view key, std::string_view value) {
    return XKVListAddString(list, std::string(key).c_str(), std::string(value).c_str()) == XKVResultOk ? 0
                                                                                                       : -1;
}

const char* section_option(XKVList* list, const char* section, const char* key, const char* dflt) {
    return conn_cfg_get_main_option(XKVListGetListValue(list, section), key, dflt);
}

// What client and server have in common: the port, which must be there, and the protocol.
int configure_end(int argc, char** argv, const char* port, XKVList* list) {
    if (!port || add(list, "port", port) != 0) return -1;
    const char* protocol = conn_cfg_get_arg_option(argc, argv, "-protocol", nullptr);
    if (protocol && !XKVListGetPair(list, "protocol")) return add(list, "protocol", protocol);
    return 0;
}

}  // namespace

int conn_cfg_parse_properties(const char* text, XKVList* list) {
    if (!text || !list) return -1;
    std::string_view left = text;
    while (!left.empty()) {
        const std::string_view entry = left.substr(0, left.find(';'));
        left.remove_prefix(std::min(left.size(), entry.size() + 1));

        if (entry.empty()) continue;

        const size_t equals = entry.find('=');
        const std::string_view key = entry.substr(0, equals);
        const std::string_view value = equals == entry.npos ? "1" : entry.substr(equals + 1);
        if (key.empty() || value.empty()) return -1;
        if (trimmed(key).size() > longest_text || trimmed(value).size() > longest_text) return -1;
        if (!trimmed(key).empty() && add(list, trimmed(key), trimmed(value)) != 0) return -1;
    }
    return 0;
}

int conn_cfg_configure_properties(int argc, char** argv, XKVList* list) {
    for (int i = 0; i < argc; i++) {
        const char* value = conn_cfg_get_value(argc, argv, i + 1);
        for (const char* section : {"transport", "application", "proxy"}) {
            const std::string prefix = "-" + std::string(section) + "-";
            if (conn_cfg_check_prefix(argv[i], prefix.c_str()) != 0) continue;
            XKVList* options = XKVListGetListValue(list, section);
            if (!options) options = XKVListCreateList(list, section);
            if (!options || add(options, argv[i] + prefix.size(), value) != 0) return -1;
        }
        if (conn_cfg_check_prefix(argv[i], "-addp-") == 0 && add(list, argv[i] + 1, value) != 0) return -1;
    }
    return 0;
}

int conn_cfg_configure_client(int argc, char** argv, XKVList* list) {
    const char* host = conn_cfg_get_arg_option(argc, argv, "-host", nullptr);
    const char* port = conn_cfg_get_arg_option(argc, argv, "-port", nullptr);
    if (!host || !port || add(list, "host", host) != 0 || configure_end(argc, argv, port, list) != 0)
        return -1;
    return conn_cfg_configure_properties(argc, argv, list);
}

int conn_cfg_configure_server(int argc, char** argv, int backlog, XKVList* list) {
    if (configure_end(argc, argv, conn_cfg_get_arg_option(argc, argv, "-port", nullptr), list) != 0)
        return -1;
    if (backlog != 0 && XKVListAddInt(list, "backlog", backlog) != XKVResultOk) return -1;
    return conn_cfg_configure_properties(argc, argv, list);
}

const char* conn_cfg_get_main_option(XKVList* list, const char* key, const char* dflt) {
    if (const char* text = XKVListGetStringValue(list, key)) return text;
    int found = 0;
    const int number = XKVListGetIntValue(list, key, &found);
    if (found <= 0 || XKVListGetUnicodeValue(list, key)) return dflt;  // a wide text would count as 0
    auto& texts = quorvane::of_this_thread<NumberTexts>();
    return texts.insert(std::to_string(number)).first->c_str();
}

const char* conn_cfg_get_transport_option(XKVList* list, const char* key, const char* dflt) {
    return section_option(list, "transport", key, dflt);
}
const char* conn_cfg_get_application_option(XKVList* list, const char* key, const char* dflt) {
    return section_option(list, "application", key, dflt);
}
const char* conn_cfg_get_proxy_option(XKVList* list, const char* key, const char* dflt) {
    return section_option(list, "proxy", key, dflt);
}

const char* conn_cfg_get_arg_option(int argc, char** argv, const char* name, const char* dflt) {
    for (int i = 1; i < argc; i++)
        if (!strcmp(argv[i], name)) return i + 1 < argc ? argv[i + 1] : nullptr;
    return dflt;
}

const char* conn_cfg_get_value(int argc, char** argv, int index) {
    return index < argc && argv[index][0] != '-' ? argv[index] : "1";
}

int conn_cfg_check_prefix(const char* argument, const char* prefix) {
    const size_t length = strlen(prefix);
    if (strlen(argument) <= length) return -1;
    const int order = strncmp(argument, prefix, length);
    return (order > 0) - (order < 0);
}

int conn_cfg_get_substring(const char* text, int length, char* buffer, int size) {
    if (length <= 0) return -1;
    const std::string_view found = trimmed({text, static_cast<size_t>(length)});
    if (size <= 0 || found.size() >= static_cast<size_t>(size)) return -1;
    buffer[found.copy(buffer, found.size())] = 0;
    return 0;
}

XKVList* XKVListCreateList(XKVList* list, const char* name) {
    XKVList* section = XKVListCreate();
    if (section && XKVListAddListPtr(list, name, section) != XKVResultOk) {
        XKVListFree(section);
        return nullptr;
    }
    return section ? XKVListGetListValue(list, name) : nullptr;
}
