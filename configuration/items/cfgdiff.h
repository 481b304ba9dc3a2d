// Building deltas: the reverse of cfgupdate.h.
#pragma once

#include "configuration/model/cfgrecord.h"

namespace quorvane {

enum class Diff {
    objects,
    delta_contents,  // an absent structure counts as an empty one, and passwords are passed over
};

// Puts the delta that leads from one item to the other into `delta`: true when they differ. When either is
// absent, that is a difference without a delta.
bool diff_items(const Record& record, const void* before, const void* after, const Record& delta_record,
                void*& delta, Diff how);

// What differs between two records of the same keys goes into `target`, as a delta has it.
bool diff_structures(const Record& record, const void* before, const void* after, void* target);

bool diff_numbers(Type type, const void* before, const void* after, void* target);
bool diff_texts(const char* before, const char* after, char*& target);

// Sorts both lists. `changed` is null where deltas have no such list.
bool diff_lists(Type element, LIST* before, LIST* after, LIST*& added, LIST** changed, LIST*& deleted);

}  // namespace quorvane
