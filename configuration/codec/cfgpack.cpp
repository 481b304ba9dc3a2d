/*
 * Turns configuration objects into a packer's text and back, driven by tables of records and
 * fields instead of code for each type. pack_item and unpack_item choose by the kind of a type,
 * and the functions for records, lists and pairs call them again for their members, so nesting is
 * recursion. cfgobj_processor adds the class and type number that select the record, and the
 * free-standing functions at the end set up a packer and run one object through it. Writing and
 * reading walk the same tables with the same protocol tests, so both sides of a text need the same
 * protocol number.
 */
#include "configuration/codec/cfgpack.h"

#include <cstring>
#include <vector>

#include "configuration/cfgdesc.h"
#include "configuration/codec/cfgpackschema.h"
#include "configuration/items/cfgacl.h"
#include "configuration/items/cfgalloc.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/kvlist.h"
#include "foundation/lists/kvlist_packed.h"

using namespace quorvane;

namespace {

// A reference, not a copy: unpack_item and pack recognise access lists by the address of this
// record.
const Record& acl_record = records[CfgACL_place];

// Only the tagged form heeds it.
bool hides_passwords(const cfg_pack_interface& packer) {
    // 364 itself still counts as not hiding. Writing and reading both ask here, so a text written
    // under 365 can't be read as one of 364 where it holds passwords.
    return packer.get_protocol_id() > 364;
}

bool travels(const Field& field, const cfg_pack_interface& packer) {
    return packer.get_protocol_id() >= field.min_protocol;
}

// The elements of a list as they travel: to old peers a record is its first field alone. That field stands at
// the record's beginning, so a pointer to the one is a pointer to the other.
Type element_type(const Field& field, const cfg_pack_interface& packer) {
    // A bare_protocol of 0 means that the record is never cut down. Otherwise the limit is
    // inclusive: with 100, a peer of protocol 100 gets the first field alone, and one of 101 the
    // whole record.
    const bool is_bare = field.bare_protocol && packer.get_protocol_id() <= field.bare_protocol;
    return is_bare ? field.type.record->fields.front().type : field.type;
}

cfglib_var_t kind_of(Type type) {
    // Indexed by the number of the Kind, so the order here has to follow that enumeration, and a
    // new kind needs its entry.
    constexpr cfglib_var_t kinds[] = {CPVT_INT, CPVT_LONG, CPVT_ULONG, CPVT_STRING, CPVT_KVLIST, CPVT_STRUCT};
    return kinds[static_cast<int>(type.kind)];
}

// ---- Writing

bool write_pairs(cfg_pack_interface& packer, const char* name, unsigned id, const TKVList* list, int depth);

bool write_pair(cfg_pack_interface& packer, const TKVPair& pair, int depth) {
    const auto& value = pair._value;
    switch (pair.type) {
        case KVTypeString:
            // The key must be exactly "password", in lower case; it counts at every depth, as
            // nested lists come through here too. read_pair makes the same test, or it would take
            // the hidden text for a plain one.
            return pack_value(packer, pair.key, 0, cfglib_var(value._string_value),
                              hides_passwords(packer) && std::strcmp(pair.key, "password") == 0);
        case KVTypeInt:
            return pack_value(packer, pair.key, 0, cfglib_var(value._int_value));
        case KVTypeBinary:
            return pack_value(packer, pair.key, 0, {CPVT_BINARY, value._binary_value, size_t(pair.length)});
        case KVTypeList:
            return write_pairs(packer, pair.key, 0, value._list_value, depth + 1);
        default:
            return true;  // wide texts don't travel
    }
}

bool write_pairs(cfg_pack_interface& packer, const char* name, unsigned id, const TKVList* list, int depth) {
    // pack_item starts at depth 1, so max_list_depth levels pass. One level more fails the whole
    // object instead of cutting the list off.
    return depth <= max_list_depth && pack_container(packer, name, id, {CPVT_KVLIST, list}, [&] {
               for (const TKVPair* pair = list->list; pair; pair = pair->kv_next)
                   if (!write_pair(packer, *pair, depth)) return false;
               return true;
           });
}

bool write_field(cfg_pack_interface& packer, const Field& field, const void* record) {
    const char* const name = field.wire_name;
    // With id 0 the packer has only the name to go by, as with the keys of pairs.
    const unsigned id = field.is_always_named ? 0 : field.attribute;
    const char* const place = place_of(record, field);
    switch (field.held) {
        case Held::inside:
        case Held::apart:
            return pack_item(packer, name, id, field.type, item_of(record, field),
                             field.is_secret && hides_passwords(packer));
        case Held::list: {
            const auto list = load<const LIST*>(place);
            // A list without elements is passed as null, so a reader can't tell it from a missing
            // one.
            const bool is_empty = !list || list->nObjectsCount == 0;
            return pack_container(packer, name, id, {CPVT_LIST, is_empty ? nullptr : list}, [&] {
                for (const _NODE* node = list->pNodeHead; node; node = node->pNodeNext)
                    if (!pack_item(packer, nullptr, 0, element_type(field, packer), node->pObject))
                        return false;
                return true;
            });
        }
        case Held::entries: {
            // The entries stand one after the other within the block, not in a LIST, and their
            // number is a field of the record. The cast means that only a field of CfgACL may be
            // held this way. With a count of 3 they are read at 0, 1 and 2 times sizeof(CfgACE)
            // from the place.
            const int count = static_cast<const CfgACL*>(record)->count;
            return pack_container(packer, name, id, {CPVT_LIST, count > 0 ? place : nullptr}, [&] {
                for (int i = 0; i < count; i++)
                    if (!pack_item(packer, name, id, field.type, place + i * sizeof(CfgACE))) return false;
                return true;
            });
        }
    }
    return false;
}

bool write_record(cfg_pack_interface& packer, const char* name, unsigned id, const Record& record,
                  const void* item) {
    return pack_container(packer, name, id, {CPVT_STRUCT, item}, [&] {
        for (const Field& field : record.fields) {
            if (!travels(field, packer)) continue;
            // Comes after the protocol test, so a field that doesn't travel takes its break with
            // it. read_fields keeps the same order; otherwise the two sides would disagree on
            // where the break is.
            if (field.follows_break) packer.pack_break();
            if (!write_field(packer, field, item)) return false;
        }
        return true;
    });
}

// ---- Reading

template <class Members>
bool read_container(cfg_pack_interface& packer, cfglib_var_t kind, void*& item, Members members) {
    // unpack_start changes the type to CPVT_UNKNOWN when the container is absent. That is a
    // success with a null item, and whoever passed an existing item has to remember it. When the
    // members fail, item keeps what was built so far, which the caller must free or store.
    cfglib_var value(kind, nullptr);
    if (!packer.unpack_start(value)) return false;
    if (value.type != CPVT_UNKNOWN) return members() && packer.unpack_end(value);
    item = nullptr;
    return true;
}

bool read_pairs(cfg_pack_interface& packer, void*& item, int depth);

bool read_pair(cfg_pack_interface& packer, TKVList* list, const std::string& key, cfglib_var_t kind,
               int depth) {
    if (kind == CPVT_KVLIST) {
        void* nested = nullptr;
        const bool read = read_pairs(packer, nested, depth + 1);
        // The outer list owns the nested one only when the insertion returned 1. In all other
        // cases, a read that broke off among them, it is freed here.
        if (!read || TKVListInsertList(list, key.c_str(), static_cast<TKVList*>(nested)) != 1)
            TKVListFree(static_cast<TKVList*>(nested));
        return read;
    }
    cfglib_var value(kind, nullptr);
    if (!unpack_value(packer, value, hides_passwords(packer) && key == "password")) return false;
    // Asks for the type that unpack_value left in the value, not for the kind announced before.
    switch (value.type) {
        case CPVT_STRING:
            TKVListAddString(list, key.c_str(), value.strVal);
            return true;
        case CPVT_INT:
            TKVListAddInt(list, key.c_str(), value.iVal);
            return true;
        case CPVT_BINARY:
            TKVListAddBinary(list, key.c_str(), value.ptrVal, static_cast<int>(value.size));
            return true;
        default:
            return false;  // an absent text, or a list or structure, which have no place here
    }
}

bool read_pairs(cfg_pack_interface& packer, void*& item, int depth) {
    return depth <= max_list_depth && read_container(packer, CPVT_KVLIST, item, [&] {
               // Made only once the container has begun, so an absent list stays null. Pairs are
               // added to a list that is already there; it isn't emptied first.
               if (!item) item = TKVListCreate();
               return unpack_members(packer, [&](const cfglib_var& next) {
                   return read_pair(packer, static_cast<TKVList*>(item), next.strVal, next.type, depth);
               });
           });
}

bool read_list(cfg_pack_interface& packer, const Field& field, void*& item) {
    const Type element = element_type(field, packer);
    return read_container(packer, CPVT_LIST, item, [&] {
        if (!item) item = ListCreate();
        return unpack_members(packer, [&](const cfglib_var&) {
            // For a bare element the full record is made first, and unpack_item then copies the
            // number into its beginning. This needs a first field that is a number, since a text
            // would replace the pointer instead. In the usual case member starts as null and
            // unpack_item makes it.
            void* member = element == field.type ? nullptr : new_record(*field.type.record);
            // An element that is read but absent leaves null, which a list can't hold: the read
            // fails.
            const bool read = unpack_item(packer, element, member) && member;
            if (read)
                ListAddTail(static_cast<LIST*>(item), member);
            else
                free_item(field.type, member);
            // Freed by the type of the field, not of the element, because even a bare element is a
            // full record in memory.
            return read;
        });
    });
}

bool read_field(cfg_pack_interface& packer, const Field& field, void* record) {
    char* const place = place_of(record, field);
    void* item = place;
    // The value lies in the record itself, so it is filled in place. A new pointer in item would
    // be lost here, and an absent structure leaves the old contents.
    if (field.held == Held::inside) return unpack_item(packer, field.type, item);

    void* const before = item = load<void*>(place);
    const bool is_list = field.held == Held::list;
    const bool read = is_list
                          ? read_list(packer, field, item)
                          : unpack_item(packer, field.type, item, field.is_secret && hides_passwords(packer));
    // Stored even after a failure, so that a half-read item hangs on the record and goes when that
    // is freed. A reader that filled the existing item left the pointer as it was, and then
    // nothing is freed here.
    store(place, item);
    if (item != before)
        is_list ? free_list(field.type, static_cast<LIST*>(before)) : free_item(field.type, before);
    return read;
}

bool read_fields(cfg_pack_interface& packer, std::span<const Field> fields, void* record) {
    for (const Field& field : fields) {
        if (!travels(field, packer)) continue;
        if (field.follows_break) packer.unpack_break();
        if (!read_field(packer, field, record)) return false;
    }
    return true;
}

bool read_record(cfg_pack_interface& packer, const Record& record, void*& item) {
    return read_container(packer, CPVT_STRUCT, item, [&] {
        // An existing record is filled in place, and its fields that don't travel under this
        // protocol keep their values.
        if (!item) item = new_record(record);
        return read_fields(packer, record.fields, item);
    });
}

// A block has room for the entries that it was made for, so it is made when all are there, whatever the text
// announced. A list that was there before is replaced.
bool read_acl(cfg_pack_interface& packer, void*& item) {
    return read_container(packer, CPVT_STRUCT, item, [&] {
        CfgACL head{};
        // All fields but the last, which must be the entries: they have no room in a head on the
        // stack. The count among these fields steers the loop below.
        if (!read_fields(packer, acl_record.fields.first(acl_record.fields.size() - 1), &head)) return false;
        std::vector<CfgACE> entries;
        void* unused = nullptr;
        const bool read = read_container(packer, CPVT_LIST, unused, [&] {
            // The vector grows by one entry for each that is really read, so a huge count in a
            // short text fails before it costs memory. A negative count reads nothing and fails in
            // the comparison below.
            while (static_cast<int>(entries.size()) < head.count) {
                void* entry = &entries.emplace_back();
                if (!unpack_item(packer, type_of<CfgACE>, entry)) return false;
            }
            return true;
        });
        // An absent list passes only with a count of 0, which is how write_field writes an empty
        // one. Up to here item is untouched.
        if (!read || static_cast<int>(entries.size()) != head.count) return false;

        CfgACL* const acl = cfg_acl_processor::create(entries.size());
        cfg_acl_processor::add_id(*acl, head.objectID);
        for (CfgACE& entry : entries) cfg_acl_processor::add_ace(*acl, entry);
        free_item(type_of<CfgACL>, item);
        item = acl;
        return true;
    });
}

}  // namespace

