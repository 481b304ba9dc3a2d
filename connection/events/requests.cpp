// The queues of received messages. One lock serves all of the process, for a few instructions at a time.
#include "connection/events/requests.h"

#include <cstdlib>
#include <cstring>
#include <mutex>

#include "connection/trace.h"
#include "foundation/memory/allocator.h"

using namespace quorvane;

namespace {

std::mutex& queue_lock = *new std::mutex;  // outlives every thread

// Where the bytes of a request stand that is one block with them.
unsigned char* bytes_behind(request* req) {
    return reinterpret_cast<unsigned char*>(static_cast<request_ex*>(req) + 1);
}

// The caller holds queue_lock or is alone with the queue. The request keeps its old links; append
// sets both anew.
void unlink(conn_queue& q, request* req) {
    (req->req_prev ? req->req_prev->req_next : q.q_head) = req->req_next;
    (req->req_next ? req->req_next->req_prev : q.q_tail) = req->req_prev;
}

// Takes the requests of one connection out and hands them on in order.
template <class F>
void take_of(conn_queue& q, int fd, F hand_on) {
    for (request *req = q.q_head, *next; req; req = next) {
        // Read before hand_on, which may free the request or link it into another queue.
        next = req->req_next;
        if (req->req_socket != fd) continue;
        unlink(q, req);
        hand_on(req);
    }
}

}  // namespace

// Whether the queue is empty is told by q_head alone. If it isn't, the old tail links to the new
// request, else q_head does.
void quorvane::append(conn_queue& q, request* req) {
    req->req_next = nullptr;
    req->req_prev = q.q_head ? q.q_tail : nullptr;
    (q.q_head ? q.q_tail->req_next : q.q_head) = req;
    q.q_tail = req;
}

request_ex* quorvane::make_request(const void* data, size_t size, int socket) {
    auto* req = static_cast<request_ex*>(tmalloc(static_cast<int>(sizeof(request_ex) + size)));
    *req = {};
    // Set even when size is 0: conn_free_request compares req_data with this place to tell whether
    // the bytes need a free of their own.
    req->req_data = bytes_behind(req);
    req->req_length = static_cast<int>(size);
    req->req_socket = socket;
    if (size) memcpy(req->req_data, data, size);
    return req;
}

request_ex* quorvane::adopt_request(unsigned char* data, size_t size, int socket) {
    request_ex* req = make_request(nullptr, 0, socket);
    req->req_data = data;
    req->req_length = static_cast<int>(size);
    return req;
}

bool quorvane::conn_queue_holds(conn_queue* q, int fd) {
    if (!q) return false;
    std::lock_guard hold(queue_lock);
    for (const request* req = q->q_head; req; req = req->req_next)
        if (req->req_socket == fd) return true;
    return false;
}

conn_queue quorvane::ends_of(const conn_queue* q) {
    if (!q) return {};
    std::lock_guard hold(queue_lock);
    // Both ends are copied under one lock, so they belong to the same moment.
    return *q;
}

int conn_queue_is_empty(conn_queue* q) {
    if (!q) return 1;
    std::lock_guard hold(queue_lock);
    return !q->q_head;
}

void conn_free_request(request* req) {
    if (!req) return;
    if (req->req_data != bytes_behind(req)) free(req->req_data);
    free(static_cast<request_ex*>(req));
}

request* conn_get_request_from_queue(conn_queue* q) {
    if (!q) return nullptr;
    std::lock_guard hold(queue_lock);
    request* req = q->q_head;
    if (req) unlink(*q, req);
    return req;
}

// Takes the lock once for each message, not for the whole run, so other threads get their turn
// between two. A null queue yields no message and ends it at once.
void conn_free_queue(conn_queue* q) {
    while (request* req = conn_get_request_from_queue(q)) conn_free_request(req);
}

void conn_clear_queue(conn_queue* q, int fd) {
    if (!q) return;
    std::lock_guard hold(queue_lock);
    // Frees while the lock is held. That works because conn_free_request doesn't take it: one
    // thread can't lock a std::mutex twice.
    take_of(*q, fd, conn_free_request);
}

void conn_append_queue(conn_queue* dst_q, conn_queue* src_q) {
    // A queue appended to itself would become a ring, and then lose both ends.
    if (!dst_q || !src_q || dst_q == src_q) return;
    std::lock_guard hold(queue_lock);
    if (!src_q->q_head) return;
    // Joins the chains at one place, however long they are. With a-b and c-d, c gets b as its
    // predecessor, b gets c as its successor, and d becomes the tail.
    src_q->q_head->req_prev = dst_q->q_head ? dst_q->q_tail : nullptr;
    (dst_q->q_head ? dst_q->q_tail->req_next : dst_q->q_head) = src_q->q_head;
    dst_q->q_tail = src_q->q_tail;
    *src_q = {};
}

void conn_move_queue(conn_queue* dst_q, conn_queue* src_q, int fd) {
    if (!dst_q || !src_q || dst_q == src_q) return;
    std::lock_guard hold(queue_lock);
    take_of(*src_q, fd, [dst_q](request* req) { append(*dst_q, req); });
}

void conn_add_request_to_queue(conn_queue* q, request* req) {
    if (!q || !req) {
        conn_debug_line("Null queue pointer, socket %d\n", req ? req->req_socket : -1);
        return;
    }
    std::lock_guard hold(queue_lock);
    append(*q, req);
}

request* conn_add_data_to_queue(conn_queue* q, unsigned char* data, int length, int socket, int reallocate) {
    if (!q) {
        conn_debug_line("Null queue pointer, socket %d\n", socket);
        return nullptr;
    }
    // With reallocate the request gets a copy and the caller keeps his block. Without it the block
    // goes to the request and is freed with it, so it must come from malloc.
    if (reallocate) data = static_cast<unsigned char*>(tmemdup(data, length));
    request* req = adopt_request(data, static_cast<size_t>(length), socket);
    conn_add_request_to_queue(q, req);
    return req;
}
