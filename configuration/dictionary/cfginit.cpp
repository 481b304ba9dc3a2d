// What is built into the dictionary: the rows of the .def files beside, and the classes as the record tables
// have them.
#include <initializer_list>
#include <string>

#include "configuration/cfgmessage.h"
#include "configuration/dictionary/cfgschema.h"
#include "configuration/model/cfgrecord.h"

using namespace quorvane;

namespace {

// Each SYNTAX line becomes one braced row, so its arguments must stand in the order of these
// members.
constexpr struct {
    unsigned long id, style, ref_id;
} syntax_rows[] = {
#define SYNTAX(...) {__VA_ARGS__},
#include "configuration/dictionary/syntaxes.def"
};

// messages.def is read twice. This time only its MESSAGE_ATTRIBUTE lines give rows and MESSAGE
// expands to nothing; the #undefs below let the next table define both the other way round.
constexpr struct {
    unsigned long id;
    const char* name;
    unsigned long syntax_id;
} message_attribute_rows[] = {
#define MESSAGE_ATTRIBUTE(id, name, syntax) {id, #name, syntax},
#define MESSAGE(...)
#include "configuration/dictionary/messages.def"
#undef MESSAGE_ATTRIBUTE
#undef MESSAGE
};

// ref_id may be left out in a row and is 0 then.
struct Parameter {
    unsigned long attribute, style, ref_id = 0;
};
// The macro takes the name before the event type, but the row has them the other way round. What
// follows them becomes the parameter list, which is empty for a message without parameters.
constexpr struct {
    unsigned long id, event_type;
    const char* name;
    std::initializer_list<Parameter> parameters;
} message_rows[] = {
#define MESSAGE_ATTRIBUTE(...)
#define MESSAGE(id, name, event_type, ...) {id, event_type, #name, {__VA_ARGS__}},
#include "configuration/dictionary/messages.def"
};

constexpr struct {
    unsigned long id;
    const char* name;
    unsigned long log_event;
    const char* text;
} error_rows[] = {
#define CONFIGURATION_ERROR(id, name, log_event, text) {id, #name, log_event, text},
#include "configuration/dictionary/errors.def"
};

// The key is written in the .def file as a string of its own: unlike the names in the other
// tables, it isn't made from a bare word by the macro.
constexpr struct {
    unsigned long id;
    const char* key;
    unsigned long syntax_id;
} filter_rows[] = {
#define FILTER(...) {__VA_ARGS__},
#include "configuration/dictionary/filters.def"
};

// Names for consecutive values, counted up from the first: {5, {"a", "b"}} names 5 and 6.
struct Run {
    unsigned long first;
    std::initializer_list<const char*> names;
};
// A plain ENUMERATION has count 0 and gets just the values named in its runs. A
// NUMBERED_ENUMERATION has its gaps below count filled with the stem and the number.
constexpr struct {
    unsigned long id;
    const char* name;
    unsigned long count;  // of the values, when not all of them are named
    const char* stem;
    std::initializer_list<Run> runs;
} enumeration_rows[] = {
#define ENUMERATION(id, name, ...) {id, #name, 0, "", {__VA_ARGS__}},
#define NUMBERED_ENUMERATION(id, name, count, stem, ...) {id, #name, count, stem, {__VA_ARGS__}},
#include "configuration/dictionary/enumerations.def"
};

// The place of an attribute in its list is its property number, counted from 1. Putting one in the
// middle would renumber all that follow it, and with them the property ids that peers use.
constexpr struct {
    unsigned long id;
    std::initializer_list<unsigned long> attributes;
} property_number_rows[] = {
#define PROPERTY_NUMBERS(id, ...) {id, {__VA_ARGS__}},
#include "configuration/dictionary/property_numbers.def"
};

// Peers see the structures in this order.
constexpr int structure_order[] = {1011, 1013, 1014, 1015, 1017, 1018, 1019, 1020, 1021, 1022, 1023,
                                   1026, 1027, 1028, 1029, 1030, 1031, 1033, 1032, 1034, 1035, 1038,
                                   1040, 1024, 1012, 1025, 1041, 1044, 1045, 1037, 1036, 1042, 1046};

// How the dictionary describes its own records when it travels: the attributes that their fields go by.
constexpr struct {
    unsigned long id;
    const char* name;
    std::initializer_list<unsigned long> attributes;
} description_rows[] = {
    {1000, "CfgLibSyntax", {321, 322, 324}},
    {1007, "CfgLibEnumPair", {321, 323, 322}},
    {1008, "CfgLibEnumerator", {321, 323, 331}},
    {1001, "CfgLibAttribute", {321, 325, 324, 322, 323}},
    {1002, "CfgLibProperty", {326, 322, 332, 323}},
    {1004, "CfgLibMessageAttribute", {321, 325, 323}},
    {1005, "CfgLibMessageParam", {326, 322, 324}},
    {1006, "CfgLibMessage", {321, 329, 323, 330}},
    {1003, "CfgLibClass", {321, 323, 327}},
    {1009, "CfgLibError", {321, 323, 144, 388, 389, 402}},
    {1039, "CfgLibFilter", {321, 325, 323, 399, 400}},
    {1010,
     "CfgLibSchema",
     {334, 333, 335, 336, 337, 338, 328, 339, 340, 341, 342, 343, 344, 345, 346, 347, 348, 398}},
};

// Turns a record table into a dictionary class. The caller's choice of table makes it an object
// type, brief, delta or structure.
void add_class(cfglib_table<cfglib_class>& table, const Record& record) {
    cfglib_class& added = table.add(record.id, record.name, record.size);
    for (const Field& field : record.fields) {
        // The id less one is the index of the attribute's row: attribute 120 is attributes[119].
        // So the rows must stay sorted by id and without gaps.
        const bool has_own_name = std::strcmp(field.wire_name, attributes[field.attribute - 1].name) != 0;
        // Being a key goes before having a default: a key field with a default gets style 1,
        // though its default text is still handed on below.
        const unsigned long style = field.is_key ? 1 : field.default_text ? 2 : 0;
        // The 0 after the first protocol is the last one, meaning no end. The wire name is kept
        // just where it differs from the attribute's name; get_property_id relies on that to find
        // the type attribute of a class.
        added.attrs.push_back({field.attribute, field.offset, field.min_protocol, 0, style,
                               field.default_text, has_own_name ? field.wire_name : ""});
    }
}

// The order of these steps is the order in which cursors walk the tables. The results of
// find_record are used unchecked, so each type and id named here must have a record in its family.
void add_classes(cfglib_schema& schema) {
    for (int type = CFGSwitch; type < CFGMaxObjectType; ++type) {
        add_class(schema.classes, *find_record(Family::object, type));
    }
    for (const int type : {CFGPerson, CFGTenant, CFGAccessGroup}) {
        add_class(schema.briefs, *find_record(Family::brief, type));
    }
    // Deltas of structures share the table with those of objects and come first, so a walk starts
    // with 1011, 1012, 1, 2, 3.
    for (const int id : {1011, 1012}) add_class(schema.deltas, *find_record(Family::structure_delta, id));
    for (int type = CFGSwitch; type < CFGMaxObjectType; ++type) {
        add_class(schema.deltas, *find_record(Family::delta, type));
    }
    for (const int id : structure_order) add_class(schema.structures, *find_record(Family::structure, id));
    for (const auto& row : description_rows) {
        // The suffix of 0ul is needed: add() passes its arguments on into a braced initialiser,
        // where an int argument for an unsigned long member would be a narrowing error.
        cfglib_class& added = schema.structures.add(row.id, row.name, 0ul);
        for (const unsigned long attribute : row.attributes) {
            // Values of enumerations have a style only since that protocol.
            const unsigned long first = row.id == 1007 && attribute == 322 ? 363 : 0;
            added.attrs.push_back({attribute, 0, first, 0, 0, "", ""});
        }
    }
}

// The variable next is the lowest value not yet dealt with. With count 6, stem "X" and the runs
// {1, {"A", "B"}} and {4, {"C"}}, the values come out as X0, A, B, X3, C, X5.
void add_enumerations(cfglib_schema& schema) {
    for (const auto& row : enumeration_rows) {
        cfglib_enumerator& added = schema.enumerators.add(row.id, row.name);
        unsigned long next = 0;
        const auto number_up_to = [&](unsigned long end) {
            // With count 0 the loop does nothing, and the gap before a run stays without values.
            for (; row.count && next < end; ++next)
                added + cfglib_enumpair{next, (row.stem + std::to_string(next)).c_str(), 0};
        };
        for (const Run& run : row.runs) {
            // Fills the gap before the run. Runs have to be in ascending order, because the
            // filling only goes forward from next.
            number_up_to(run.first);
            next = run.first;
            for (const char* name : run.names) added + cfglib_enumpair{next++, name, 0};
        }
        // The end is exclusive: a count of 197 gives 196 as the last number.
        number_up_to(row.count);
    }
}

}  // namespace

