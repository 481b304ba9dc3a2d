/*
 * Builds access lists as single zeroed blocks and changes their length by replacing them.
 * ConfAddACE and ConfRemoveACE make a new block, fill it from the old one and free that, so the
 * caller must go on with the returned pointer. If there is nothing to do, the old pointer comes
 * back.
 */
#include "configuration/items/cfgacl.h"

#include <algorithm>
#include <cstring>

#include "foundation/containers/support_list.h"

namespace {

// The entries as what they are, more than the one declared.
const CfgACE* entries(const CfgACL& acl) {
    return reinterpret_cast<const CfgACE*>(reinterpret_cast<const char*>(&acl) + offsetof(CfgACL, ACEs));
}

bool same(const CfgID& a, const CfgID& b) {
    return a.CSID == b.CSID && a.DBID == b.DBID && a.type == b.type;
}

}  // namespace

std::size_t cfg_acl_processor::size(std::size_t count) {
    // The header is counted without its declared entry: 0 and 1 both give one entry, 3 gives
    // three.
    return offsetof(CfgACL, ACEs) + std::max<std::size_t>(count, 1) * sizeof(CfgACE);
}

CfgACL* cfg_acl_processor::create(std::size_t count) {
    // Zeroing also sets the count to 0, from which add_ace goes on.
    return static_cast<CfgACL*>(std::memset(SpecialAlloc(size(count)), 0, size(count)));
}

void cfg_acl_processor::copy(const CfgACL& source, CfgACL& target) {
    std::memcpy(static_cast<void*>(&target), &source, size(std::max(source.count, 0)));
}

void cfg_acl_processor::add_ace(CfgACL& acl, const CfgACE& ace) {
    // Writes behind the last entry and then raises the count; the room isn't checked.
    const_cast<CfgACE*>(entries(acl))[acl.count++] = ace;
}

void cfg_acl_processor::add_id(CfgACL& acl, const CfgID& id) {
    acl.objectID = id;
}

bool cfg_acl_processor::find_ace(const CfgACL& acl, const CfgID& id) {
    const CfgACE* first = entries(acl);
    return std::any_of(first, first + std::max(acl.count, 0),
                       [&](const CfgACE& ace) { return same(ace.ID, id); });
}

CfgACL* ConfAddACE(CfgACL* acl, const CfgACE* ace) {
    if (!acl || !ace) return acl;
    CfgACL* larger = cfg_acl_processor::create(static_cast<std::size_t>(std::max(acl->count, 0)) + 1);
    // Has to come before add_ace, as it overwrites the whole header with the count.
    cfg_acl_processor::copy(*acl, *larger);
    cfg_acl_processor::add_ace(*larger, *ace);
    SpecialFree(acl);
    return larger;
}

CfgACL* ConfRemoveACE(CfgACL* acl, const CfgID* id) {
    if (!acl || !id || !cfg_acl_processor::find_ace(*acl, *id)) return acl;
    // The entry was found, so the count is at least 1 and one place less is enough. If several
    // entries match, all go and some room stays unused.
    CfgACL* smaller = cfg_acl_processor::create(static_cast<std::size_t>(acl->count) - 1);
    cfg_acl_processor::add_id(*smaller, acl->objectID);
    for (const CfgACE* ace = entries(*acl); ace != entries(*acl) + acl->count; ++ace)
        if (!same(ace->ID, *id)) cfg_acl_processor::add_ace(*smaller, *ace);
    SpecialFree(acl);
    return smaller;
}
