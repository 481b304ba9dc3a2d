// Who wants which messages.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <utility>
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

// A client, and what it has asked for since it came, or since it last dropped all its subscriptions.
struct Subscriber {
    CONN_HANDLE* connection;  // null: it wants nothing any more
    uint64_t chosen_for = 0;  // a message
    uint64_t departure = 0;   // which one its own was, counted from 1
    std::unordered_set<Interest> interests{};

    // True once for each message, so that a client that wants one for several reasons gets it once.
    bool choose_for(uint64_t message) { return connection && std::exchange(chosen_for, message) != message; }
};

class CGQVSubscriptionManager {
public:
    // The subscriptions that clients have beyond their first thousand are limited together.
    explicit CGQVSubscriptionManager(size_t most_shared = 1'000'000) : most_shared_(most_shared) {}

    // Does what a message of the subscription category asks for its sender: 0, or -1 without a sender, or
    // when it has too many already.
    int handle_subscription_message(const CGQVMessageInt& message);

    // Appends the clients that want the message, each once, and returns how many. Decides by
    // message.address() alone, since messages with the same one are sent together.
    int populate_clients(const CGQVMessageInt& message, std::vector<CONN_HANDLE*>& recipients) const;

    void remove_client(CGQVClientProxy* client);  // every subscription of the client, at once

    // Gives back the memory of some subscriptions that were removed, and until then count as if they were
    // there. All those of many clients would take seconds, in which the others had to wait.
    void tidy(int most = 1000);
    bool is_tidy() const { return gone_.empty(); }

private:
    bool has_room(CGQVClientProxy& client);
    void add(const Interest& interest, CGQVClientProxy* client);
    void append(const Interest& interest, uint64_t message, std::vector<CONN_HANDLE*>& recipients) const;

    struct List {
        std::vector<Subscriber*> subscribers;  // never empty
        uint64_t tidied = 0;                   // whoever left until then, the last departure, isn't in it
    };
    // By kind, as few kinds are in use and an empty table costs no hash.
    std::unordered_map<Interest, List> lists_[Interest::Everything + 1];
    uint64_t departures_ = 0;
    std::deque<std::unique_ptr<Subscriber>> gone_;  // still in some of these lists
    const size_t most_shared_;
    size_t shared_ = 0;  // of these, also those of clients that are gone
};
