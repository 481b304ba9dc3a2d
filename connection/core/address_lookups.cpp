#include "connection/core/address_lookups.h"

#include <arpa/inet.h>

#include <cstring>

#include "connection/core/engine.h"
#include "connection/resolver/records.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

namespace {

// What an asynchronous look-up has to find its connection again.
struct AddressQuery {
    ConnLib* lib;
    CONN_HANDLE* handle;
    int port;
    ADDR_RESOLUTION_MODE mode;
    bool list;  // the answer is an rd_aaaa, not a hostent
    int request = 0;
};

bool take_address(void* answer, const AddressQuery& query, CONN_ADDRINFO& out) {
    if (query.list) {
        const CONN_ADDRESS& address = gdns_get_best_result(static_cast<rd_aaaa*>(answer), query.mode)->addr;
        out.saddr = address.addr.saddr;
        out.sa_size = address.ca_size;
        const auto port = htons(static_cast<uint16_t>(query.port));
        memcpy(out.saddr.sa_data, &port, sizeof port);  // in the same place for IPv4 and IPv6
        return true;
    }
    const auto* host = static_cast<const hostent*>(answer);
    if (host->h_length != sizeof(in_addr) || !host->h_addr_list[0]) return false;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(query.port));
    memcpy(&address.sin_addr, host->h_addr_list[0], sizeof address.sin_addr);
    memcpy(&out.saddr, &address, sizeof address);
    out.sa_size = sizeof address;
    return true;
}

void address_found(int, void* user_data, int status, void* answer, time_t) {
    const auto* query = static_cast<const AddressQuery*>(user_data);
    ConnLib& lib = *query->lib;
    Locked hold(lib.lock);  // the question may still be on its way out of ask()
    ConnResolved resolved{};
    resolved.request = query->request;
    if (status != 0 || !answer || !take_address(answer, *query, resolved.address))
        resolved.result = CONN_ERROR_RESOLVE;
    const Visit port = lib.find(query->handle);
    lib.lookups.answered(user_data);
    if (port) port->Control(CONNLIB_RESOLVED, &resolved, sizeof resolved);
}

}  // namespace

int AddressLookups::find(ConnectionPort& port, const CONN_ADDRESS& remote, bool blocking,
                         CONN_ADDRINFO& out) {
    ConnAddressGetHost(&remote, out.fqdn.name, sizeof out.fqdn.name);
    ConnAddressGetPort(&remote, &out.fqdn.port);
    CONN_ADDRESS address;
    int result = ConnAddressGetSockAddrLocal(&remote, &address);  // knows all but names
    if (result == CONN_ERROR_RESOLVE) {
        if (!blocking && client_ >= 0 && conn_gdns_enabled) return ask(port, out);
        Unlocked gap(lib_.lock);
        result = ConnAddressGetSockAddrEx(&remote, &address, port.resolution);
    }
    if (result >= CONN_ERROR_INIT) return result;
    out.saddr = address.addr.saddr;
    out.sa_size = address.ca_size;
    return CONN_SUCCESS;
}

int AddressLookups::ask(ConnectionPort& port, CONN_ADDRINFO& out) {
    const auto query = std::make_shared<AddressQuery>(
        AddressQuery{&lib_, port.GetConnHandle(), out.fqdn.port, port.resolution, conn_is_ipv6_enable()});
    rd_aaaa* list = nullptr;
    hostent* entry = nullptr;
    const int request =
        query->list ? gdns_getaddrinfo(client_, out.fqdn.name, &list, nullptr, query.get(), 0, query->mode)
                    : gdns_gethostbyname(client_, out.fqdn.name, &entry, nullptr, query.get());
    if (request < 0) return CONN_ERROR_RESOLVE;
    if (request == 0)
        return take_address(query->list ? static_cast<void*>(list) : entry, *query, out) ? CONN_SUCCESS
                                                                                         : CONN_ERROR_RESOLVE;
    query->request = port.dns_request = request;
    port.transport().await_address();
    queries_.push_back(query);
    return CONN_PENDING;
}

void AddressLookups::answered(const void* query) {
    std::erase_if(queries_, [&](const auto& each) { return each.get() == query; });
}

int AddressLookups::open() {
    if (client_ < 0) client_ = gdns_open_2(address_found, 0);
    return client_ >= 0 ? CONN_SUCCESS : CONN_ERROR_INIT;
}

void AddressLookups::close() {
    if (client_ < 0) return;
    gdns_close(client_);
    client_ = -1;
    gdns_cleanup();
}

}  // namespace quorvane
