// Access-control lists. A list is one block: a header and its entries, which can be neither seen nor changed
// in number from outside. Whoever wants another number of entries makes a new block.
#pragma once

#include <cstddef>

#include "configuration/cfglib.h"

struct cfg_acl_processor {
    // In bytes, of a block with room for `count` entries, at least one.
    static std::size_t size(std::size_t count);
    static CfgACL* create(std::size_t count);  // with that room, and no entries

    // The target must have the room: a block doesn't know its own.
    static void copy(const CfgACL& source, CfgACL& target);
    static void add_ace(CfgACL& acl, const CfgACE& ace);

    static void add_id(CfgACL& acl, const CfgID& id);  // sets the object that the list is of
    static bool find_ace(const CfgACL& acl, const CfgID& id);
};
