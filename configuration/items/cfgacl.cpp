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
    return offsetof(CfgACL, ACEs) + std::max<std::size_t>(count, 1) * sizeof(CfgACE);
}

CfgACL* cfg_acl_processor::create(std::size_t count) {
    return static_cast<CfgACL*>(std::memset(SpecialAlloc(size(count)), 0, size(count)));
}

void cfg_acl_processor::copy(const CfgACL& source, CfgACL& target) {
    std::memcpy(static_cast<void*>(&target), &source, size(std::max(source.count, 0)));
}

void cfg_acl_processor::add_ace(CfgACL& acl, const CfgACE& ace) {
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
