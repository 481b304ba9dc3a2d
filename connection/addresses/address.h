// What the conversions of addresses and the name look-ups share; the public operations are in
// connection/addresses.h.
#pragma once

#include "connection/addresses.h"

namespace quorvane {

// Each makes a socket address: while IPv6 is enabled an IPv6 one, which maps an IPv4 address.
void address_from_ipv4(in_addr ip, int port, CONN_ADDRESS* to);
bool address_from_literal(const char* text, int port, CONN_ADDRESS* to);  // false: a name, not an address
void any_address(int port, CONN_ADDRESS* to);

void address_from_ipv6(const in6_addr& ip, int port, CONN_ADDRESS* to);

sockaddr_in ipv4_of(const _CONN_SOCKADDR& address);  // also of a mapped one; family 0: it is none

}  // namespace quorvane
