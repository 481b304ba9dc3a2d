/*
 * Fills a gdns_config and a cache from the system's files, and converts between addresses and the
 * texts that stand for them. gdns_configure runs the whole: server and search lines go through
 * gdns_add_server and gdns_add_domain_ex, which enforce the limits, and lines of the hosts file
 * become cache entries that don't expire. Bad lines are passed over, so one of them doesn't spoil
 * the rest of a file.
 */
#include "connection/resolver/configuration.h"

#include <arpa/inet.h>
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <sstream>

#include "connection/addresses/address.h"
#include "connection/resolver/diagnostics.h"
#include "connection/resolver/records.h"
#include "foundation/text/names.h"

using namespace quorvane;

namespace {

constexpr size_t max_servers = 10;
constexpr size_t max_domains = 100;
constexpr size_t max_aliases = 34;
constexpr uint16_t dns_port = 53;
constexpr char reverse_suffix[] = ".in-addr.arpa";

void add_domain(const std::string& name, gdns_config* config) {
    if (name.empty() || config->domains.size() >= max_domains) {
        gdns_trace("gdns: domains limit exeed");
        return;
    }
    // The list keeps its order and the first spelling: after "a.b.c", "A.B.C" adds nothing.
    for (const std::string& known : config->domains)
        if (same_name(known, name)) return;
    config->domains.push_back(name);
    gdns_trace("gdns: domain '%s' added", name.c_str());
}

// A line of the hosts file: address, official name, aliases. It counts when it begins with an IPv4 address.
void load_host(std::string line, gdns_cache* cache) {
    // Without a '#', find gives npos and the minimum leaves the line whole.
    line.resize(std::min(line.size(), line.find('#')));
    std::istringstream fields(line);
    std::string text, name, alias;
    in_addr address;
    // A line that starts with a blank, an address without a name and an IPv6 address all end here.
    if (line.empty() || std::isspace(static_cast<unsigned char>(line[0])) || !(fields >> text >> name) ||
        inet_pton(AF_INET, text.c_str(), &address) != 1)
        return;
    std::vector<std::string> aliases;
    while (aliases.size() < max_aliases && fields >> alias) aliases.push_back(alias);

    // One record serves the name, its aliases and the reverse name, so a look-up by alias still
    // shows the official name in h_name.
    const auto host = gdns_alloc_hostent(name, aliases, {address});
    cache->add_from_hosts_file(ns_t_a, name, host);
    for (const std::string& other : aliases) cache->add_from_hosts_file(ns_t_a, other, host);
    // When two lines share an address, the first one names it in reverse look-ups, while both
    // names lead to the address.
    cache->add_from_hosts_file(ns_t_ptr, gdns_reverse_name(address), host);
}

}  // namespace

int gdns_load_resolv_conf(const char* path, gdns_config* config) {
    std::ifstream file(path);
    if (!file) {
        gdns_perror("gdns: cannot open %s", path);
        return -1;
    }
    for (std::string line; std::getline(file, line);) {
        std::istringstream words(line);
        std::string keyword, value;
        words >> keyword;
        const bool is_search = same_name(keyword, "search");
        // One server to a line: words after the first are ignored. An unknown keyword, such as a
        // '#', matches none of these tests.
        if (same_name(keyword, "nameserver") && words >> value) gdns_add_server(value.c_str(), config);
        // "domain" and "search" lines add up, in the order of the file; a later one doesn't
        // replace an earlier one.
        if (same_name(keyword, "domain") && words >> value) gdns_add_domain_ex(value, config);
        while (is_search && words >> value) gdns_add_domain_ex(value, config);
    }
    return 0;
}

void gdns_load_hosts(const char* path, gdns_cache* cache) {
    std::ifstream file(path);
    if (!file) gdns_perror("gdns: cannot open '%s'", path);
    for (std::string line; std::getline(file, line);) load_host(line, cache);
}

void gdns_configure(gdns_config* config, gdns_cache* cache) {
    gdns_load_resolv_conf("/etc/resolv.conf", config);
    const char* use_hosts_file = std::getenv("VTRX_DNS_USE_HOSTSFILE");
    if (!use_hosts_file || std::strcmp(use_hosts_file, "0") != 0) gdns_load_hosts("/etc/hosts", cache);
    char host[256] = "";
    // This comes after resolv.conf, as it depends on whether that gave a domain. The size passed
    // leaves the last byte of the zeroed buffer alone, so even a name cut short ends in a null.
    if (config->domains.empty() && gethostname(host, sizeof host - 1) == 0) {
        const char* dot = std::strchr(host, '.');
        // "web.a.test" gives "a.test"; "web" and "web." give nothing.
        if (dot && dot[1]) gdns_add_domain_ex(dot + 1, config);
    }
}

void gdns_add_server(const char* text, gdns_config* config) {
    CONN_SOCKADDR address;
    if (gdns_inet_addr_ex(text, &address) != 0) {
        gdns_trace("gdns: invalid DNS server address - '%s'", text);
    } else if (config->gdns_server.size() >= max_servers) {
        gdns_trace("gdns: DNS servers limit exeed");
    } else {
        // Repeats are not filtered out: the same server named twice takes two of the ten places.
        config->gdns_server.push_back(address);
        gdns_trace("gdns: add dns server %s", text);
    }
}

void gdns_add_domain_ex(std::string name, gdns_config* config) {
    if (name.ends_with('.')) name.pop_back();
    add_domain(name, config);
    // For "a.b.c" the first dot has another behind it, so "b.c" is added; the second has none, so
    // "c" is not. A name without a dot is added just as it is.
    for (size_t dot = name.find('.'); dot != std::string::npos; dot = name.find('.', dot + 1))
        if (name.find('.', dot + 1) != std::string::npos) add_domain(name.substr(dot + 1), config);
}

int gdns_inet_addr_ex(const char* text, CONN_SOCKADDR* address) {
    if (!text) return GDNS_INVALID_ARGUMENT;
    CONN_ADDRESS found;
    in6_addr ipv6;
    const sockaddr_in ipv4 = {AF_INET, htons(dns_port), {inet_addr(text)}, {}};
    if (std::strchr(text, ':') && conn_ipv6_aton(text, &ipv6))
        address_from_ipv6(ipv6, dns_port, &found);
    else if (ipv4.sin_addr.s_addr != INADDR_NONE && ipv4.sin_addr.s_addr != INADDR_ANY)
        ConnInitSocketAddress(&found, &ipv4, sizeof ipv4);  // as it is, whether IPv6 is enabled or not
    else
        return GDNS_INVALID_ARGUMENT;
    *address = found.addr.saddr;
    return 0;
}

std::string gdns_reverse_name(in_addr address) {
    char text[INET_ADDRSTRLEN];
    address.s_addr = __builtin_bswap32(address.s_addr);
    return inet_ntop(AF_INET, &address, text, sizeof text) + std::string(reverse_suffix);
}

in_addr gdns_reversed_address(const std::string& reverse_name) {
    in_addr address = {};
    inet_pton(AF_INET, reverse_name.substr(0, reverse_name.find(reverse_suffix)).c_str(), &address);
    return {__builtin_bswap32(address.s_addr)};
}
