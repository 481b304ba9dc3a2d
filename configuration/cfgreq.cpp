#include "configuration/cfgreq.h"

#include <algorithm>
#include <memory>

#include "configuration/cfgdesc.h"
#include "configuration/codec/cfgpack.h"
#include "foundation/messages/GCMessage.h"

using namespace quorvane;

namespace {

// The first letter of an attribute's name tells the kind of its value.
char kind_of(unsigned long attribute) {
    return cfg_dictionary().get_messageattribute(attribute)->name[0];
}

// Calls the function for each parameter until it says false.
template <class Function>
bool each_parameter(const cfglib_message* row, Function function) {
    if (!row) return function(cfglib_messageparam{IATRCFG_REQUESTID, 0, 0});
    for (auto* node = row->params.get_first_node(); node; node = row->params.get_next_node(node))
        if (!function(node->Value)) return false;
    return true;
}

}  // namespace

// ---- Values

const cfglib_message* cfg_message::row() const {
    return cfg_dictionary().get_message(static_cast<unsigned long>(id_));
}

const char* cfg_message::name() const {
    const cfglib_message* found = row();
    return found ? found->name.CStr() : "unknown message";
}

const cfg_message::Value* cfg_message::find(int attribute) const {
    const auto found = std::find_if(values_.begin(), values_.end(),
                                    [=](const Entry& entry) { return entry.attribute == attribute; });
    return found == values_.end() ? nullptr : &found->value;
}

cfg_message::Value& cfg_message::value_of(int attribute) {
    if (const Value* found = find(attribute)) return const_cast<Value&>(*found);
    return values_.emplace_back(Entry{attribute, 0}).value;
}

int cfg_message::get_int(int attribute) const {
    const int* value = std::get_if<int>(find(attribute));
    return value ? *value : 0;
}
const char* cfg_message::get_string(int attribute) const {
    const std::string* value = std::get_if<std::string>(find(attribute));
    return value ? value->c_str() : nullptr;
}
TKVList* cfg_message::get_list(int attribute) const {
    const KVListOwner* value = std::get_if<KVListOwner>(find(attribute));
    return value ? value->get() : nullptr;
}

// ---- Bytes

std::string cfg_message::encode() const {
    GCMessage out(static_cast<unsigned>(id_), nullptr, 0);
    const bool is_written = each_parameter(row(), [&](const cfglib_messageparam& parameter) {
        const auto id = static_cast<gc_id_t>(parameter.attr_id);
        const Value* value = find(static_cast<int>(id));
        if (const int* number = std::get_if<int>(value)) return out.add_int_attrib(id, *number) != 0;
        if (const std::string* text = std::get_if<std::string>(value))
            return out.add_string_attrib_with_length(id, text->data(), static_cast<int>(text->size())) != 0;
        if (const KVListOwner* list = std::get_if<KVListOwner>(value); list && *list)
            return out.add_kvlist_attrib(id, list->get()) != 0;
        return true;
    });
    return is_written && out.get_size() ? std::string(out.get_buffer(), out.get_size()) : "";
}

bool cfg_message::decode(const void* data, size_t size, cfg_message& message) {
    GCIMessage in(data, size, GCIMessage::quiet);
    if (in.is_error()) return false;
    message = cfg_message(in.get_id());
    return each_parameter(message.row(), [&](const cfglib_messageparam& parameter) {
        const auto id = static_cast<gc_id_t>(parameter.attr_id);
        const gc_attr_t* attribute = in.get_attr(id);
        if (!attribute) return true;
        const int place = static_cast<int>(id);
        switch (kind_of(id)) {
            case 'I':
                message.set_int(place, static_cast<int>(attribute->value.lval));
                return attribute->type == attr_int;
            case 'S': {
                if (attribute->type != attr_string) return false;
                const std::string_view text = attribute->bytes();
                message.set_string(place, text);
                return text.find('\0') == text.npos;  // what follows it would be lost on the way
            }
            default: {
                KVListOwner list(in.dup_kvlist(id));
                if (!list) return false;
                message.value_of(place) = std::move(list);
                return true;
            }
        }
    });
}

