#include "database/protocol/packet.h"

namespace quorvane {

static size_t add(GCMessage& message, const Attribute& value) {
    switch (value.kind) {
        case Attribute::Integer:
            return message.add_int_attrib(value.id, value.number);
        case Attribute::Text:
            return message.add_string_attrib_with_length(value.id, static_cast<const char*>(value.data),
                                                         value.number);
        case Attribute::Bytes:
            return message.add_binary_attrib(value.id, value.data, value.number);
        case Attribute::List:
            return message.add_kvlist_attrib(value.id, static_cast<const TKVList*>(value.data));
    }
    return 0;
}

bool add(GCMessage& message, const Attributes& attributes) {
    bool is_complete = true;
    for (const Attribute& value : attributes)
        if (value.data || value.kind == Attribute::Integer || value.kind == Attribute::Bytes)
            is_complete = add(message, value) && is_complete;
    return is_complete;
}

int Packet::integer(unsigned attribute) const {
    const gc_attr_t* found = message_->get_attr(attribute);
    return found && (found->type == attr_int || found->type == attr_long) ? int(found->value.lval) : -1;
}

std::string_view Packet::value(unsigned attribute, msg_attr_type_t type, msg_attr_type_t or_type) const {
    const gc_attr_t* found = message_->get_attr(attribute);
    if (!found || (found->type != type && found->type != or_type)) return {};
    return found->bytes();
}

std::string_view Packet::text(unsigned attribute) const {
    return value(attribute, attr_string, attr_string);
}

std::string_view Packet::bytes(unsigned attribute) const {
    return value(attribute, attr_bstring, attr_binary);
}

KVListOwner Packet::list(unsigned attribute) const {
    return KVListOwner(message_->dup_kvlist(attribute));
}

bool is_last_reply(int request, const Packet& reply) {
    switch (reply.id()) {
        case MSG_ERROR:
        case MSG_COMMITED:
        case MSG_DBOPENED:
        case MSG_DBCLOSED:
        case MSG_SQLEXECUTED:
        case MSG_PROCCOMPLETED:
        case MSG_CLIENTSTARTED:
        case MSG_DONE:
        case MSG_COMMITON:
        case MSG_COMMITOFF:
        case MSG_VERSION:
        case MSG_RECONNECTED:
        case MSG_CREATEDBIND:
        case MSG_CLOSEDBIND:
        case MSG_LOCALE:
        case MSG_RETRIEVED_CASS:
        case MSG_EOJ:
        case MSG_DISCONNECTED:
        case MSG_CONNLOST:
        case MSG_LOSTDB:
            return true;
        case MSG_RETRIEVED:
        case MSG_RETRIEVED2:
            return request != MSG_EXEPROC && reply.status() != DBM_SUCCESS && reply.status() != DBM_ERROR;
        default:
            return false;
    }
}

}  // namespace quorvane
