// The operations on the lists of configuration items: T is the type of the elements.
#pragma once

#include "configuration/items/cfgtypeproc.h"
#include "foundation/containers/support_list.h"

namespace quorvane {

template <class T>
struct cfg_list_processor {
    static LIST* alloc(LIST*, __alloc_control_data control) { return alloc_list(control); }
    static void free(LIST* list) { free_list(type_of<T>, list); }  // with the elements
    static LIST* copy(LIST* list, __copy_mode_t mode) { return copy_list(type_of<T>, list, mode); }

    static std::size_t count(LIST* list) { return list ? list->nObjectsCount : 0; }
    static void sort(LIST* list) { sort_list(type_of<T>, list); }
    static int compare(LIST* a, LIST* b, bool) { return compare_lists(type_of<T>, a, b); }

    static LIST* update(LIST*& list, LIST* added, LIST* changed, LIST* deleted) {
        update_list(type_of<T>, list, added, changed, deleted);
        return list;
    }
    // Passing the added list for the changed one too leaves changes out.
    static int diff(LIST* before, LIST* after, LIST*& added, LIST*& changed, LIST*& deleted) {
        return diff_lists(type_of<T>, before, after, added, &changed == &added ? nullptr : &changed, deleted);
    }
};

}  // namespace quorvane

using quorvane::cfg_list_processor;
