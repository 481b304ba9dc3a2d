// All options that the hub knows, whichever folder reads them.
#pragma once

#include <string>
#include <vector>

#include "foundation/lists/kvlist.h"
#include "foundation/lists/option.h"

struct OptionSection {
    const char* name;
    std::vector<quorvane::Option> options;
    int (*compare)(const char*, const char*);  // names, as their reader does
};
const std::vector<OptionSection>& option_sections();

// A sentence for each name that nobody reads, as a letter or two are wrong. Other programs may read the same
// sections, so a name that is unlike any of ours is theirs.
std::vector<std::string> misspelt_options(const TKVList* options);
