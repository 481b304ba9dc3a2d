// Where the resolver asks and how it completes names, as the system's own files say.
#pragma once

#include <string>
#include <vector>

#include "connection/addresses.h"
#include "connection/resolver/cache.h"

namespace quorvane {

struct gdns_config {
    std::vector<CONN_SOCKADDR> gdns_server;  // at most 10, port 53
    std::vector<std::string> domains;        // the search list, at most 100
};

}  // namespace quorvane

int gdns_load_resolv_conf(const char* path,
                          quorvane::gdns_config* config);  // 0, or -1 when the file can't be opened
void gdns_load_hosts(const char* path, quorvane::gdns_cache* cache);

// /etc/resolv.conf, then /etc/hosts unless VTRX_DNS_USE_HOSTSFILE is "0", then the host's own domain when no
// search list was given.
void gdns_configure(quorvane::gdns_config* config, quorvane::gdns_cache* cache);

void gdns_add_server(const char* text, quorvane::gdns_config* config);
void gdns_add_domain_ex(std::string name,
                        quorvane::gdns_config* config);  // and each of its parents but the topmost

// The address of a name server, port 53: 0, or -5 for a text that is no address.
int gdns_inet_addr_ex(const char* text, CONN_SOCKADDR* address);
// The name that a reverse look-up of an address asks for, "4.3.2.1.in-addr.arpa", and back.
std::string gdns_reverse_name(in_addr address);
in_addr gdns_reversed_address(const std::string& reverse_name);
