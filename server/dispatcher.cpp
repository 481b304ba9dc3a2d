/*
 * Numbers each message, works out who gets it, stores log records and writes the received bytes to
 * all recipients with one call. dispatch_message() runs these steps in order and hands the
 * recipients to distribute() through `recipients_`. That list is refilled for each message, so a
 * nested call would replace the one still in use. The log events around the steps are written only
 * while debug messages are wanted.
 */
#include "server/dispatcher.h"

#include <string>

#include "server/client.h"
#include "server/events.h"
#include "server/log_database.h"

static void log_arrival(const CGQVMessageInt& message, int sender) {
    CGQVLogSystem* log = CGQVLogSystem::instance();
    // A key without data is shown as "(null)", which tells it from an empty one.
    const std::string text = message.text_key.data() ? std::string(message.text_key) : "(null)";
    const auto id = static_cast<unsigned long>(message.id),
               ulong_key = static_cast<unsigned long>(message.ulong_key);
    log->message(23000, id, message.type, sender);
    log->message(23010, id, sender, message.type, message.priority, message.origin, message.key_flags,
                 message.int_key, ulong_key, text.c_str());
    // The check spares making the GUID text for a line that wouldn't be written.
    if (log->get_trace_level() >= TL_LOW) {
        char guid[g_uuid_text_size];
        g_uuid_to_string(&message.guid, guid);
        _traceLow("Message from %d unpacked: GUID='%s', type=%d, key={%d:%d:%lu:'%s'}, datalen=%d\n", sender,
                  guid, message.type, message.key_flags, message.int_key, ulong_key, text.c_str(),
                  static_cast<int>(message.data.size()));
    }
}

int CGQVMessageDispatcher::dispatch_message(CGQVMessageInt& message, bool bDoNotStore) {
    CGQVLogSystem* log = CGQVLogSystem::instance();
    const bool watched = log->wants(LOG_MSG_DEBUG);  // most of the time nobody watches each message
    const int sender = message.sender ? message.sender->get_handle() : 0;
    message.id = ++last_id_;
    if (watched && !bDoNotStore) log_arrival(message, sender);

    recipients_.clear();
    if (message.type == QVMSG_REGISTERED && message.sender && message.sender->choose_for(message.id))
        recipients_.push_back(message.sender->connection());
    // Types 201 to 300 go to the subscription manager before the recipients are gathered, so a new
    // subscription already counts for the message that made it.
    if (message.type > 200 && message.type <= 300) subscriptions_.handle_subscription_message(message);
    subscriptions_.populate_clients(message, recipients_);

    const auto id = static_cast<unsigned long>(message.id);
    if (watched) log->message(23001, id, message.type, sender, static_cast<int>(recipients_.size()));
    if (message.type == QVMSG_LOG_RECORD && !bDoNotStore && !message.data.empty())
        log_database().store(message.data);
    distribute(message);
    if (watched) log->message(23002, id, message.type, sender, 0);
    return 0;
}

void CGQVMessageDispatcher::distribute(const CGQVMessageInt& message) {
    if (recipients_.empty() || message.packed.empty()) return;
    // One error stands for the whole set, so the connections are checked one by one afterwards to
    // name those that are no longer valid.
    const int error = ConnWriteAll(recipients_.data(), static_cast<int>(recipients_.size()),
                                   message.packed.data(), message.packed.size());
    if (error == CONN_SUCCESS) return;
    for (CONN_HANDLE* recipient : recipients_)
        if (ConnIsValidConnection(recipient) != CONN_SUCCESS)
            _traceNormal("The message to client %d wasn't sent with error %d.\n", handle_number(recipient),
                         error);
}