namespace quorvane {

// ---- Requests and their answers

int completing_event(int request) {
    switch (request) {  // those whose answer isn't what follows them in the dictionary
        case MSGCFG_GETOBJECTINFO:
        case MSGCFG_GETOBJECTINFOEX:
        case MSGCFG_GETBRIEFINFO:
        case MSGCFG_GETACLBRIEFINFO:
            return CFGEndObjectList;
        case MSGCFG_RESTORESESSION:
            return CFGClientRegistered;
        case MSGCFG_ADDOBJECTTOFOLDER:
            return CFGObjectAdded;
        case MSGCFG_UNREGISTEROBJECTTYPEEX:
            return CFGUnregistered;
        case MSGCFG_REGISTEROBJECTTYPEEX:
            return CFGRegistered;
    }
    cfglib_table<cfglib_message>::Cursor cursor = nullptr;
    bool is_behind = false;
    while (const cfglib_message* row = cfg_dictionary().get_message(cursor)) {
        is_behind |= row->id == static_cast<unsigned long>(request);
        if (is_behind && row->event_type != CFGUnknownEvent) return static_cast<int>(row->event_type);
    }
    return CFGUnknownEvent;
}

// ---- Items

namespace {

// What the texts of an attribute hold. Null for one that holds no items.
const Record* content_of(const cfg_message& message, int attribute) {
    const Record* content = nullptr;
    const int object_type = message.get_int(IATRCFG_OBJECTTYPE);
    each_parameter(message.row(), [&](const cfglib_messageparam& parameter) {
        if (parameter.attr_id != static_cast<unsigned long>(attribute)) return true;
        if (parameter.style & 0x8)
            content = find_record(Family::object, object_type);
        else if (parameter.style & 0x20)
            content = find_record(Family::brief, object_type);
        else if (parameter.style & 0x40)
            content = find_record(Family::delta, object_type);
        else if (attribute == SATRCFG_PACKAGESINFO)
            content = find_record(Family::structure, 1042);
        else if (const auto* value = cfg_dictionary().get_messageattribute(parameter.attr_id))
            if (const auto* syntax = cfg_dictionary().get_syntax(value->syntax_id);
                syntax && syntax->style == 0x2)
                content = find_record(Family::structure, static_cast<int>(syntax->ref_id));
        return false;
    });
    return content;
}

bool is_tagged(int message, int protocol) {
    switch (message) {
        case MSGCFG_ADDOBJECT:
        case MSGCFG_ADDOBJECTTOFOLDER:
        case MSGCFG_CHANGEOBJECT:
            return protocol >= CFGProtocolTaggedChanges;
        case MSGCFG_OBJECTINFO2:
        case MSGCFG_OBJECTADDED2:
        case MSGCFG_OBJECTADDEDEX:
        case MSGCFG_OBJECTCHANGED2:
        case MSGCFG_OBJECTCHANGEDEX:
        case MSGCFG_UPDATEPACKAGES:
            return true;
        default:
            return false;
    }
}

// Of the form that the message has.
template <class... Arguments>
std::unique_ptr<cfg_std_packer> make_packer(const cfg_message& message, int protocol,
                                            Arguments... arguments) {
    std::unique_ptr<cfg_std_packer> packer;
    if (is_tagged(message.id(), protocol))
        packer = std::make_unique<cfg_new_packer>(arguments...);
    else
        packer = std::make_unique<cfg_old_packer>(arguments...);
    packer->set_protocol_id(static_cast<unsigned long>(protocol));
    return packer;
}

}  // namespace

bool pack_items(cfg_message& message, int attribute, int protocol, std::span<const void* const> items) {
    const Record* content = content_of(message, attribute);
    if (!content) return false;
    constexpr size_t reserve = 1024;
    const auto packer = make_packer(message, protocol, reserve);
    for (const void* item : items)
        if (!cfgobj_processor(*content, const_cast<void*>(item)).pack(*packer)) return false;
    message.set_string(attribute, {packer->str(), static_cast<size_t>(packer->str_size())});
    return true;
}

bool unpack_items(const cfg_message& message, int attribute, int protocol, std::vector<Item>& items) {
    const char* text = message.get_string(attribute);
    if (!text || !*text) return true;
    const Record* content = content_of(message, attribute);
    if (!content) return false;
    const size_t size = std::strlen(text);
    const auto packer = make_packer(message, protocol, text, size);
    // A count in the message is the peer's word; the end of the text is not.
    do {
        cfgobj_processor item(*content, nullptr);
        const bool is_read = item.unpack(*packer);
        items.push_back(own(*content, item.object_data));
        if (!is_read || !item.object_data) return false;
    } while (is_tagged(message.id(), protocol) && static_cast<size_t>(packer->str_size()) < size);
    return true;
}

// ---- Passwords

bool pack_password(std::string_view password, int protocol, std::string& text) {
    if (protocol >= CFGProtocolEncryptedPasswords) return aes_crypter.encrypt(password, text);
    text = password;
    return true;
}

bool unpack_password(std::string_view text, int protocol, std::string& password) {
    if (protocol >= CFGProtocolEncryptedPasswords) return aes_crypter.decrypt(text, password);
    password = text;
    return true;
}

}  // namespace quorvane
