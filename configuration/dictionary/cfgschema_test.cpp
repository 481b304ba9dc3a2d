/*
 * Checks the built-in dictionary against literal numbers and names, so that a row lost, added or
 * moved by mistake shows up. The tests go from the sizes of the tables and the order of their
 * records to single lookups, the filling of enumerations and the property ids. Two helpers turn
 * lists and tables into values that are easy to compare.
 */
#include "configuration/dictionary/cfgschema.h"

#include <gtest/gtest.h>

#include <string>

#include "configuration/model/cfgrecord.h"

namespace {

// Each test gets a newly constructed dictionary.
struct Dictionary : testing::Test {
    cfglib_schema schema;
};

// Copies the values out in list order, so that a range-based for can go over them.
template <class List>
auto values_of(const List& list) {
    std::vector<decltype(list.get_first_node()->Value)> values;
    for (auto* node = list.get_first_node(); node; node = list.get_next_node(node))
        values.push_back(node->Value);
    return values;
}

// Each id is followed by a space, the last one too, so the expected texts end with a space.
template <class T>
std::string ids_of(const cfglib_table<T>& table) {
    std::string ids;
    // A null cursor starts at the first record. After the last one get() returns null, which ends
    // the loop.
    typename cfglib_table<T>::Cursor cursor = nullptr;
    while (const T* record = table.get(cursor)) ids += std::to_string(record->id) + ' ';
    return ids;
}

TEST_F(Dictionary, HasAllRows) {
    EXPECT_EQ(schema.syntaxes.count(), 152);
    EXPECT_GE(schema.attributes.count(), 514);  // later fields may bring others
    EXPECT_EQ(schema.classes.count(), 44);
    EXPECT_EQ(schema.briefs.count(), 3);
    // The 44 object types and the structures 1011 and 1012.
    EXPECT_EQ(schema.deltas.count(), 46);
    // The 33 of structure_order and the 12 by which the dictionary describes itself.
    EXPECT_EQ(schema.structures.count(), 45);
    EXPECT_EQ(schema.messageattributes.count(), 74);
    EXPECT_EQ(schema.messages.count(), 98);
    EXPECT_EQ(schema.enumerators.count(), 57);
    EXPECT_EQ(schema.errors.count(), 43);
    EXPECT_EQ(schema.filters.count(), 111);
    EXPECT_EQ(schema.pids.count(), 64);

    // Sums over the fields of all four class tables. They catch a change in a single field without
    // a list of all fields here; a wanted change below protocol 381 has to be entered in the sums.
    int properties = 0, keys = 0, defaults = 0, versions = 0, pack_names = 0;
    for (const auto* table : {&schema.classes, &schema.briefs, &schema.deltas, &schema.structures}) {
        cfglib_table<cfglib_class>::Cursor cursor = nullptr;
        while (const cfglib_class* record = table->get(cursor)) {
            for (const cfglib_property& property : values_of(record->attrs)) {
                if (property.min_version > 380) continue;  // later fields may come
                ++properties;
                keys += property.style == 1;
                // A default that is an empty text also gives style 2, but isn't counted here.
                defaults += property.style == 2 && !property.default_value.IsEmpty();
                versions += property.min_version != 0;
                pack_names += !property.pack_name.IsEmpty();
            }
        }
    }
    EXPECT_EQ(properties, 935);
    EXPECT_EQ(keys, 83);
    EXPECT_EQ(defaults, 85);
    EXPECT_EQ(versions, 115);
    EXPECT_EQ(pack_names, 24);
}

// The order is not that of the numbers: 1033 comes before 1032, and the dictionary's own
// descriptions, from 1000 on, follow after 1046.
TEST_F(Dictionary, WalksInTheOrderThatPeersSee) {
    EXPECT_EQ(
        ids_of(schema.structures),
        "1011 1013 1014 1015 1017 1018 1019 1020 1021 1022 1023 1026 1027 1028 1029 1030 1031 1033 1032 1034 "
        "1035 1038 1040 1024 1012 1025 1041 1044 1045 1037 1036 1042 1046 1000 1007 1008 1001 1002 1004 1005 "
        "1006 1003 1009 1039 1010 ");
    // The lengths 16 here and 10 below are those of the expected texts, the last space included.
    EXPECT_EQ(ids_of(schema.deltas).substr(0, 16), "1011 1012 1 2 3 ");
    EXPECT_EQ(ids_of(schema.messages).substr(0, 10), "2 49 50 3 ");
}

TEST_F(Dictionary, TellsWhatAFieldIs) {
    EXPECT_EQ(schema.get_class(0), nullptr);
    // An id between others that are there, but with no structure of its own.
    EXPECT_EQ(schema.get_structure(1016), nullptr);
    const cfglib_property* id = schema.get_structure(1038)->get_property(465);
    ASSERT_NE(id, nullptr);
    // The offset must be that of the real C structure, since it comes from the record tables.
    EXPECT_EQ(id->offset, offsetof(CfgConnInfo, id));
    EXPECT_EQ(id->min_version, 370u);
    EXPECT_STREQ(id->default_value, "default");
    EXPECT_EQ(schema.get_attribute_ref(48), 110u);  // what the syntax of deletedSkillDBIDs refers to
    EXPECT_EQ(schema.get_attribute_style(53), 0x3000u);
    // There is no attribute 999, and the missing syntax counts as style 0.
    EXPECT_EQ(schema.get_attribute_style(999), 0u);
    EXPECT_STREQ(
        schema.get_error(2)->description,
        "Your application cannot connect to Kestrin because it is using a wrong communication protocol. ");
}

TEST_F(Dictionary, NamesEveryValueOfAnEnumeration) {
    // The enumeration itself must exist, as it isn't checked; a missing value gives "(none)".
    const auto value = [&](int enumeration, int number) -> std::string {
        const auto* pair = schema.get_enumerator(enumeration)->enum_pairs.find_node(number);
        return pair ? pair->Value.name.CStr() : "(none)";
    };
    // Enumeration 6 has the count 197: value 3 has no name and gets the stem with its number, 42
    // keeps its own name, 196 is the last and 197 is outside.
    EXPECT_EQ(value(6, 3), "AppType3");
    EXPECT_EQ(value(6, 42), "Quorvane");
    EXPECT_EQ(value(6, 196), "AppType196");
    EXPECT_EQ(value(6, 197), "(none)");
    EXPECT_EQ(value(26, 16), "SolutionType16");
    EXPECT_EQ(value(24, 17), "VeltrixVoicePlatform");
    EXPECT_EQ(value(52, 1000), "MediaCustom0");
    // From 0 to 196 without a gap.
    EXPECT_EQ(schema.get_enumerator(6)->enum_pairs.count(), 197);
}

TEST_F(Dictionary, NumbersProperties) {
    // Builds ids as get_property_id does, with the type or structure above and the number below.
    const auto id = [](unsigned long type, unsigned long number) { return (type + 20000) << 16 | number; };
    const struct {
        // A property of 0 stands for "none expected"; a real id can't be 0, because its upper half
        // is at least 20000.
        int type;
        unsigned long attribute, property;
    } cases[] = {
        {1, 354, id(1, 4)},
        {1, 120, id(1, 4)},  // "type" of a switch is its switchType
        {2, 120, id(2, 4)},
        {1, 166, id(1017, 3)},  // of the access codes that a switch lists
        {34, 294, id(34, 5)},   // the first of two
        {9, 465, id(1038, 6)},  // of a connection, which comes before the ports
        {3, 5, 0},
        {44, 352, 0},
        {-1, 34, 0},
    };
    for (const auto& expected : cases) {
        // Starts at 0, so the comparison below also shows that a failed search leaves the variable
        // alone.
        unsigned long property = 0;
        EXPECT_EQ(schema.get_property_id(expected.type, expected.attribute, property),
                  expected.property != 0);
        EXPECT_EQ(property, expected.property) << expected.type << ' ' << expected.attribute;
    }
    unsigned long attribute = 0;
    // Type 34 has attribute 294 under the numbers 5 and 9. Both lead back to it, though the other
    // direction gives 5.
    EXPECT_TRUE(schema.get_attribute_id(34, 9, attribute));
    EXPECT_EQ(attribute, 294u);
    EXPECT_TRUE(schema.get_attribute_id(1017, 3, attribute));
    EXPECT_EQ(attribute, 166u);
    EXPECT_FALSE(schema.get_attribute_id(1, 12, attribute));
    // Still the result of the call before, since the failed one doesn't write.
    EXPECT_EQ(attribute, 166u);
}

}  // namespace
