// The options of the database access point, which come with every open and hold until the next one.
#pragma once

#include "foundation/lists/kvlist.h"

// For the vendors' layers, whose own options stand in the section "dravel". 0 or null: there is no such.
int DGetDBAPOptionInt(const char* key, const char* section);
const char* DGetDBAPOptionString(const char* key, const char* section);

void keep_access_point(KVListOwner options);  // and logs them, but for passwords
