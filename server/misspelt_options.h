// Names of options that nobody reads, as a letter or two are wrong. Other programs may read the same
// sections, so a name that is unlike any of ours is theirs.
#pragma once

#include <string>
#include <vector>

#include "foundation/lists/kvlist.h"

// A sentence for each.
std::vector<std::string> misspelt_options(const TKVList* options);
