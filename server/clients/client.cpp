/*
 * Handles what one client has sent, a batch at a time. handle_messages passes each message to
 * handle_data, which reads it and either answers a registration or gives it to the dispatcher;
 * after the batch it flushes the dispatcher and the log database. An error in one message is
 * traced and doesn't keep the next ones from being handled. sends_log_records_ carries to the end
 * of the batch whether this client adds to the database's work.
 */
#include "server/clients/client.h"

#include <algorithm>
#include <string>

#include "foundation/threads/seldom.h"
#include "server/clients/dispatcher.h"
#include "server/events.h"
#include "server/log_database.h"

using quorvane::Seldom;

namespace {

constexpr int protocol_version = 0x10000;  // told in the confirmation of a registration
constexpr int largest_dump = 64000;        // of a packet that can't be read

}  // namespace

std::string address_of(CONN_HANDLE* client) {
    CONN_ADDRESS remote{};
    ConnGetAddress(client, nullptr, &remote);
    char text[128];
    return ConnAddressToStringDebug(&remote, text, sizeof text);
}

CGQVClientProxy::CGQVClientProxy(CONN_HANDLE* connection, CGQVMessageDispatcher& dispatcher)
    : subscriber(new Subscriber{connection}), connection_(connection), dispatcher_(dispatcher) {
    events().message(4520, get_handle());
}

CGQVClientProxy::~CGQVClientProxy() {
    events().message(4524, std::to_string(get_handle()).c_str());
}

void CGQVClientProxy::handle_messages(ConnMessages& messages) {
    sends_log_records_ = false;
    for (ConnMessage message; messages.next(message);)
        if (handle_data(message.data, message.size, message.packet) != 0)
            _traceLow("QV_NET_LISTENER: Message from client %d was processed with error.\n", get_handle());
    // The dispatcher may still hold a run that points into the received bytes, so it has to be
    // sent before this batch is left.
    dispatcher_.flush();
    log_database().flush();
    // A client is held back if this batch brought log records and the database is behind even
    // after the flush.
    if (sends_log_records_ && log_database().is_behind())
        ConnControl(connection_, CONNLIB_HOLD_SENDER, nullptr, 0);
}

int CGQVClientProxy::handle_data(const void* buffer, unsigned long length, const char* packet) {
    if (!buffer || !length) return -1;
    _traceLow("New message has been recieved from client %d.\n", get_handle());

    CGQVMessageInt message;
    message.sender = this;
    message.packed = {static_cast<const char*>(buffer), length};
    message.packet = packet;
    switch (message.read()) {
        case CGQVMessageInt::Content::Fine:
            break;
        case CGQVMessageInt::Content::Unusable:
            return -1;
        case CGQVMessageInt::Content::Malformed:
            // Any client can cause this at will, and must not fill the disk.
            static Seldom unreadable(10);
            // The limit is static, so all clients share it. happened() gives 0 when this one isn't
            // to be told; with 4, this packet is dumped and 12005 tells of 3 others.
            if (const int count = unreadable.happened()) {
                events().message_data(12002, static_cast<int>(std::min<unsigned long>(length, largest_dump)),
                                      buffer, LOG_DATA_FMT_HEX, get_handle(), length);
                if (count > 1) events().message(12005, count - 1);
            }
            return -1;
    }
    if (message.type == QVMSG_LOG_RECORD) sends_log_records_ = true;
    if (message.type == QVMSG_REGISTER) {
        const int result = confirm_connection();
        if (result == 0)
            events().message(22000, get_handle());
        else
            events().message(12003, get_handle());
        return result;
    }
    return dispatcher_.dispatch_message(message, false);
}

int CGQVClientProxy::confirm_connection() {
    const QVMessageOwner form(qvAllocMessage());
    if (!form) return -1;
    form->msgType = QVMSG_REGISTERED;
    form->msgKey.iFlags = QVKEY_INT;
    form->msgKey.iKeyValue = protocol_version;
    const std::string packed = pack_hub_message(form.get());

    CGQVMessageInt confirmation;
    // The sender is the client to be answered, and no packet is set: the dispatcher first flushes
    // a waiting run, so the confirmation doesn't overtake earlier messages.
    confirmation.sender = this;
    confirmation.packed = packed;
    if (confirmation.read() != CGQVMessageInt::Content::Fine) return -1;
    return dispatcher_.dispatch_message(confirmation, true);
}
