// The addresses of hosts to connect to, as a blocking connect or one that goes on later needs them.
#pragma once

#include <memory>
#include <vector>

#include "connection/connlib.h"

namespace quorvane {

class ConnectionPort;
class ConnLib;

class AddressLookups {
public:
    explicit AddressLookups(ConnLib& lib) : lib_(lib) {}
    AddressLookups(const AddressLookups&) = delete;
    AddressLookups& operator=(const AddressLookups&) = delete;

    int open();  // from now on, connects that don't block ask the asynchronous resolver
    void close();

    // 0; 2: the connection gets CONNLIB_RESOLVED; or why there is no address. The name in `out` is what the
    // caller wrote: a certificate is checked against it, never against what DNS says.
    int find(ConnectionPort& port, const CONN_ADDRESS& remote, bool blocking, CONN_ADDRINFO& out);
    void answered(const void* query);

    std::shared_ptr<void> resolver;  // its own state

private:
    int ask(ConnectionPort& port, CONN_ADDRINFO& out);

    ConnLib& lib_;
    int client_ = -1;                             // of the resolver
    std::vector<std::shared_ptr<void>> queries_;  // without an answer
};

}  // namespace quorvane
