// Comparing two deltas and folding one into another.
#pragma once

#include "configuration/model/cfgrecord.h"

namespace quorvane {

// Whether `src` brings anything that `dst` lacks. Either may be null.
bool deltas_differ(const Record& delta_record, const void* dst, const void* src);

void merge_delta(const Record& delta_record, void* dst, const void* src);

}  // namespace quorvane

// 1 when all but the leading key of a record is 0.
int is_null_structure(const char* record, int size);
