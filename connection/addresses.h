// Where a connection leads or listens: one tagged value for host and port, port, local path and socket
// address, and the blocking name look-ups that turn it into the last. Results are those of results.h; what
// fails leaves its destination cleared.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

enum CONN_ADDRESS_FAMILY : int {
    CA_NONE = 0,
    CA_SOCKADDR = 1,  // saddr
    CA_PIPE = 2,      // addr_ex.name: a path
    CA_PORT = 3,      // addr_ex.port on any local address
    CA_HOSTPORT = 4,  // addr_ex: name or literal, and port
};

// Which one to take when a name has addresses of both kinds.
enum ADDR_RESOLUTION_MODE : int { RES_IPV4_V6 = 0, RES_IPV6_V4 = 1, RES_V4MAPPED = 1 };

struct _CONN_ADDR_EX {
    char name[256];
    int port;
};
using CONN_ADDR_EX = _CONN_ADDR_EX;

// Holds a sockaddr_in or a sockaddr_in6, byte for byte.
struct _CONN_SOCKADDR {
    unsigned short sa_family;
    unsigned char sa_data[30];
};
using CONN_SOCKADDR = _CONN_SOCKADDR;

struct _CONN_ADDRESS {
    int ca_family;
    int ca_size;  // bytes of saddr that count
    union {
        _CONN_SOCKADDR saddr;
        _CONN_ADDR_EX addr_ex;
    } addr;
};
using CONN_ADDRESS = _CONN_ADDRESS;

struct _CONN_ADDRINFO {
    _CONN_ADDR_EX fqdn;  // the host's name, and the port
    int sa_size;
    _CONN_SOCKADDR saddr;
};
using CONN_ADDRINFO = _CONN_ADDRINFO;

struct _CONN_INSTANCE;
struct _CONN_HANDLE;

extern "C" {

int ConnInitAddress(CONN_ADDRESS* address, int family, int size, const void* data, int port);
int ConnInitHostPortAddress(CONN_ADDRESS* address, const char* host, int port);
int ConnInitPipeAddress(CONN_ADDRESS* address, const char* name, int id);
int ConnInitPortAddress(CONN_ADDRESS* address, int port);
int ConnInitSocketAddress(CONN_ADDRESS* address, const void* socket_address, int size);

int ConnAddressCopy(const CONN_ADDRESS* source, CONN_ADDRESS* destination);
int ConnAddressAlloc(const CONN_ADDRESS* source, CONN_ADDRESS** out);  // ConnAddressFree releases it
int ConnAddressFree(CONN_ADDRESS* address);

int ConnAddressGetPort(const CONN_ADDRESS* address, int* port);
int ConnAddressGetHost(const CONN_ADDRESS* address, char* buffer, int size);
int ConnGetSockAddrFamily(const CONN_ADDRESS* remote, const CONN_ADDRESS* local, int* family);
int ConnIsValidDestinationPort(int port);
int ConnIsValidListenerPort(int port);

// To a socket address: the "Local" forms read literals only, the "Ex" forms look names up and may block.
int ConnAddressGetSockAddrLocal(const CONN_ADDRESS* address, CONN_ADDRESS* destination);
int ConnAddressGetSockAddrEx(const CONN_ADDRESS* address, CONN_ADDRESS* destination,
                             ADDR_RESOLUTION_MODE mode);
int ConnAddressGetSockAddr(const CONN_ADDRESS* address, CONN_ADDRESS* destination);

// To text: "10.0.0.1:2020", "[::1]:7", "db1[5000]", "80" or the path. The "Debug" forms never fail.
int ConnAddressToString(const CONN_ADDRESS* address, char* buffer, int size);
const char* ConnAddressToStringDebug(const CONN_ADDRESS* address, char* buffer, int size);
const char* ConnSockAddrToStringDebug(const _CONN_SOCKADDR* address, char* buffer, int size);
int ConnPrintIPAddress(const CONN_ADDRESS* address, char* buffer, int size, int* length);
int ConnAddressPrint(const CONN_ADDRESS* address, const char* format, char* buffer,
                     int size);  // "%a": the address
}

int _ConnAddressGetSockAddrEx(const CONN_ADDRESS* address, _CONN_SOCKADDR& destination, int& size,
                              ADDR_RESOLUTION_MODE mode);
int _ConnAddressGetSockAddrLocal(const CONN_ADDRESS* address, _CONN_SOCKADDR& destination, int& size);

int ConnAddressResolve(const CONN_ADDRESS* source, CONN_ADDRESS* destination);  // a copy; looks nothing up
// The address and its host's name, either of which may be null.
int ConnAddressResolve(const CONN_ADDRESS* address, int flags, CONN_ADDRESS* name,
                       CONN_ADDRESS* socket_address, ADDR_RESOLUTION_MODE mode);
// Flags bit 0: literals only.
int ConnGetAddressInfo(const CONN_ADDRESS* address, int flags, CONN_ADDRINFO& out, ADDR_RESOLUTION_MODE mode);
int ConnResolveAddress(_CONN_INSTANCE* instance, _CONN_HANDLE* handle, const CONN_ADDRESS* address,
                       CONN_ADDRESS* out, ADDR_RESOLUTION_MODE mode);
int conn_getaddrinfo(const char* name, int port, CONN_ADDRESS* canonical_name, CONN_ADDRESS* socket_address);
int conn_getnameinfo(const sockaddr_in* address, int size, CONN_ADDRESS* name);

char* conn_ipv6_ntop(const sockaddr_in6* address, char* buffer, int size);
bool conn_ipv6_aton(const char* text, in6_addr* address);
int conn_ipv6_getaddrinfo(const char* name, int port, CONN_ADDRESS* canonical_name, CONN_ADDRESS* destination,
                          ADDR_RESOLUTION_MODE mode);
int conn_ipv6_getnameinfo(const void* address, int size, CONN_ADDRESS* name);
int conn_get_sockaddr_size(const void* address);  // 16, 28 or 0

// Waits once on one descriptor. Mode and readiness: 1 read, 2 write. 5: the time ran out; 1017: it failed.
int _ConnScanSocket(int fd, int mode, int timeout, int* ready);
int _ConnGetSockPort(int fd, int& port);
int ConnTestSocketIOError(int err);  // 0: try again; 1010
