/*
 * Turns the bytes of a packet from one client into a message and passes it to the dispatcher. A
 * registration goes no further than here: confirm_connection answers it with a message of the
 * server's own, which is packed, read back like one that has arrived, and dispatched from this
 * client with the flag that marks it as not to be stored.
 */
#include "server/client.h"

#include <algorithm>
#include <string>

#include "server/dispatcher.h"
#include "server/events.h"

namespace {

constexpr int protocol_version = 0x10000;  // told in the confirmation of a registration
constexpr int largest_dump = 64000;        // of a packet that can't be read

}  // namespace

CGQVClientProxy::CGQVClientProxy(CONN_HANDLE* connection, CGQVMessageDispatcher& dispatcher)
    : connection_(connection), dispatcher_(dispatcher) {
    CGQVLogSystem::instance()->message(4520, get_handle());
}

CGQVClientProxy::~CGQVClientProxy() {
    CGQVLogSystem::instance()->message(4524, std::to_string(get_handle()).c_str());
}

int CGQVClientProxy::handle_data(const void* buffer, unsigned long length) {
    if (!buffer || !length) return -1;
    CGQVLogSystem* log = CGQVLogSystem::instance();
    _traceLow("New message has been recieved from client %d.\n", get_handle());

    CGQVMessageInt message;
    message.sender = this;
    message.packed = {static_cast<const char*>(buffer), length};
    switch (message.read()) {
        case CGQVMessageInt::Content::Fine:
            break;
        case CGQVMessageInt::Content::Unusable:
            return -1;
        case CGQVMessageInt::Content::Malformed:
            // The minimum is taken before the cast to int. Of 70000 bytes the first 64000 are
            // dumped, while the last argument still tells 70000.
            log->message_data(12002, static_cast<int>(std::min<unsigned long>(length, largest_dump)), buffer,
                              LOG_DATA_FMT_HEX, get_handle(), length);
            return -1;
    }
    if (message.type == QVMSG_REGISTER) {
        const int result = confirm_connection();
        log->message(result == 0 ? 22000 : 12003, get_handle());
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
    confirmation.sender = this;
    confirmation.packed = packed;
    // Reading fills in the fields from the packed bytes, as for received ones; if that fails, the
    // registration counts as failed and 12003 is logged.
    if (confirmation.read() != CGQVMessageInt::Content::Fine) return -1;
    return dispatcher_.dispatch_message(confirmation, true);
}
