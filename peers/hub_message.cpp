/*
 * Translates a form to an attribute message and its bytes, and back. Sending goes from
 * pack_hub_message through QVMessage2msg to msg_pack; receiving goes from msg_unpack0 through
 * msg2QVMessage into a form new from qvAllocMessage. A form owns its text, lists and data, and a
 * failure on the way in drops it together with what was already filled in.
 */
#include "peers/hub_message.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "foundation/version.h"

_TQVMessage* qvAllocMessage() {
    // Zeroed memory leaves each pointer null, so qvFreeMessage can take a form at any stage of
    // being filled.
    auto* form = static_cast<_TQVMessage*>(std::calloc(1, sizeof(_TQVMessage)));
    if (!form) return nullptr;
    g_uuid_create(&form->msgGUID);
    form->msgPriority = QVMSG_PRIORITY_NORMAL;
    form->timeGenerated = form->timeReceived = std::time(nullptr);
    return form;
}

void qvFreeMessage(_TQVMessage* form) {
    if (!form) return;
    std::free(form->msgKey.szKeyValue);
    if (form->pkvlKey) TKVListFree(form->pkvlKey);
    if (form->pkvlData) TKVListFree(form->pkvlData);
    std::free(form->pvData);
    std::free(form);
}

// An absent number counts as 0.
static int number(const message* msg, int id) {
    const attrib* attribute = msg_find_attrib(msg, id);
    return attribute && attribute->attr_type == attr_int
               ? static_cast<int>(attribute->_attr_value_union._attr_int_value)
               : 0;
}

static bool is_binary(const attrib* attribute) {
    return attribute->attr_type == attr_bstring || attribute->attr_type == attr_binary;
}

// Expects a form whose pointers are still null, since it sets them without freeing what was there.
// A wrong type is found before anything is written, but a failed malloc at the end leaves a
// half-filled form that the caller still has to free.
int msg2QVMessage(const message* msg, _TQVMessage* form) {
    if (!msg || !form) return -1;
    const attrib* text = msg_find_attrib(msg, QVATTR_KEY_TEXT);
    const attrib* key_list = msg_find_attrib(msg, QVATTR_KEY_LIST);
    const attrib* data_list = msg_find_attrib(msg, QVATTR_DATA_LIST);
    if ((text && text->attr_type != attr_string) || (key_list && !is_binary(key_list)) ||
        (data_list && !is_binary(data_list)))
        return -1;

    form->msgGUID.Data1 = static_cast<uint32_t>(number(msg, 0));
    form->msgGUID.Data2 = static_cast<uint16_t>(number(msg, 1));
    form->msgGUID.Data3 = static_cast<uint16_t>(number(msg, 2));
    // qvAllocMessage has put a new GUID here. Without this, a message that lacks the last part
    // would keep eight bytes of it.
    std::memset(form->msgGUID.Data4, 0, sizeof form->msgGUID.Data4);
    int length = 0;
    const unsigned char* guid_end = msg_get_binary_attrib_value(msg, QVATTR_GUID_END, &length);
    if (guid_end && length == sizeof form->msgGUID.Data4) std::memcpy(form->msgGUID.Data4, guid_end, length);

    form->msgType = number(msg, QVATTR_TYPE);
    form->msgPriority = number(msg, QVATTR_PRIORITY);
    form->msgOrigin = number(msg, QVATTR_ORIGIN);
    form->msgKey.iFlags = number(msg, QVATTR_KEY_FLAGS);
    form->msgKey.iKeyValue = number(msg, QVATTR_KEY_INT);
    // Through 32 unsigned bits, because a long may have 64: 0xF0000000 travels as a negative int
    // and would otherwise widen to 0xFFFFFFFFF0000000.
    form->msgKey.ulKeyValue = static_cast<uint32_t>(number(msg, QVATTR_KEY_ULONG));
    if (text) form->msgKey.szKeyValue = strdup(text->_attr_value_union._attr_string_value);
    if (key_list) form->pkvlKey = msg_get_kvlist_value(key_list);
    form->timeGenerated = static_cast<uint32_t>(number(msg, QVATTR_TIME_GENERATED));
    // QVMessage2msg doesn't write this attribute, so the time that qvAllocMessage set gives way to
    // 0.
    form->timeReceived = static_cast<uint32_t>(number(msg, QVATTR_TIME_RECEIVED));
    form->mtSubscrType = number(msg, QVATTR_SUBSCRIBED_TYPE);
    if (data_list) form->pkvlData = msg_get_kvlist_value(data_list);

    const unsigned char* data = msg_get_binary_attrib_value(msg, QVATTR_DATA, &length);
    // The data counts only if the separate length agrees. With 3 bytes and a length of 4 the
    // message is accepted, but pvData stays null.
    if (data && length > 0 && length == number(msg, QVATTR_DATA_LENGTH)) {
        form->pvData = static_cast<unsigned char*>(std::malloc(length));
        if (!form->pvData) return -1;
        std::memcpy(form->pvData, data, length);
        form->lDataLength = length;
    }
    return 0;
}

