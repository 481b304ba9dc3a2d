// Configuration objects as lines of text: a path of the names under which fields travel, and a value.
//     serverInfo#port=4100
//     options#messages#db_storage=false
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "configuration/items/cfgalloc.h"

// An object that lines put together. Fields that no line names have the dictionary's defaults; nested records
// and lists are absent until a line goes into them.
class ObjectText {
public:
    ObjectText(const quorvane::Record& record, unsigned long dbid);

    // The elements of a list of records are named by their key, or by several with commas between them:
    // appServerDBIDs#102#id. A plain list takes one value a line. A path that ends at a record or list makes
    // it, and has no value. What is wrong with the line, or nothing.
    std::string set(std::string_view path, std::string_view value);

    quorvane::Item take() { return std::move(object_); }

private:
    std::string set_field(const quorvane::Record& record, void* item, std::string_view path,
                          std::string_view value);
    std::string set_element(const quorvane::Field& field, LIST*& list, std::string_view path,
                            std::string_view value);
    bool is_repeated() { return !given_.emplace(path_).second; }

    quorvane::Item object_;
    std::string_view path_;        // of the present line
    std::set<std::string> given_;  // those that had a value
};

// Gives absent texts that have a default just that: a line can't say that they are absent.
void fill_in_defaults(const quorvane::Record& record, void* item);

// The paths and values that make such an object again, but for its DBID.
std::vector<std::pair<std::string, std::string>> lines_of(const quorvane::Record& record, const void* item);

// The field with this attribute as text, "" when it is absent. Nothing when such records don't have it.
std::optional<std::string> field_text(const quorvane::Record& record, const void* item, int attribute);
