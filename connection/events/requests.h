// Making the messages that wait in a conn_queue; conn_free_request releases them. All are request_ex records.
#pragma once

#include "connection/sockets.h"

namespace quorvane {

request_ex* make_request(const void* data, size_t size, int socket);  // record and copied bytes in one block
request_ex* adopt_request(unsigned char* data, size_t size, int socket);  // takes over a block from malloc

void append(conn_queue& q, request* req);      // to a queue that no other thread knows
bool conn_queue_holds(conn_queue* q, int fd);  // a message of this connection
conn_queue ends_of(const conn_queue* q);       // to compare: another thread may take what they point to

}  // namespace quorvane
