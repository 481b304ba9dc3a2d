// What stands behind XKVList and XKVPair, for the files that implement them.
#pragma once

#include <string>
#include <variant>
#include <vector>

#include "foundation/lists/xkvlist.h"

namespace quorvane {

// The list in a pair, copied with it; there may be none.
struct SubList {
    XKVListOwner list;

    explicit SubList(XKVList* owned) : list(owned) {}
    SubList(const SubList& other) : list(XKVListDup(other.list.get())) {}
    SubList(SubList&&) = default;
    SubList& operator=(SubList&&) = default;
};

// With this a lambda for each type of value makes one visitor.
template <class... Visitors>
struct ByType : Visitors... {
    using Visitors::operator()...;
};
template <class... Visitors>
ByType(Visitors...) -> ByType<Visitors...>;

// Both in the order of their type numbers.
using XKVKey = std::variant<std::string, int>;
using XKVValue = std::variant<std::string, int, std::vector<char>, SubList, std::monostate, std::wstring,
                              ulong64_t, double>;

}  // namespace quorvane

struct xkv_pair_tag {
    quorvane::XKVKey key;
    quorvane::XKVValue value;
    uint8_t user_type = 0;    // 0: none
    XKVList* list = nullptr;  // the owner, if any
    XKVPair* prev = nullptr;
    XKVPair* next = nullptr;
};

struct xkv_list_tag {
    int form = XKVFormatUnpacked;
    int depth = 1;       // among the lists that came packed in one another
    std::string packed;  // while the form is a packed one; empty reads as an empty list
    XKVPair* head = nullptr;
    XKVPair* tail = nullptr;
    XKVPair* current = nullptr;  // the pair returned last

    // The pairs, for a loop that removes none.
    struct iterator {
        XKVPair* pair;
        XKVPair& operator*() const { return *pair; }
        iterator& operator++() { return pair = pair->next, *this; }
        bool operator!=(const iterator& other) const { return pair != other.pair; }
    };
    iterator begin() const { return {head}; }
    iterator end() const { return {nullptr}; }
};

bool xkvl_unpack(XKVList* list);  // false for no list or an unreadable one, which stays as it was
int xkvl_verify_fmt(int fmt);     // the form that is meant, or -1

namespace quorvane {

// For packed and text forms, whatever the process's locale says.
double read_float(const char* text, const char** end = nullptr);
std::string write_float(double value);

}  // namespace quorvane
