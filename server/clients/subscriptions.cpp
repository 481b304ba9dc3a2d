#include "server/clients/subscriptions.h"

#include <random>
#include <string>
#include <utility>

#include "foundation/threads/seldom.h"
#include "server/clients/client.h"
#include "server/clients/message.h"
#include "server/events.h"

using quorvane::Seldom;

// Of one client: they take memory, some 160 bytes each. The first ones it gets whatever others have.
constexpr size_t most_interests = 102'400, own_interests = 1000;
constexpr size_t most_looked_at = 20'000;  // subscribers in lists at a time, when some have left

// Unknown to clients, who could otherwise choose subscriptions that all fall into one place and cost minutes.
static const uint64_t seed = uint64_t{std::random_device{}()} << 32 | std::random_device{}();

size_t std::hash<Interest>::operator()(const Interest& interest) const {
    uint64_t hash = seed ^ interest.kind;
    for (const int part : {interest.type, interest.int_key, static_cast<int>(interest.ulong_key)})
        hash = (hash ^ static_cast<uint32_t>(part)) * 0x9E3779B97F4A7C15;
    return static_cast<size_t>(hash ^ hash >> 32);
}

int CGQVSubscriptionManager::handle_subscription_message(const CGQVMessageInt& message) {
    CGQVClientProxy* client = message.sender;
    if (!client) return -1;
    const int handle = client->get_handle();
    const int type = message.subscribed_type;
    if (message.type <= QVMSG_SUBSCRIBE_KEY && !has_room(*client)) return -1;
    switch (message.type) {
        case QVMSG_SUBSCRIBE_ALL:
            events().message(23003, handle);
            add({Interest::Everything}, client);
            return 0;
        case QVMSG_SUBSCRIBE_TYPE:
            add({Interest::Type, type}, client);
            events().message(23005, handle, type);
            return 0;
        case QVMSG_SUBSCRIBE_KEY: {
            const int flags = message.key_flags & ~QVKEY_TEXT;  // a text key takes no part
            if (flags == QVKEY_INT) add({Interest::IntKey, type, message.int_key}, client);
            if (flags == QVKEY_ULONG) add({Interest::UlongKey, type, 0, message.ulong_key}, client);
            if (flags == (QVKEY_INT | QVKEY_ULONG))
                add({Interest::BothKeys, type, message.int_key, message.ulong_key}, client);
            const std::string text = message.text_key.data() ? std::string(message.text_key) : "(null)";
            events().message(23006, handle, type, flags, message.int_key,
                             static_cast<unsigned long>(message.ulong_key), text.c_str());
            return 0;
        }
        case QVMSG_UNSUBSCRIBE:
            events().message(23004, handle);  // asked for, and once more when it is done
            remove_client(client);
            return 0;
        default:
            _traceHigh(" [CGQVSubscriptionManager] Unsupported message type %d, message ID %d\n",
                       message.type, static_cast<int>(message.id));
            return 0;
    }
}

// For one more of this client. The log names whoever is refused, once.
bool CGQVSubscriptionManager::has_room(CGQVClientProxy& client) {
    const size_t count = client.subscriber->interests.size();
    if (count < own_interests) return true;
    if (shared_ >= most_shared_) tidy(1);
    if (count < most_interests && shared_ < most_shared_) return true;
    if (std::exchange(client.is_refusal_told, true)) return false;

    const std::string address = address_of(client.connection());
    const int has = static_cast<int>(count);
    static Seldom refusals(100);  // strangers who come again and again must not fill the disk
    if (count >= most_interests)
        events().message(12007, client.get_handle(), address.c_str(), has);
    else if (const int times = refusals.happened())
        events().message(12011, client.get_handle(), address.c_str(), has, times);
    return false;
}

int CGQVSubscriptionManager::populate_clients(const CGQVMessageInt& message,
                                              std::vector<CONN_HANDLE*>& recipients) const {
    const int type = message.type;
    const bool has_int = message.key_flags & QVKEY_INT, has_ulong = message.key_flags & QVKEY_ULONG;
    const size_t before = recipients.size();
    append({Interest::Everything}, message.id, recipients);
    append({Interest::Type, type}, message.id, recipients);
    if (has_int) append({Interest::IntKey, type, message.int_key}, message.id, recipients);
    if (has_ulong) append({Interest::UlongKey, type, 0, message.ulong_key}, message.id, recipients);
    if (has_int && has_ulong)
        append({Interest::BothKeys, type, message.int_key, message.ulong_key}, message.id, recipients);
    return static_cast<int>(recipients.size() - before);
}

void CGQVSubscriptionManager::append(const Interest& interest, uint64_t message,
                                     std::vector<CONN_HANDLE*>& recipients) const {
    const auto& lists = lists_[interest.kind];
    const auto found = lists.find(interest);
    if (found == lists.end()) return;
    for (Subscriber* each : found->second.subscribers)
        if (each->choose_for(message)) recipients.push_back(each->connection);
}

void CGQVSubscriptionManager::add(const Interest& interest, CGQVClientProxy* client) {
    Subscriber& subscriber = *client->subscriber;
    if (!subscriber.interests.insert(interest).second) return;
    if (subscriber.interests.size() > own_interests) ++shared_;
    lists_[interest.kind][interest].subscribers.push_back(&subscriber);
    tidy(2);  // more than came, or whoever subscribes and leaves without end would fill the memory
}

void CGQVSubscriptionManager::remove_client(CGQVClientProxy* client) {
    events().message(23004, client->get_handle());
    const size_t count = client->subscriber->interests.size();
    if (!count) return;
    client->subscriber->connection = nullptr;
    client->subscriber->departure = ++departures_;
    // Whoever has some of the shared ones goes first, so that others can have them.
    gone_.insert(
        count > own_interests ? gone_.begin() : gone_.end(),
        std::exchange(client->subscriber, std::make_unique<Subscriber>(Subscriber{client->connection()})));
}

void CGQVSubscriptionManager::tidy(int most) {
    size_t looked_at = 0;
    for (; most > 0 && looked_at < most_looked_at && !gone_.empty(); --most) {
        Subscriber& gone = *gone_.front();
        const auto interest = gone.interests.begin();
        auto& lists = lists_[interest->kind];
        // Clients that want the same often leave together, and are taken out of a list together.
        if (const auto found = lists.find(*interest);
            found != lists.end() && found->second.tidied < gone.departure) {
            auto& [subscribers, tidied] = found->second;
            looked_at += subscribers.size();
            std::erase_if(subscribers, [](const Subscriber* each) { return !each->connection; });
            tidied = departures_;
            if (subscribers.empty()) lists.erase(found);
        }
        gone.interests.erase(interest);

        const size_t left = gone.interests.size();
        if (left >= own_interests) --shared_;
        if (left == own_interests) gone_.push_back(std::move(gone_.front()));
        if (left == own_interests || left == 0) gone_.pop_front();
    }
}
