// For tests: items of any type with every field filled, and their contents as text.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "configuration/items/cfgacl.h"
#include "configuration/items/cfgalloc.h"
#include "configuration/items/cfgcomp.h"
#include "configuration/items/cfgcopy.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/kvlist.h"
#include "foundation/text/heap_strings.h"

using namespace quorvane;

// Two items of one key differ in all else when their contents do. The lists of contents 1 and 2 share two of
// their three keys.
inline Item filled_item(const Record& record, int key, int contents);

// One line a field. Lists are sorted by key, pairs by their text; what is absent counts as empty.
inline std::string describe(const Record& record, void* item);

// An item of a type that the test knows.
template <class T>
struct Owned : Item {
    explicit Owned(void* item) : Item(own(*type_of<T>.record, item)) {}
    // The pointer came in as void*, so this cast relies on the caller having passed an item of
    // type T.
    T* operator->() const { return static_cast<T*>(get()); }
    T& operator*() const { return *static_cast<T*>(get()); }
    std::string text() const { return describe(*type_of<T>.record, get()); }
};

// A list of copies of the given elements.
template <class T>
LIST* list_of(std::initializer_list<T> elements) {
    LIST* list = ListCreate();
    // Copying puts each element on the heap, so the list can outlive the initializer and be freed
    // with free_list.
    for (const T& element : elements) ListAddTail(list, copy_item(type_of<T>, &element, CM_COPYALL));
    return list;
}
// Texts need a function of their own, since list_of would pass on the address of the pointer
// instead of the characters.
inline LIST* list_of_texts(std::initializer_list<const char*> texts) {
    LIST* list = ListCreate();
    for (const char* text : texts) ListAddTail(list, StringCreate(text));
    return list;
}

// Beyond 32 bits where numbers can be.
constexpr unsigned long wide = sizeof(long) > 4 ? 10'000'000'000ul : 1'000'000ul;

// Declared ahead because the calls form a ring: filled fills a record through fill_record, which
// makes lists through filled_list, which calls filled for each element.
inline void* filled(Type type, const std::string& name, int key, int contents);

// Three keys are the same for any contents and differ in value. The fourth key is the text itself,
// so contents 1 has a pair "value 1" that contents 2 lacks, and the reverse. Each level of depth
// adds a section with the same pairs, so a depth of 2 gives two nested sections.
inline kv_list* filled_pairs(int contents, int depth) {
    kv_list* list = TKVListCreate();
    const std::string text = "value " + std::to_string(contents);
    TKVListAddString(list, "text", text.c_str());
    TKVListAddInt(list, "number", contents);
    TKVListAddBinary(list, "binary", &contents, sizeof contents);
    TKVListAddString(list, text.c_str(), "");
    if (depth > 0) TKVListInsertList(list, "section", filled_pairs(contents, depth - 1));
    return list;
}

inline LIST* filled_list(Type element, const std::string& name, int contents) {
    LIST* list = ListCreate();
    // Contents 1 give the keys 3, 2, 1 with contents 12, 11, 10, and contents 2 give 4, 3, 2 with
    // 22, 21, 20. Between the two, key 1 goes, key 4 comes, and keys 2 and 3 change. The keys run
    // downwards, so the list isn't in key order.
    for (int i = 2; i >= 0; --i) ListAddTail(list, filled(element, name, contents + i, contents * 10 + i));
    return list;
}

inline void fill_record(const Record& record, void* item, int key, int contents) {
    for (const Field& field : record.fields) {
        char* place = place_of(item, field);
        // Key fields follow the key alone, so two items with one key and different contents still
        // count as the same item.
        const int content = field.is_key ? key : contents;
        if (field.held == Held::list) {
            store(place, filled_list(field.type, field.name, contents));
        } else if (field.held == Held::apart) {
            store(place, filled(field.type, field.name, key, content));
        } else if (field.type.kind == Kind::record) {
            // A record held inside gets the contents as its key too, so its key parts also change
            // with the contents.
            fill_record(*field.type.record, place, contents, contents);
        } else if (field.type.kind == Kind::integer) {
            store(place, content);
        } else {
            // Adding the attribute id tells the fields of one record apart. With a 64-bit long,
            // content 2 and attribute 7 give 20000000007.
            store(place, content * wide + field.attribute);
        }
    }
}

