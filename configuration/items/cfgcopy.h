// Copies of configuration items, which share nothing with their source.
#pragma once

#include "configuration/model/cfgrecord.h"

enum __copy_mode_t : int {
    CM_COPYALL = 0,
    CM_COPYKEY = 1,   // a record of which only the keys are filled
    CM_ALLOCKEY = 2,  // the entry by which a delta names a deleted element: its bare key, or a whole copy
};

namespace quorvane {

void* copy_item(Type type, const void* source, __copy_mode_t mode);     // null for null
LIST* copy_list(Type element, const LIST* source, __copy_mode_t mode);  // each element in that mode

}  // namespace quorvane
