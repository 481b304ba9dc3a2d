// Comparing configuration items and ordering their lists.
#pragma once

#include "configuration/model/cfgrecord.h"

namespace quorvane {

// Which of a record's fields are looked at.
enum class Compare {
    keys,     // whether two records stand for the same thing; the sign orders them
    content,  // all the others, nested records and lists included
    deleted,  // the keys of a record and of an entry of a delta's deleted list, which may be a bare key
};

// 0 when equal; otherwise the sign orders numbers, texts and keys. An absent record, key-value list or number
// differs from everything (-1), an absent text is as an empty one. Lists that are compared are left sorted.
int compare_items(Type type, const void* a, const void* b, Compare what);
int compare_lists(Type element, LIST* a, LIST* b);
int compare_texts(const char* a, const char* b);

template <class T>
constexpr int compare_numbers(T a, T b) {
    return (a > b) - (a < b);
}

void sort_list(Type element, LIST* list);  // ascending by key; the nodes stay, their elements move

}  // namespace quorvane