inline void* filled(Type type, const std::string& name, int key, int contents) {
    // A number on its own has no other field to vary, so it is made from the key and the contents
    // don't show in it.
    const unsigned long number = key * wide;
    switch (type.kind) {
        case Kind::text:
            return StringCreate((name + ' ' + std::to_string(contents)).c_str());
        case Kind::pairs:
            return filled_pairs(contents, 2);
        case Kind::integer:
            return alloc_item(type, &key, {true, false});
        case Kind::record: {
            void* item = new_record(*type.record);
            fill_record(*type.record, item, key, contents);
            return item;
        }
        default:
            return alloc_item(type, &number, {true, false});
    }
}

// Sorting the finished texts makes the order of the pairs irrelevant. A null list gives "()", just
// as an empty one does.
inline std::string describe_pairs(const kv_list* list) {
    std::vector<std::string> pairs;
    for (const TKVPair* pair = list ? list->list : nullptr; pair; pair = pair->kv_next) {
        std::string value;
        switch (pair->type) {
            case KVTypeInt:
                value = std::to_string(pair->_value._int_value);
                break;
            case KVTypeList:
                value = describe_pairs(pair->_value._list_value);
                break;
            case KVTypeUnicode:
                // Only the presence of such a value is shown, so two different ones look alike
                // here.
                value = "wide";
                break;
            default:
                // Taken by length, because the binary value holds the raw bytes of an int, zeros
                // among them.
                value.assign(pair->_value._string_value, pair->length);
        }
        pairs.push_back(std::string(pair->key) + '=' + value);
    }
    std::sort(pairs.begin(), pairs.end());
    std::string text = "(";
    for (const std::string& pair : pairs) text += pair + ',';
    return text + ')';
}

inline std::string describe_item(Type type, void* item);

inline std::string describe_list(Type element, LIST* list) {
    // Sorts the caller's own list, so describing an item can change the order of its elements.
    sort_list(element, list);
    std::string text = "[";
    for (PNODE node = list ? list->pNodeHead : nullptr; node; node = node->pNodeNext) {
        text += describe_item(element, node->pObject) + ',';
    }
    return text + ']';
}

inline std::string describe_item(Type type, void* item) {
    switch (type.kind) {
        case Kind::text:
            return item ? static_cast<char*>(item) : "";
        case Kind::pairs:
            return describe_pairs(static_cast<kv_list*>(item));
        case Kind::record:
            // A missing record reads "none", not an empty text, so a person without an agent part
            // differs from one that has it. Numbers are loaded without a check and need an item
            // that isn't null.
            return item ? '{' + describe(*type.record, item) + '}' : "none";
        case Kind::integer:
            return std::to_string(load<int>(item));
        default:
            return std::to_string(load<unsigned long>(item));
    }
}

inline Item filled_item(const Record& record, int key, int contents) {
    // An access list is built by its own processor, since fill_record has no branch for entries
    // held in the record. The key isn't used here. Contents 1 give the two entries the values 3
    // and 4, contents 2 give 6 and 8.
    if (&record != type_of<CfgACL>.record) return own(record, filled(record, "", key, contents));
    CfgACL* acl = cfg_acl_processor::create(2);
    acl->objectID = {1, 2, CFGHost};
    for (unsigned long mask : {3, 4})
        cfg_acl_processor::add_ace(*acl, {{1, mask, CFGPerson}, mask * contents});
    return own(record, acl);
}

inline std::string describe(const Record& record, void* item) {
    std::string text;
    for (const Field& field : record.fields) {
        char* place = place_of(item, field);
        text += std::string(field.name) + ": ";
        if (field.held == Held::list) {
            text += describe_list(field.type, load<LIST*>(place));
        } else if (field.held == Held::entries) {
            // The number of entries is read from a CfgACL, so a record of another type with such a
            // field would need its own count.
            for (int i = 0; i < static_cast<CfgACL*>(item)->count; ++i) {
                text += describe_item(field.type, place + i * sizeof(CfgACE));
            }
        } else {
            text += describe_item(field.type, const_cast<void*>(item_of(item, field)));
        }
        text += '\n';
    }
    return text;
}
