/*
 * Looks things up in the filled dictionary by following ids from table to table: an attribute
 * leads to its syntax, and the syntax to its style and to what it refers to. On top of that,
 * attributes are translated to property ids and property numbers back to attributes. The first of
 * these also searches the structures that an object type lists, while the way back stays within
 * the one type or structure it is given.
 */
#include "configuration/dictionary/cfgschema.h"

#include "configuration/cfgenum.h"

namespace {

constexpr unsigned long type_attribute = 120;
constexpr unsigned long list_of_structures = 0x22;  // the style of such a syntax

// The first item that fits, or null.
template <class List, class Fits>
auto* find_item(const List& list, Fits fits) {
    auto* node = list.get_first_node();
    while (node && !fits(node->Value)) node = list.get_next_node(node);
    return node ? &node->Value : nullptr;
}

}  // namespace

cfglib_enumerator& cfglib_enumerator::operator+(const cfglib_enumpair& value) {
    enum_pairs.push_back(value.id, value);
    return *this;
}

const cfglib_property* cfglib_class::get_property(unsigned long attr_id) const {
    return find_item(attrs, [=](const cfglib_property& property) { return property.attr_id == attr_id; });
}

const cfglib_syntax* cfglib_schema::get_attribute_syntax(unsigned long attr_id) const {
    const cfglib_attribute* attribute = get_attribute(attr_id);
    return attribute ? get_syntax(attribute->syntax_id) : nullptr;
}

unsigned long cfglib_schema::get_attribute_ref(unsigned long attr_id) const {
    const cfglib_syntax* syntax = get_attribute_syntax(attr_id);
    return syntax ? syntax->ref_id : 0;
}

unsigned long cfglib_schema::get_attribute_style(unsigned long attr_id) const {
    const cfglib_syntax* syntax = get_attribute_syntax(attr_id);
    return syntax ? syntax->style : 0;
}

bool cfglib_schema::get_property_id(int object_type, unsigned long attr_id,
                                    unsigned long& property_id) const {
    const cfglib_pid_class* numbers = get_pid(object_type);
    if (!numbers) return false;
    // Null for a structure, since this table has object types only. So the search below goes no
    // deeper than the structures that an object lists.
    const cfglib_class* record = get_class(object_type);
    // Most types have a type attribute of their own, which travels as "type".
    if (record && attr_id == type_attribute) {
        // The first field with a wire name of its own is taken for the type attribute. For a
        // switch, 120 becomes 354; if there is no such field, 120 itself is looked up.
        const auto* own =
            find_item(record->attrs, [](const cfglib_property& p) { return !p.pack_name.IsEmpty(); });
        if (own) attr_id = own->attr_id;
    }
    const auto* number =
        find_item(numbers->attrs, [=](const cfglib_pid_property& p) { return p.attr_id == attr_id; });
    if (number) {
        // Number 4 of type 1 gives 20001 << 16 | 4, which is 1310785540.
        property_id = number->pid | (numbers->id + 20000) << 16;
        return true;
    }
    // The first listed structure that numbers the attribute wins, and the inner call has then set
    // property_id. If none does, it is left as it was.
    return record && find_item(record->attrs, [&](const cfglib_property& property) {
               return get_attribute_style(property.attr_id) == list_of_structures &&
                      get_property_id(get_attribute_ref(property.attr_id), attr_id, property_id);
           });
}

// Here pid is the bare number, without the upper half of a property id, and a structure goes by
// its own id, such as 1017. On failure attr_id is left alone.
bool cfglib_schema::get_attribute_id(int object_type, unsigned long pid, unsigned long& attr_id) const {
    const cfglib_pid_class* numbers = get_pid(object_type);
    if (!numbers) return false;
    const auto* number =
        find_item(numbers->attrs, [=](const cfglib_pid_property& p) { return p.pid == pid; });
    if (number) attr_id = number->attr_id;
    return number;
}