// The order of the calls shows in the bytes: the attribute added last comes first in the packet.
// Reading goes by id and doesn't depend on it.
int QVMessage2msg(const _TQVMessage* form, message* msg) {
    if (!form || !msg) return -1;
    msg_add_int_attrib(msg, 0, static_cast<int32_t>(form->msgGUID.Data1));
    msg_add_int_attrib(msg, 1, form->msgGUID.Data2);
    msg_add_int_attrib(msg, 2, form->msgGUID.Data3);
    msg_add_binary_attrib(msg, QVATTR_GUID_END, form->msgGUID.Data4, sizeof form->msgGUID.Data4);
    msg_add_int_attrib(msg, QVATTR_TYPE, form->msgType);
    msg_add_int_attrib(msg, QVATTR_PRIORITY, form->msgPriority);
    msg_add_int_attrib(msg, QVATTR_ORIGIN, form->msgOrigin);
    const _TQVMessageKey& key = form->msgKey;
    msg_add_int_attrib(msg, QVATTR_KEY_FLAGS, key.iFlags);
    // A key travels only if its flag is set; a value without the flag is dropped, and the receiver
    // reads 0.
    if (key.iFlags & QVKEY_INT) msg_add_int_attrib(msg, QVATTR_KEY_INT, key.iKeyValue);
    if (key.iFlags & QVKEY_ULONG)
        msg_add_int_attrib(msg, QVATTR_KEY_ULONG, static_cast<int32_t>(key.ulKeyValue));
    if (key.iFlags & QVKEY_TEXT && key.szKeyValue)
        msg_add_string_attrib(msg, QVATTR_KEY_TEXT, key.szKeyValue);
    // The lists have no flag of their own: being there is enough.
    if (form->pkvlKey) msg_add_kvlist(msg, QVATTR_KEY_LIST, form->pkvlKey);
    msg_add_int_attrib(msg, QVATTR_TIME_GENERATED, form->timeGenerated);
    msg_add_int_attrib(msg, QVATTR_SUBSCRIBED_TYPE, form->mtSubscrType);
    if (form->pvData && form->lDataLength > 0) {
        msg_add_int_attrib(msg, QVATTR_DATA_LENGTH, form->lDataLength);
        msg_add_binary_attrib(msg, QVATTR_DATA, form->pvData, static_cast<int>(form->lDataLength));
    }
    if (form->pkvlData) msg_add_kvlist(msg, QVATTR_DATA_LIST, form->pkvlData);
    return 0;
}

std::string pack_hub_message(const _TQVMessage* form) {
    // The type goes out twice, in the head of the packet and as QVATTR_TYPE. msg2QVMessage reads
    // only the attribute. A null form gets as far as the next line, which refuses it.
    const MessageOwner msg(msg_create(form ? static_cast<unsigned>(form->msgType) : 0));
    if (QVMessage2msg(form, msg.get()) != 0) return {};
    std::string packed(static_cast<size_t>(msg_get_packed_size(msg.get())), '\0');
    // Cuts the string to what was really written, in case that is less than the size asked for.
    packed.resize(static_cast<size_t>(msg_pack(msg.get(), packed.data(), static_cast<int>(packed.size()))));
    return packed;
}

QVMessageOwner unpack_hub_message(const void* data, size_t size) {
    const MessageOwner msg(msg_unpack0(data, size));
    QVMessageOwner form(qvAllocMessage());
    // Covers all failures at once: bytes that don't unpack, no memory for the form, or an
    // attribute of the wrong type.
    if (msg2QVMessage(msg.get(), form.get()) != 0) form.reset();
    return form;
}

int qvGetProtocolVersion(const _TQVMessage* form) {
    // Without the flag the integer key means nothing, even in a 102.
    const bool tells = form && form->msgType == QVMSG_REGISTERED && form->msgKey.iFlags & QVKEY_INT;
    return tells ? form->msgKey.iKeyValue : 0;
}

const char* gmessagelib_get_version_info() {
    return system_version;
}
