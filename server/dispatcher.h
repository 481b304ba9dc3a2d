// The road of a message: a subscription takes effect, then the recipients are found, a log record goes to
// storage, and the received bytes go to every recipient.
#pragma once

#include <vector>

#include "connection/connlib.h"
#include "server/message.h"
#include "server/subscriptions.h"

// Belongs to the listener thread. When dispatch_message() returns, the message stands in the output of every
// recipient, and its bytes are no longer needed.
class CGQVMessageDispatcher {
public:
    explicit CGQVMessageDispatcher(CGQVSubscriptionManager& subscriptions) : subscriptions_(subscriptions) {}

    // Numbers the message and delivers it; 0. `bDoNotStore`: it is the server's own, which has not arrived
    // and stays out of the log database.
    int dispatch_message(CGQVMessageInt& message, bool bDoNotStore);

private:
    void distribute(const CGQVMessageInt& message);

    CGQVSubscriptionManager& subscriptions_;
    uint64_t last_id_ = 0;
    std::vector<CONN_HANDLE*> recipients_;  // of the present message
};