bool quorvane::pack_item(cfg_pack_interface& packer, const char* name, unsigned id, Type type,
                         const void* item, bool encrypt) {
    // Pairs and records ignore `encrypt`: within them each pair or field decides for itself.
    if (type.kind == Kind::pairs) return write_pairs(packer, name, id, static_cast<const TKVList*>(item), 1);
    if (type.kind == Kind::record) return write_record(packer, name, id, *type.record, item);

    cfglib_var value(kind_of(type), item);
    // The constructor was given the address, but a number travels by value, so its bytes replace
    // the pointer in the value's storage. A number has no absent form, hence the failure on null,
    // while a null text is passed on.
    if (value.is_number()) {
        if (!item) return false;
        std::memcpy(&value.ptrVal, item, size_of(type));
    }
    return pack_value(packer, name, id, value, encrypt);
}

bool quorvane::unpack_item(cfg_pack_interface& packer, Type type, void*& item, bool decrypt) {
    if (type.kind == Kind::pairs) return read_pairs(packer, item, 1);
    // Must come before the general case, as an access list is a record too, but read_record would
    // have no room for its entries.
    if (type.record == &acl_record) return read_acl(packer, item);
    if (type.kind == Kind::record) return read_record(packer, *type.record, item);

    cfglib_var value(kind_of(type), nullptr);
    if (!unpack_value(packer, value, decrypt)) return false;
    // A text always gets a new item, and the old pointer is overwritten without being freed;
    // read_field keeps it for that. A number goes into the item that is there, or into a new one.
    if (type.kind == Kind::text)
        item = value.strVal ? alloc_item(type, value.strVal, {true, false}) : nullptr;
    else if (item)
        std::memcpy(item, &value.ptrVal, size_of(type));
    else
        item = alloc_item(type, &value.ptrVal, {true, false});
    return true;
}

