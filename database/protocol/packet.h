// Messages as they travel: what one is to carry, written as a table, and one that was received.
#pragma once

#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

#include "database/protocol/protocol.h"
#include "foundation/messages/GCMessage.h"

namespace quorvane {

struct Attribute {
    unsigned id;
    enum { Integer, Text, Bytes, List } kind;
    int number = 0;  // or the length of the text or bytes
    const void* data = nullptr;

    Attribute(unsigned id, int value) : id(id), kind(Integer), number(value) {}
    Attribute(unsigned id, const char* text)
        : id(id), kind(Text), number(text ? int(strlen(text)) : 0), data(text) {}
    Attribute(unsigned id, const TKVList* list) : id(id), kind(List), data(list) {}
    Attribute(unsigned id, decltype(kind) kind, const void* data, int length)
        : id(id), kind(kind), number(length), data(data) {}
};
using Attributes = std::vector<Attribute>;
// A text or list that is absent is left out. False: one can't be added.
bool add(GCMessage& message, const Attributes& attributes);

// Read in place: whatever arrived, no read passes its end. It must not outlive the bytes.
class Packet {
public:
    Packet(const void* data, size_t size)
        : message_(new GCIMessage(data, size, GCIMessage::quiet)), data_(data), size_(size) {}

    bool is_readable() const { return !message_->is_error(); }
    int id() const { return message_->get_id(); }
    int request() const { return integer(IATR_REQUESTID); }
    int status() const {  // a DatabaseStatus or an error code; an absent one is a success
        return has(IATR_ERRORCODE) ? integer(IATR_ERRORCODE) : int(DBM_SUCCESS);
    }

    bool has(unsigned attribute) const { return message_->get_attr(attribute) != nullptr; }
    int integer(unsigned attribute) const;            // -1 when absent
    std::string_view text(unsigned attribute) const;  // without a closing zero; no data() when absent
    std::string_view bytes(unsigned attribute) const;
    KVListOwner list(unsigned attribute) const;  // null when absent or damaged

    const void* data() const { return data_; }
    size_t size() const { return size_; }

private:
    std::string_view value(unsigned attribute, msg_attr_type_t type, msg_attr_type_t or_type) const;

    std::unique_ptr<GCIMessage> message_;  // of 12 kB, while callbacks that poll are within each other
    const void* data_;
    size_t size_;
};

// Whether this reply is the last one to a request with this message id. Each request has exactly one: a
// procedure ends with MSG_PROCCOMPLETED or MSG_ERROR, whatever ends of rows came before, and DBM_ERROR tells
// of one row only.
bool is_last_reply(int request, const Packet& reply);

}  // namespace quorvane
