// Comparing, updating and diffing the key-value lists of configuration objects. A pair is found by its exact
// key, the first of that key counting; a pair whose value is a list is a section, and sections are gone into.
//
// A change travels as three lists: the pairs to add, the pairs with a new value, and the pairs to delete. In
// the last, a section without pairs means the whole section, and no pair at all means everything. A changed
// number that is now 0 travels as the number it was; whoever applies a number equal to the present one stores
// 0.
#pragma once

struct kv_list;
struct _kv_pair;

struct cfg_kvlist_processor {
    // 0 when equal. The order of pairs doesn't count; wide texts are always equal.
    static int compare(const kv_list* a, const kv_list* b);
    static int compare_pairs(const _kv_pair* a, const _kv_pair* b);

    // Applies the three lists, each of which may be null, to `list`, which may become null or a new list.
    static void update(kv_list*& list, const kv_list* added, const kv_list* changed, const kv_list* deleted);
    static void update_add_pair(kv_list* list, const _kv_pair* added);
    static void update_change_pair(kv_list* list, const _kv_pair* changed);
    static void update_delete_pair(kv_list* list, const _kv_pair* deleted);

    // Appends what leads from `before` to `after` to the three lists, which are made when something goes in.
    static bool diff(const kv_list* before, const kv_list* after, kv_list*& added, kv_list*& changed,
                     kv_list*& deleted);
    // The same for two unequal pairs of one key.
    static void diff_pairs(const _kv_pair* before, const _kv_pair* after, kv_list*& added, kv_list*& changed,
                           kv_list*& deleted);

    static kv_list* test_create(kv_list*& list);  // the list, made when there is none
};

void join_kv_list(kv_list* dst, const kv_list* src);  // adds every pair
int get_tv_list_length(const kv_list* list);
