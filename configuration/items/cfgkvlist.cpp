/*
 * Compares, updates and diffs key-value lists by walking the chain of one list and looking each
 * key up in the other. Diffing sorts what it finds into added, changed and deleted pairs, and
 * updating applies such lists in the order delete, add, change. Sections are handled by recursion:
 * the functions for a pair call those for a list on the section's value, and these call the pair
 * functions again. A null list and one without pairs are equal in a comparison, but not as a list
 * of deletions, where null deletes nothing and an empty one everything.
 */
#include "configuration/items/cfgkvlist.h"

#include <cstring>

#include "configuration/items/cfgcomp.h"
#include "foundation/lists/pairs.h"

using namespace quorvane;

namespace {

using Processor = cfg_kvlist_processor;

bool empty(const kv_list* list) {
    return !list || !list->list;
}

void append_int(kv_list* list, const char* key, int value) {
    append_pair(list, key, KVTypeInt, sizeof value)->_value._int_value = value;
}

// Puts a changed or added pair in the place of those of its key.
void replace(kv_list* list, const TKVPair& present, const TKVPair& given) {
    // Worked out before the deletion below, which takes `present` out of the list. With 5 present,
    // a given 5 stores 0, and a given 7 stores 7.
    const bool resets = present.type == KVTypeInt && given.type == KVTypeInt &&
                        present._value._int_value == given._value._int_value;
    // Removes each pair of the key, not just the first, and the new pair goes to the end. So
    // ('a'=1,'b'=2,'a'=3) given 'a'=1 becomes ('b'=2,'a'=0).
    TKVListDeletePair(list, given.key);
    if (resets) return append_int(list, given.key, 0);
    append_copy(list, given);
}

// Hands the section of a change over, under the key of the section it changes.
void insert_section(kv_list*& list, const char* key, kv_list* section) {
    // Without a section nothing is made, so a list of changes that gets no entries stays null.
    // This matters most for deletions, where an empty list would mean everything.
    if (section) TKVListInsertList(Processor::test_create(list), key, section);
}

// Sees only the keys of `a`. A key that `b` alone has goes unnoticed here, which is why compare()
// runs this both ways.
int compare_one_way(const kv_list* a, const kv_list* b) {
    for (const TKVPair* pair = a->list; pair; pair = pair->kv_next) {
        const TKVPair* other = TKVListGetPair(b, pair->key);
        if (!other) return -1;
        if (const int result = Processor::compare_pairs(pair, other)) return result;
    }
    return 0;
}

int compare_binaries(const TKVPair& a, const TKVPair& b) {
    // Different lengths give -1 whichever is longer, so the result tells equal from unequal but is
    // no order to sort by.
    if (a.length != b.length) return -1;
    const int result = a.length ? std::memcmp(a._value._binary_value, b._value._binary_value, a.length) : 0;
    return (result > 0) - (result < 0);
}

void delete_pairs(kv_list*& list, const kv_list* deleted) {
    if (!list || !deleted) return;
    // The list itself goes, and the caller's pointer becomes null. For a section that pointer is
    // the value inside its pair, so update_delete_pair can see afterwards that nothing is left.
    if (empty(deleted)) {
        TKVListFree(list);
        list = nullptr;
        return;
    }
    for (const TKVPair* pair = deleted->list; pair; pair = pair->kv_next)
        Processor::update_delete_pair(list, pair);
}

void add_pairs(kv_list*& list, const kv_list* added) {
    if (!list) {
        // After a deletion of everything there is no list to join to, so a copy of the added pairs
        // becomes the list, and the caller's lists stay untouched.
        list = TKVListDup(added);
    } else {
        join_kv_list(list, added);
    }
}

void change_pairs(kv_list* list, const kv_list* changed) {
    if (!list || !changed) return;
    for (const TKVPair* pair = changed->list; pair; pair = pair->kv_next)
        Processor::update_change_pair(list, pair);
}

}  // namespace

int Processor::compare(const kv_list* a, const kv_list* b) {
    if (empty(a) && empty(b)) return 0;
    if (!a || !b) return -1;
    const int result = compare_one_way(a, b);
    // The way back finds what only `b` has, with the sides swapped. For ('a'=1) and ('a'=1,'a'=2)
    // the first way gives 0; the way back compares the second pair, 2, with the first 'a' of the
    // other list, 1, and gives 1.
    return result ? result : compare_one_way(b, a);
}

int Processor::compare_pairs(const TKVPair* a, const TKVPair* b) {
    if (!a || !b) return a == b ? 0 : -1;
    if (a->type != b->type) return 1;
    switch (a->type) {
        case KVTypeString:
            return compare_texts(a->_value._string_value, b->_value._string_value);
        case KVTypeInt:
            return compare_numbers(a->_value._int_value, b->_value._int_value);
        case KVTypeBinary:
            return compare_binaries(*a, *b);
        case KVTypeList:
            return compare(a->_value._list_value, b->_value._list_value);
        // Two wide texts end up here, so diff() passes over them even when they differ.
        default:
            return 0;
    }
}

// The order matters. Deleting first keeps what the same change adds, and changing last lets it
// reach pairs just added: ('a'=1) with everything deleted, 'b'=2 added and 'b'=3 changed ends as
// ('b'=3).
void Processor::update(kv_list*& list, const kv_list* added, const kv_list* changed, const kv_list* deleted) {
    delete_pairs(list, deleted);
    add_pairs(list, added);
    change_pairs(list, changed);
}

