// Who wants which messages.
#pragma once

#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <vector>

struct _CONN_HANDLE;
using CONN_HANDLE = _CONN_HANDLE;
struct CGQVMessageInt;
class CGQVClientProxy;

// What a client can ask for: all messages, a type, or a type with one or both keys.
struct Interest {
    enum Kind : uint8_t { Type = 0, IntKey = 1, UlongKey = 2, BothKeys = 3, Everything = 4 };
    Kind kind;
    int type = 0;
    int int_key = 0;
    uint32_t ulong_key = 0;

    bool operator==(const Interest&) const = default;
};
template <>
struct std::hash<Interest> {
    size_t operator()(const Interest& interest) const;
};

class CGQVSubscriptionManager {
public:
    // Does what a message of the subscription category asks for its sender: 0, or -1 without a sender, or
    // when it has too many already.
    int handle_subscription_message(const CGQVMessageInt& message);

    // Appends the clients that want the message, each once, and returns how many. Decides by
    // message.address() alone, since messages with the same one are sent together.
    int populate_clients(const CGQVMessageInt& message, std::vector<CONN_HANDLE*>& recipients) const;

    void remove_client(CGQVClientProxy* client);  // every subscription of the client

private:
    void add(const Interest& interest, CGQVClientProxy* client);
    int append(const Interest& interest, uint64_t message, std::vector<CONN_HANDLE*>& recipients) const;

    // By kind, as few kinds are in use and an empty table costs no hash. None of the lists is empty.
    std::unordered_map<Interest, std::vector<CGQVClientProxy*>> subscribers_[Interest::Everything + 1];
};
