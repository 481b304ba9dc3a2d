// The operations on configuration items under the names that callers know, one class for each type: every
// record, and char (a text), int, long, unsigned long and kv_list. All are the same few functions over the
// record tables.
#pragma once

#include "configuration/codec/cfgpack.h"
#include "configuration/items/cfgalloc.h"
#include "configuration/items/cfgcomp.h"
#include "configuration/items/cfgcopy.h"
#include "configuration/items/cfgdiff.h"
#include "configuration/items/cfgkvlist.h"
#include "configuration/items/cfgmerge.h"
#include "configuration/items/cfgupdate.h"

namespace quorvane {

// Holds no state: T only picks the entry of type_of, and the casts bring the untyped results back
// to T.
template <class T>
struct cfg_type_processor {
    static T* alloc(T* source, __alloc_control_data control) {
        return static_cast<T*>(alloc_item(type_of<T>, source, control));
    }
    static void free(T* item) { free_item(type_of<T>, item); }
    // In CM_ALLOCKEY the result can be a bare key in place of a T.
    static T* copy(T* source, __copy_mode_t mode) {
        return static_cast<T*>(copy_item(type_of<T>, source, mode));
    }
    static int compare(T* a, T* b, bool key_compare, bool del_compare) {
        // `del_compare` only has a say together with `key_compare`. Without the latter the whole
        // content is compared.
        const Compare keys = del_compare ? Compare::deleted : Compare::keys;
        return compare_items(type_of<T>, a, b, key_compare ? keys : Compare::content);
    }

    static bool pack(cfg_pack_interface& packer, const char* name, unsigned id, const T* item,
                     bool encrypt = false) {
        return pack_item(packer, name, id, type_of<T>, item, encrypt);
    }
    static bool unpack(cfg_pack_interface& packer, T*& item, bool decrypt = false) {
        // unpack_item wants a reference to a void pointer, which a T* can't bind to, hence the
        // local one. It is written back whether or not reading succeeds, so the caller's pointer
        // follows whatever became of the item.
        void* read = item;
        const bool is_read = unpack_item(packer, type_of<T>, read, decrypt);
        item = static_cast<T*>(read);
        return is_read;
    }
};

// T is an object or the group part, Delta its delta; or both are the same number, text or structure.
template <class T, class Delta>
struct cfg_diff_processor {
    static T* update_type(T*& item, Delta* delta) {
        // Texts come before the null test because update_text takes on a missing text or delta
        // itself. For the other types nothing happens unless both are there.
        if constexpr (std::is_same_v<T, char>) {
            update_text(item, delta);
        } else if (item && delta) {
            if constexpr (!std::is_same_v<T, Delta>) {
                const Record& record = *type_of<T>.record;
                // A delta of another type has several parts, and change_of picks out those that
                // belong to this record.
                update_record(record, item, change_of(record, *type_of<Delta>.record, delta));
            } else if constexpr (type_of<T>.kind == Kind::record) {
                // The structure is its own delta: it serves as the contents, with nothing for the
                // other two parts of a change.
                update_record(*type_of<T>.record, item, {delta, nullptr, nullptr});
            } else {
                update_number(type_of<T>, item, delta);
            }
        }
        return item;
    }

    static int diff_type(T* before, T* after, Delta*& delta) {
        if constexpr (std::is_same_v<T, char>) {
            return diff_texts(before, after, delta);
        } else if constexpr (!std::is_same_v<T, Delta>) {
            // Goes in with the caller's value and comes back through the cast below, as diff_items
            // takes a void pointer by reference.
            void* made = delta;
            const bool differs =
                diff_items(*type_of<T>.record, before, after, *type_of<Delta>.record, made, Diff::objects);
            delta = static_cast<Delta*>(made);
            return differs;
        } else {
            // `delta` must already point to a number; if it or either side is null, the result is
            // 0 and nothing is compared.
            return before && after && delta && diff_numbers(type_of<T>, before, after, delta);
        }
    }
};

// Key-value lists have no single delta but three lists, so this version offers functions of other
// names and arguments, which pass straight on to cfg_kvlist_processor.
template <>
struct cfg_diff_processor<kv_list, kv_list> {
    static kv_list* update_list(kv_list*& list, kv_list* added, kv_list* changed, kv_list* deleted) {
        cfg_kvlist_processor::update(list, added, changed, deleted);
        return list;
    }
    static int diff_list(kv_list* before, kv_list* after, kv_list*& added, kv_list*& changed,
                         kv_list*& deleted) {
        return cfg_kvlist_processor::diff(before, after, added, changed, deleted);
    }
};

// Differs from cfg_diff_processor in the mode: Diff::delta_contents compares T as the contents
// part of a delta, the way merging does, and not as an object of its own.
template <class T, class Delta>
struct cfg_diff_test_processor {
    static int diff_type(T* before, T* after, Delta*& delta) {
        void* made = delta;
        const bool differs =
            diff_items(*type_of<T>.record, before, after, *type_of<Delta>.record, made, Diff::delta_contents);
        delta = static_cast<Delta*>(made);
        return differs;
    }
    static int diff_delta_list(Delta* dst, Delta* src) {
        // The order of arguments counts: 1 means that `src` has something `dst` lacks, not the
        // reverse.
        return deltas_differ(*type_of<Delta>.record, dst, src);
    }
};

template <class Delta>
struct cfg_delta_merger {
    static int merge_delta(Delta* dst, Delta* src) {
        // The qualified name is needed, since the member of the same name hides the free function
        // here. The result is 0 in every case and tells nothing about what was merged.
        quorvane::merge_delta(*type_of<Delta>.record, dst, src);
        return 0;
    }
};

}  // namespace quorvane

using quorvane::cfg_delta_merger;
using quorvane::cfg_diff_processor;
using quorvane::cfg_diff_test_processor;
using quorvane::cfg_type_processor;
