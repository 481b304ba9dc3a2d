// The road of a message: a log record goes to storage, a subscription takes effect, then the recipients are
// found, and the received bytes go to all of them.
#pragma once

#include <vector>

#include "connection/connlib.h"
#include "server/clients/message.h"
#include "server/clients/subscriptions.h"

// Belongs to the listener thread.
class CGQVMessageDispatcher {
public:
    explicit CGQVMessageDispatcher(CGQVSubscriptionManager& subscriptions) : subscriptions_(subscriptions) {}

    // Numbers the message and delivers it; 0. `bDoNotStore`: it is the server's own, which has not arrived
    // and stays out of the log database.
    int dispatch_message(CGQVMessageInt& message, bool bDoNotStore);

    // Messages that came one directly after the other and go to the same clients leave together. Whoever
    // dispatched any with `packet` calls this before their bytes go, and before a client does.
    void flush();

private:
    // The packets from `begin` to `end`, of which nothing has been sent yet.
    struct Run {
        const char* begin = nullptr;  // null: there is none
        const char* end = nullptr;
        CGQVMessageInt::Address address{};  // of the last message
        std::vector<CONN_HANDLE*> recipients;
    };

    void find_recipients(const CGQVMessageInt& message);
    void add_to_run(const CGQVMessageInt& message);

    CGQVSubscriptionManager& subscriptions_;
    uint64_t last_id_ = 0;
    bool is_watched_ = false;  // somebody logs each message, which is rare
    std::vector<CONN_HANDLE*> recipients_;  // of the present message
    Run run_;
};