// ---- The handle

namespace {

// Of the structures only these travel alone, and an update package only to a client.
const Record* find_traveller(const cfgobj_processor& item, bool is_written) {
    // Type 1042, for example, is found when reading and refused when writing.
    if (item.object_class == COCT_STRUCT && item.object_type != 1033 && item.object_type != 1035 &&
        (item.object_type != 1042 || is_written))
        return nullptr;
    // Family has to list its values in the order of the COCT classes, beginning with the one for
    // COCT_OBJECT at 0.
    return find_record(static_cast<Family>(item.object_class - COCT_OBJECT), item.object_type);
}

// How a server describes itself is no record of the model.
bool is_server_schema(const cfgobj_processor& item) {
    return item.object_class == COCT_STRUCT && item.object_type == 1010;
}

}  // namespace

cfgobj_processor::cfgobj_processor(const char* name) {
    // Without a name, or with one that no record has, the members keep their defaults.
    if (!name) return;
    for (const Record& record : records)
        if ((record.family == Family::object || record.family == Family::delta) &&
            std::strcmp(record.name, name) == 0)
            *this = {record, nullptr};
    // Services travel as "ZuvIzavice"; the name that goes with all the others is understood, too.
    if (std::strcmp(name, "CfgService") == 0) *this = {COCT_OBJECT, CFGService, nullptr};
}