// A key that is already there makes the addition act like a change, except that sections are
// joined, so their other pairs stay. A wide text is only added when its key is absent or holds
// another type.
void Processor::update_add_pair(kv_list* list, const TKVPair* added) {
    if (!added) return;
    TKVPair* present = TKVListGetPair(list, added->key);
    if (!present) return append_copy(list, *added);
    if (present->type != added->type) return replace(list, *present, *added);
    if (added->type == KVTypeList) return add_pairs(present->_value._list_value, added->_value._list_value);
    if (added->type != KVTypeUnicode) replace(list, *present, *added);
}

void Processor::update_change_pair(kv_list* list, const TKVPair* changed) {
    TKVPair* present = TKVListGetPair(list, changed->key);
    // A change never creates a pair: an absent key is passed over, also inside sections.
    if (!present) return;
    if (present->type != changed->type) return replace(list, *present, *changed);
    if (changed->type == KVTypeList)
        return change_pairs(present->_value._list_value, changed->_value._list_value);
    if (changed->type != KVTypeUnicode) replace(list, *present, *changed);
}

void Processor::update_delete_pair(kv_list* list, const TKVPair* deleted) {
    TKVPair* present = TKVListGetPair(list, deleted->key);
    if (!present || present->type == KVTypeUnicode) return;
    // Only a section with pairs, aimed at a section, is gone into. In all other cases the key
    // alone counts, and the value or type of the deleted pair has no say.
    const bool inside =
        present->type == KVTypeList && deleted->type == KVTypeList && !empty(deleted->_value._list_value);
    if (!inside) {
        TKVListDeletePair(list, deleted->key);
        return;
    }
    delete_pairs(present->_value._list_value, deleted->_value._list_value);
    // A section emptied pair by pair goes too, unlike the outermost list, which stays as an empty
    // one. Deleting ('s'=('a'=0)) from ('s'=('a'=1),'t'=5) leaves ('t'=5).
    if (!empty(present->_value._list_value)) return;
    TKVListUnlinkPair(list, present);  // this section only, should there be another of its key
    TKVListFreePair(present);
}

bool Processor::diff(const kv_list* before, const kv_list* after, kv_list*& added, kv_list*& changed,
                     kv_list*& deleted) {
    if (empty(before) && empty(after)) return false;
    if (empty(before)) {
        added = TKVListDup(after);
        return true;
    }
    if (empty(after)) {
        // An empty list of deletions stands for everything, so the old pairs needn't be listed.
        deleted = TKVListCreate();
        return true;
    }
    bool differs = false;
    for (const TKVPair* pair = before->list; pair; pair = pair->kv_next) {
        const TKVPair* other = TKVListGetPair(after, pair->key);
        if (other && compare_pairs(pair, other) == 0) continue;
        differs = true;
        if (other) {
            diff_pairs(pair, other, added, changed, deleted);
        } else if (pair->type == KVTypeList) {
            // The section goes in without its pairs, which tells update_delete_pair to drop it
            // whole. A copy with pairs would make it go inside and delete them one by one.
            insert_section(deleted, pair->key, TKVListCreate());
        } else {
            append_copy(test_create(deleted), *pair);
        }
    }
    // Keys found in both lists were settled by the first loop, so only new ones are left.
    for (const TKVPair* pair = after->list; pair; pair = pair->kv_next) {
        if (TKVListGetPair(before, pair->key)) continue;
        differs = true;
        append_copy(test_create(added), *pair);
    }
    return differs;
}

void Processor::diff_pairs(const TKVPair* before, const TKVPair* after, kv_list*& added, kv_list*& changed,
                           kv_list*& deleted) {
    // With another type there is nothing to compare, so the new pair travels whole, even if it is
    // a section, and replace() puts it in.
    if (before->type != after->type) return append_copy(test_create(changed), *after);
    switch (after->type) {
        case KVTypeInt: {
            const int value = after->_value._int_value;
            // From 1 to 2 this sends 2. From 1 to 0 it sends 1, which replace() finds equal to the
            // present number and turns into 0.
            return append_int(test_create(changed), before->key, value ? value : before->_value._int_value);
        }
        case KVTypeList: {
            // Each section starts with lists of its own, wrapped under its key only if something
            // went in. From ('k'=1,'l'=1) to ('l'=2,'m'=1) these become ('m'=1) added, ('l'=2)
            // changed and ('k'=1) deleted.
            kv_list *section_added = nullptr, *section_changed = nullptr, *section_deleted = nullptr;
            diff(before->_value._list_value, after->_value._list_value, section_added, section_changed,
                 section_deleted);
            insert_section(added, before->key, section_added);
            insert_section(changed, before->key, section_changed);
            return insert_section(deleted, before->key, section_deleted);
        }
        case KVTypeUnicode:
            return;
        default:
            return append_copy(test_create(changed), *after);
    }
}

kv_list* Processor::test_create(kv_list*& list) {
    return list ? list : list = TKVListCreate();
}

void join_kv_list(kv_list* dst, const kv_list* src) {
    if (!src) return;
    // Each pair meets what the earlier ones left. Joining ('n'=1,'n'=1) to an empty list adds 1
    // first, then finds the same number present and stores 0. `dst` has to exist if there are
    // pairs to add.
    for (const TKVPair* pair = src->list; pair; pair = pair->kv_next) Processor::update_add_pair(dst, pair);
}

int get_tv_list_length(const kv_list* list) {
    int length = 0;
    // Counts the pairs of this level: a section is one, whatever it holds.
    for (const TKVPair* pair = list ? list->list : nullptr; pair; pair = pair->kv_next) ++length;
    return length;
}
