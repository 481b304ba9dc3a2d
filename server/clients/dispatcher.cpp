/*
 * Sends messages on to the clients that are to get them, sparing searches and writes where it can.
 * dispatch_message numbers a message, then either lengthens the waiting run or has find_recipients
 * look up who gets it. add_to_run gathers neighbouring packets with equal recipients, and flush
 * writes them in one call. Messages without a packet and those for the server are written at once,
 * after the run before them.
 */
#include "server/clients/dispatcher.h"

#include <string>

#include "server/clients/client.h"
#include "server/events.h"
#include "server/log_database.h"

using quorvane::number_of;

static void log_arrival(const CGQVMessageInt& message, int sender) {
    // A key that is absent has null data; an empty one is logged as empty text.
    const std::string text = message.text_key.data() ? std::string(message.text_key) : "(null)";
    const auto id = static_cast<unsigned long>(message.id),
               ulong_key = static_cast<unsigned long>(message.ulong_key);
    events().message(23000, id, message.type, sender);
    events().message(23010, id, sender, message.type, message.priority, message.origin, message.key_flags,
                     message.int_key, ulong_key, text.c_str());
    if (events().get_trace_level() >= TL_LOW) {
        char guid[g_uuid_text_size];
        g_uuid_to_string(&message.guid, guid);
        _traceLow("Message from %d unpacked: GUID='%s', type=%d, key={%d:%d:%lu:'%s'}, datalen=%d\n", sender,
                  guid, message.type, message.key_flags, message.int_key, ulong_key, text.c_str(),
                  static_cast<int>(message.data.size()));
    }
}

static void report(int error, const std::vector<CONN_HANDLE*>& recipients) {
    if (error == CONN_SUCCESS) return;
    for (CONN_HANDLE* recipient : recipients)
        if (ConnIsValidConnection(recipient) != CONN_SUCCESS)
            _traceNormal("The message to client %d wasn't sent with error %d.\n", number_of(recipient),
                         error);
}

int CGQVMessageDispatcher::dispatch_message(CGQVMessageInt& message, bool bDoNotStore) {
    const bool follows = run_.begin && message.packet == run_.end;
    // Asked at the start of a run, so that its later messages cost no further question.
    if (!follows) is_watched_ = events().wants(LOG_MSG_DEBUG);
    const int sender = message.sender ? message.sender->get_handle() : 0;
    message.id = ++last_id_;
    if (is_watched_ && !bDoNotStore) log_arrival(message, sender);
    if (message.type == QVMSG_LOG_RECORD && !bDoNotStore && !message.data.empty())
        log_database().store(message.data);

    // Same address as the message before it, so the same clients get it: moving the end takes it
    // in, without a search. This needs the subscriptions unchanged since the run began, which the
    // flush below sees to.
    if (follows && message.address() == run_.address && !is_watched_) {
        run_.end = message.packed.data() + message.packed.size();
        return 0;
    }
    const bool for_server =
        message.type > 100 && message.type <= 300;  // to log in or subscribe: may change who gets what
    // A message for the server is written at once and may change subscriptions, so the run
    // gathered under the old ones leaves first.
    if (for_server || !follows) flush();
    find_recipients(message);
    const auto id = static_cast<unsigned long>(message.id);
    if (is_watched_) events().message(23001, id, message.type, sender, static_cast<int>(recipients_.size()));
    if (message.packet && !for_server)
        add_to_run(message);
    else if (!recipients_.empty() && !message.packed.empty())
        report(ConnWriteAll(recipients_.data(), static_cast<int>(recipients_.size()), message.packed.data(),
                            message.packed.size()),
               recipients_);
    if (is_watched_) events().message(23002, id, message.type, sender, 0);
    return 0;
}

void CGQVMessageDispatcher::find_recipients(const CGQVMessageInt& message) {
    recipients_.clear();
    if (message.type == QVMSG_REGISTERED && message.sender &&
        message.sender->subscriber->choose_for(message.id))
        recipients_.push_back(message.sender->connection());
    // Takes effect before the recipients are looked up, so a new subscription can already bring
    // the subscriber this very message.
    if (message.type > 200 && message.type <= 300)  // subscribes, or ends that
        subscriptions_.handle_subscription_message(message);
    subscriptions_.populate_clients(message, recipients_);
}

void CGQVMessageDispatcher::add_to_run(const CGQVMessageInt& message) {
    // Another address can still have the same recipients, and then the run goes on. With no
    // recipients a run is kept too, which spares the search for its next messages.
    if (recipients_ != run_.recipients) flush();
    if (!run_.begin) {
        run_.begin = message.packet;
        run_.recipients.swap(recipients_);
    }
    run_.end = message.packed.data() + message.packed.size();
    run_.address = message.address();
}

void CGQVMessageDispatcher::flush() {
    if (run_.begin && !run_.recipients.empty())
        report(ConnWritePackets(run_.recipients.data(), static_cast<int>(run_.recipients.size()), run_.begin,
                                run_.end),
               run_.recipients);
    run_.begin = run_.end = nullptr;
}