bool cfgobj_processor::pack(cfg_pack_interface& packer) const {
    if (object_class == COCT_UNKNOWN || object_type <= 0 || !object_data) return false;
    bool packed = true;
    if (is_server_schema(*this)) {
        packed = pack_server_schema(packer, object_type, static_cast<cfg_server_schema*>(object_data),
                                    *cfg_lib_manager::instance()->get_schema_manager());
    } else if (const Record* record = find_traveller(*this, true)) {
        // Objects and deltas carry their name, by which UnpackCfgObjectFromString2 finds the type
        // in the old form. Structures other than the access list have only their number.
        const bool is_named = object_class != COCT_STRUCT || record == &acl_record;
        packed = pack_item(packer, is_named ? record->name : nullptr, object_type, *record, object_data);
    }
    if (packed) packer.terminate();
    return packed;
}

bool cfgobj_processor::unpack(cfg_pack_interface& packer) {
    // Unlike pack, this accepts null data: the object is then made while reading.
    if (object_class == COCT_UNKNOWN || object_type <= 0) return false;
    if (is_server_schema(*this)) {
        auto description = static_cast<cfg_server_schema*>(object_data);
        const bool read = unpack_server_schema(packer, description);
        // Put back even when the read failed, so that the caller can free what there is.
        object_data = description;
        return read;
    }
    const Record* record = find_traveller(*this, false);
    // A type without a record is no error; nothing is read and object_data stays as it was.
    return !record || unpack_item(packer, *record, object_data);
}

