// A client's message: the hub reads the same from it in place as its subscribers do with the client library.
#include <cstdlib>

#include "server/clients/message.h"

using namespace quorvane;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using Content = CGQVMessageInt::Content;
    CGQVMessageInt hub;
    hub.packed = {reinterpret_cast<const char*>(data), size};
    const Content content = hub.read();
    const MessageOwner whole(msg_unpack0(data, size));
    // Both sides have to agree on whether the message can be read at all: Malformed exactly when
    // unpacking gives nothing.
    if ((content == Content::Malformed) != !whole) abort();
    if (!whole) return 0;
    const QVMessageOwner client(qvAllocMessage());
    // A readable message is Unusable exactly when the client library can't turn it into its own
    // form.
    if ((content == Content::Unusable) != (msg2QVMessage(whole.get(), client.get()) != 0)) abort();
    if (content == Content::Unusable) return 0;

    // An absent number is -1 in the hub and 0 at the client. So -1 against 0 is no difference, -1
    // against 5 is one.
    const auto differ = [](int in_hub, int in_client) {
        return in_hub != in_client && (in_hub != -1 || in_client);
    };
    const _TQVMessageKey& key = client->msgKey;
    // The client's text key ends at its first null byte, so c_str() cuts the hub's there as well:
    // of five bytes with a null in third place, two are compared.
    if (differ(hub.type, client->msgType) || differ(hub.origin, client->msgOrigin) ||
        differ(hub.priority, client->msgPriority) || hub.key_flags != key.iFlags ||
        differ(hub.int_key, key.iKeyValue) || differ(int(hub.ulong_key), int(key.ulKeyValue)) ||
        differ(hub.subscribed_type, client->mtSubscrType) ||
        g_uuid_compare(&hub.guid, &client->msgGUID) != 0 ||
        hub.data != std::string_view(reinterpret_cast<char*>(client->pvData), size_t(client->lDataLength)) ||
        (key.szKeyValue && std::string(hub.text_key).c_str() != std::string_view(key.szKeyValue)))
        abort();
    return 0;
}
