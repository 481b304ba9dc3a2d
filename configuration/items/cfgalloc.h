// Making and releasing configuration items of any type.
#pragma once

#include <memory>

#include "configuration/model/cfgrecord.h"

struct __alloc_control_data {
    bool init_mode_flag;   // texts and defaults are filled in
    bool delta_mode_flag;  // lists and key-value lists are left out

    __alloc_control_data(bool init_mode, bool delta_mode)
        : init_mode_flag(init_mode), delta_mode_flag(delta_mode) {}
};

namespace quorvane {

// A record comes with all its nested records, whatever the source. A number or text is a copy of the source
// (0 or "" for none), but only in init mode; otherwise there is none.
void* alloc_item(Type type, const void* source, __alloc_control_data control);
LIST* alloc_list(__alloc_control_data control);

void* new_record(const Record& record);  // every field 0 or null

// Both take null.
void free_item(Type type, void* item);
void free_list(Type element, LIST* list);  // with its elements

struct FreeItem {
    Type type;
    void operator()(void* item) const { free_item(type, item); }
};
using Item = std::unique_ptr<void, FreeItem>;  // owns an item of any type

inline Item own(Type type, void* item) {
    return {item, {type}};
}

}  // namespace quorvane
