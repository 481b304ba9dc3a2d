// The asynchronous name resolver: answers come from its cache at once, or later through the client's
// callback, on a thread that polls; where several do, perhaps before the call that asked has returned. It
// asks over UDP alone: of a name with dozens of addresses, some servers tell it none.
#pragma once

#include <netdb.h>
#include <netinet/in.h>

#include <ctime>

#include "connection/addresses.h"

enum GDNS_RESULT : int {
    GDNS_SUCCESS = 0,
    GDNS_NOT_FOUND = -1,
    GDNS_OUT_OF_MEMORY = -2,
    GDNS_NOT_INITIALIZED = -3,
    GDNS_SEND_ERROR = -4,
    GDNS_INVALID_ARGUMENT = -5,
    GDNS_INVALID_HANDLE = -6,
    GDNS_UNKNOWN_ERROR = -7,
    GDNS_INVALID_NAME = -8,
};

// Lists of what a name has. Like each hostent they belong to the cache, which keeps them for ten seconds at
// least after it gave them out: copy what you keep.
struct rd_aaaa {
    CONN_ADDRESS addr;
    CONN_ADDR_EX fqdn;
    rd_aaaa* next;
};
struct rd_srv {
    rd_srv* next;
    unsigned short priority, weight, port;
    char* target;
};
struct rd_naptr {
    rd_naptr* next;
    unsigned short order, preference;
    char *flags, *service, *regexp;  // null when empty
    char* replacement;
};

// `status`: 0 or -1, not found. `data`: a hostent, rd_aaaa, rd_srv or rd_naptr, as the question was.
using GDNS_QUERY_HANDLER = void (*)(int client, void* user_data, int status, hostent* host,
                                    time_t expiration);
using GDNS_QUERY_HANDLER_2 = void (*)(int client, void* user_data, int status, void* data, time_t expiration);

extern "C" {

int gdns_open(GDNS_QUERY_HANDLER handler, int reserved);  // a client, or a result below 0
int gdns_open_2(GDNS_QUERY_HANDLER_2 handler, int reserved);
int gdns_close(int client);
void gdns_cleanup();

// 0: the answer is in `out`; above: the number of a request whose answer will come; below: a GDNS_RESULT.
int gdns_gethostbyname(int client, const char* name, hostent** out, time_t* expiration, void* user_data);
int gdns_gethostbyname_ex(int client, const char* name, hostent** out, time_t* expiration, void* user_data,
                          int flags);
int gdns_gethostbyaddr(int client, const in_addr* address, hostent** out, time_t* expiration,
                       void* user_data);
int gdns_gethostbyaddr_ex(int client, const in_addr* address, hostent** out, time_t* expiration,
                          void* user_data, int flags);
int gdns_getaddrinfo(int client, const char* name, rd_aaaa** out, time_t* expiration, void* user_data,
                     int flags, ADDR_RESOLUTION_MODE mode);
int gdns_getsrv(int client, const char* name, rd_srv** out, time_t* expiration, void* user_data);
int gdns_getsrv_ex(int client, const char* name, rd_srv** out, time_t* expiration, void* user_data,
                   int flags);
int gdns_getnaptr(int client, const char* name, rd_naptr** out, time_t* expiration, void* user_data);
int gdns_getnaptr_ex(int client, const char* name, rd_naptr** out, time_t* expiration, void* user_data,
                     int flags);
int gdns_abandon_request(int request);  // its answer will not be told
const char* gdns_strerror(int result);

void gdns_set_gdns_server(const char* address);  // asks only this server; null: those of the system again
void gdns_set_verbose_level(int level);
// Does nothing: for clients that only read the cache.
void gdns_sync_call_back(int client, void* user_data, int status, hostent* host, time_t expiration);
}
