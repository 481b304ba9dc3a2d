/*
 * Makes deep copies of items by walking the field table of their record. The Conf functions find
 * the record by number and call copy_item; copy_record then starts from an empty record and fills
 * it through copy_field, which comes back to copy_item and copy_list for nested parts. The mode
 * governs the item itself or the elements of the list it is given for; whatever lies deeper is
 * copied whole.
 */
#include "configuration/items/cfgcopy.h"

#include <algorithm>

#include "configuration/items/cfgacl.h"
#include "configuration/items/cfgalloc.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/kvlist.h"

using namespace quorvane;

namespace {

void copy_field(const Field& field, void* target, const void* source) {
    const char* from = place_of(source, field);
    char* to = place_of(target, field);
    switch (field.held) {
        case Held::inside:
            std::memcpy(to, from, size_of(field.type));
            break;
        case Held::apart:
            store(to, copy_item(field.type, load<void*>(from), CM_COPYALL));
            break;
        case Held::list:
            store(to, copy_list(field.type, load<LIST*>(from), CM_COPYALL));
            break;
        case Held::entries:
            break;  // only of access-control lists, which are copied as blocks
    }
}

// How a delta names a deleted element.
void* copy_deleted(const Record& record, const void* source) {
    // The resource type travels in the CSID: type 3 for host 6 becomes {3, 6, CFGHost}.
    if (&record == type_of<CfgObjectResource>.record) {
        const auto& resource = *static_cast<const CfgObjectResource*>(source);
        const CfgID id{static_cast<unsigned long>(resource.resourceType), resource.objectDBID,
                       resource.objectType};
        return copy_item(type_of<CfgID>, &id, CM_COPYALL);
    }
    // The key is copied on its own, without a record around it. Init mode is needed for the value
    // to be copied, and it turns a null text into "".
    for (const Field& field : record.fields)
        if (field.is_bare_key) return alloc_item(field.type, item_of(source, field), {true, false});
    // The mode changes to CM_COPYALL here; with CM_ALLOCKEY the call would come straight back to
    // this function.
    return copy_item(record, source, CM_COPYALL);
}

void* copy_acl(const CfgACL& source) {
    // The entries share a block with the header, so the count has to be known when the block is
    // made. A negative one asks for no entries.
    CfgACL* copy = cfg_acl_processor::create(std::max(source.count, 0));
    cfg_acl_processor::copy(source, *copy);
    return copy;
}

void* copy_record(const Record& record, const void* source, __copy_mode_t mode) {
    // Tested before the mode, so an access-control list is copied whole in each of them.
    if (&record == type_of<CfgACL>.record) return copy_acl(*static_cast<const CfgACL*>(source));
    if (mode == CM_ALLOCKEY) return copy_deleted(record, source);
    // A CfgACE is copied in full even when just the keys are asked for.
    const bool keys_only = mode == CM_COPYKEY && &record != type_of<CfgACE>.record;
    // Its pointers are null, so copy_field overwrites nothing that was allocated. alloc_item would
    // make nested records here, and they would leak.
    void* copy = new_record(record);
    for (const Field& field : record.fields) {
        if (!keys_only || field.is_key) copy_field(field, copy, source);
    }
    return copy;
}

void* copy_numbered(Family family, int id, const void* source) {
    const Record* record = find_record(family, id);
    return record ? copy_item(*record, source, CM_COPYALL) : nullptr;
}

}  // namespace

void* quorvane::copy_item(Type type, const void* source, __copy_mode_t mode) {
    if (!source) return nullptr;
    switch (type.kind) {
        case Kind::record:
            return copy_record(*type.record, source, mode);
        case Kind::pairs:
            return TKVListDup(static_cast<const kv_list*>(source));
        default:
            return alloc_item(type, source, {true, false});
    }
}

LIST* quorvane::copy_list(Type element, const LIST* source, __copy_mode_t mode) {
    if (!source) return nullptr;
    LIST* copy = ListCreate();
    for (PNODE node = source->pNodeHead; node; node = node->pNodeNext) {
        // Null elements are dropped, so the copy can be shorter than its source.
        if (void* item = copy_item(element, node->pObject, mode)) ListAddTail(copy, item);
    }
    return copy;
}

void* ConfCopyObject(int type, void* source, BOOL is_delta) {
    return copy_numbered(is_delta ? Family::delta : Family::object, type, source);
}

void* ConfCopyStruct(int structType, void* source) {
    return copy_numbered(Family::structure, structType, source);
}

void* ConfCopyBrief(int type, void* source) {
    return copy_numbered(Family::brief, type, source);
}

void* ConfCopyDeltaStruct(int structType, void* source) {
    return copy_numbered(Family::structure_delta, structType, source);
}
