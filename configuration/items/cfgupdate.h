// Applying deltas. In a delta a number is 0 where nothing changed, and the present value where the field
// becomes 0; a text is null where nothing changed. Whatever an item gains is a copy.
#pragma once

#include "configuration/model/cfgrecord.h"

namespace quorvane {

// What a delta says of one record.
struct Change {
    void* values;  // a record of the same type with the new values and the added entries, or null
    const Record* delta_record;  // what the delta beside it is; null when there is none
    void* delta;

    // Where the delta holds what it adds to a list, changes in it or deletes from it, or null.
    void* place(Role role, const Field& list) const;
    template <class T>
    T* get(Role role, const Field& list) const {
        const void* found = place(role, list);
        return found ? load<T*>(found) : nullptr;
    }
    // The delta's field for the delta of a structure: of the agent part of a person or the group part of a
    // group.
    const Field* nested_delta(const Field& structure) const;
};

// Whether the delta starts with such a record. The deltas of groups don't: they have no place for a group's
// numbers.
bool embeds(const Record& delta_record, const Record& record);
Change change_of(const Record& record, const Record& delta_record, void* delta);  // all that the delta says

void update_record(const Record& record, void* item, const Change& change);
void update_number(Type type, void* number, const void* change);
void update_text(char*& text, const char* change);

// Deletes, then adds what isn't there yet, then changes. A list that ends up empty becomes null.
void update_list(Type element, LIST*& list, const LIST* added, const LIST* changed, const LIST* deleted);

}  // namespace quorvane