// ---- Free-standing texts

namespace {

// Has to run before the packer handles any field, as the protocol number decides which fields
// travel.
void prepare(cfg_std_packer& packer, int protocol) {
    if (cfg_lib_manager::instance()->get_connection_manager()->get_pack_type() == CFGPackCode1)
        packer.set_separators(cfg_std_packer::STD_CFGTEXT_SEPARATORS);
    packer.set_protocol_id(protocol);
}

template <class Packer>
char* pack_to_text(void* object, int object_type, int is_delta) {
    Packer packer(1024);
    prepare(packer, CFGProtocolLatest);
    const cfgobj_processor item(is_delta ? COCT_DELTA : COCT_OBJECT, object_type, object);
    // The caller owns the copy, which comes from strdup and outlives the packer.
    return item.pack(packer) ? strdup(packer.str()) : nullptr;
}

void* unpack_from_text(cfg_std_packer& packer, cfgobj_processor item, int* object_type, int* is_delta) {
    const bool delta = item.object_class == COCT_DELTA;
    // After a failure object_data may be half filled, so it is freed here, and the caller's type
    // and delta flag stay unchanged. After a success the caller owns the object.
    if (!item.unpack(packer)) {
        ConfFreeObject(item.object_type, item.object_data, delta);
        return nullptr;
    }
    if (object_type) *object_type = item.object_type;
    if (is_delta) *is_delta = delta;
    return item.object_data;
}

}  // namespace

char* PackCfgObjectToString(void*, int, int) {
    return nullptr;
}

char* PackCfgObjectToStringEx(void* object, int object_type, int is_delta) {
    return pack_to_text<cfg_old_packer>(object, object_type, is_delta);
}

char* PackCfgObjectToStringNew(void* object, int object_type, int is_delta) {
    return pack_to_text<cfg_new_packer>(object, object_type, is_delta);
}

void* UnpackCfgObjectFromString(const char* str, int* object_type, int* is_delta) {
    // The old form names its object, so what the two pointers hold on entry doesn't matter; they
    // only receive the result.
    return UnpackCfgObjectFromString2(str, object_type, is_delta, CFGProtocolLatest, 0);
}

void* UnpackCfgObjectFromStringNew(const char* str, int* object_type, int* is_delta) {
    return UnpackCfgObjectFromString2(str, object_type, is_delta, CFGProtocolLatest, 1);
}

void* UnpackCfgObjectFromString2(const char* str, int* object_type, int* is_delta, int protocol, int format) {
    if (!str) return nullptr;
    if (format) {
        cfg_new_packer packer(str, 0);
        prepare(packer, protocol);
        // In this form the caller says what to expect: both pointers are read here and written
        // after a success. Without object_type the type is 0, which unpack refuses, so the result
        // is null.
        const cfgobj_processor item(is_delta && *is_delta ? COCT_DELTA : COCT_OBJECT,
                                    object_type ? *object_type : 0, nullptr);
        return unpack_from_text(packer, item, object_type, is_delta);
    }
    cfg_old_packer packer(str, 0);
    prepare(packer, protocol);
    // The text begins with the object's name, which is read ahead to find the type. The packer
    // then goes back to the start, because unpack reads the same beginning again. The name is used
    // before the reset, and the item keeps no pointer to it.
    cfglib_var head;
    packer.unpack_start(head);
    const cfgobj_processor item(head.strVal);
    packer.reset();
    return unpack_from_text(packer, item, object_type, is_delta);
}