// The tables refer to each other by id alone, and add_class takes names from the static rows, so
// no table needs another to be filled first. Within a table, the order of the rows is what a
// cursor follows.
cfglib_schema::cfglib_schema() {
    for (const auto& row : syntax_rows) syntaxes.add(row.id, row.style, row.ref_id);
    // The qualified name means the static rows; plain "attributes" is the member table that they
    // go into.
    for (const AttributeRow& row : quorvane::attributes) {
        attributes.add(row.id, row.syntax, row.target, static_cast<unsigned long>(row.role), row.name);
    }
    add_classes(*this);
    for (const auto& row : message_attribute_rows) messageattributes.add(row.id, row.syntax_id, row.name);
    for (const auto& row : message_rows) {
        cfglib_message& message = messages.add(row.id, row.event_type, row.name);
        for (const Parameter& item : row.parameters) {
            message.params.push_back({item.attribute, item.style, item.ref_id});
        }
    }
    // The arguments follow the members of cfglib_error, not those of the row: the text comes
    // before the class and level, which are both 0, and the log event comes last.
    for (const auto& row : error_rows) errors.add(row.id, row.name, row.text, 0, 0, row.log_event);
    for (const auto& row : filter_rows) filters.add(row.id, row.syntax_id, row.key, 0ul, 0ul);
    add_enumerations(*this);
    for (const auto& row : property_number_rows) {
        cfglib_pid_class& numbers = pids.add(row.id);
        unsigned long number = 0;
        // Counts before storing, so the first number is 1. An attribute listed twice gets two
        // numbers, and get_property_id answers with the first.
        for (const unsigned long attribute : row.attributes) numbers.attrs.push_back({attribute, ++number});
    }
}
