// One accepted client connection, and the server's side of the message protocol on it.
#pragma once

#include <memory>
#include <string>

#include "connection/handles.h"
#include "server/clients/subscriptions.h"

class CGQVMessageDispatcher;

std::string address_of(CONN_HANDLE* client);  // for the log

class CGQVClientProxy {
public:
    CGQVClientProxy(CONN_HANDLE* connection, CGQVMessageDispatcher& dispatcher);
    ~CGQVClientProxy();
    CGQVClientProxy(const CGQVClientProxy&) = delete;
    CGQVClientProxy& operator=(const CGQVClientProxy&) = delete;

    CONN_HANDLE* connection() const { return connection_; }
    int get_handle() const { return quorvane::number_of(connection_); }

    void handle_messages(ConnMessages& messages);  // that it has sent
    // Deals with one of them: 0, or -1 for one that was neither dispatched nor answered.
    int handle_data(const void* buffer, unsigned long length, const char* packet = nullptr);

    // Kept by the subscription manager.
    std::unique_ptr<Subscriber> subscriber;
    bool is_refusal_told = false;  // of further ones

private:
    int confirm_connection();  // answers a registration

    CONN_HANDLE* connection_;
    bool sends_log_records_ = false;  // among its present messages
    CGQVMessageDispatcher& dispatcher_;
};
