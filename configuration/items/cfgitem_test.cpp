// What holds for every type, told by a loop over the records.
#include <gtest/gtest.h>

#include "configuration/items/cfgcopy.h"
#include "configuration/items/cfgdiff.h"
#include "configuration/items/cfgupdate.h"
#include "configuration/items/testing.h"

using namespace quorvane;

namespace {

// Runs both copy modes over each record. A full copy must match in content, while a CM_COPYKEY
// copy is only compared by its keys, since nothing more is asked of it.
TEST(EveryRecord, CopiesAreEqualAndIndependent) {
    for (const Record& record : records) {
        SCOPED_TRACE(record.name);
        const Type type{Kind::record, &record};
        Item item = filled_item(record, 1, 1);
        const std::string contents = describe(record, item.get());
        const Item copy = own(record, copy_item(type, item.get(), CM_COPYALL));
        const Item keys = own(record, copy_item(type, item.get(), CM_COPYKEY));
        EXPECT_EQ(compare_items(type, item.get(), copy.get(), Compare::content), 0);
        EXPECT_EQ(compare_items(type, item.get(), keys.get(), Compare::keys), 0);
        // The source goes before the copy is described again. A copy that still pointed into it
        // would read freed memory or give a text other than the one taken at the start.
        item.reset();
        EXPECT_EQ(describe(record, copy.get()), contents);
    }
}

// The keys, and the type of a group, never change by a delta.
void copy_fixed_fields(const Record& record, void* to, const void* from) {
    // A record that begins with a CfgGroup counts as a group. Its fields held inside are then all
    // copied, whether they are keys or not.
    const bool is_group = record.fields[0].type.record == type_of<CfgGroup>.record;
    for (const Field& field : record.fields) {
        char* place = place_of(to, field);
        if (field.held == Held::inside && (field.is_key || is_group)) {
            std::memcpy(place, place_of(from, field), size_of(field.type));
        } else if (field.held == Held::apart && field.type.kind == Kind::record) {
            // Keys can also sit in records held apart, so the walk goes down into them. Both
            // versions must hold the nested record.
            copy_fixed_fields(*field.type.record, load<void*>(place), load<void*>(place_of(from, field)));
        }
    }
}

struct Versions {
    int from, to;
};

TEST(EveryObject, ADeltaLeadsFromOneVersionToTheOther) {
    for (int type = CFGSwitch; type < CFGMaxObjectType; ++type) {
        const Record& record = *find_record(Family::object, type);
        const Record& delta_record = *find_record(Family::delta, type);
        // Version 0 is an object as ConfAllocObject makes it; versions 1 and 2 are filled.
        const auto version = [&](int contents) {
            return contents ? filled_item(record, 7, contents) : own(record, ConfAllocObject(type, 0));
        };
        // Filled to filled, blank to filled, filled to blank, and no change. For {2, 2} no delta
        // may be made, and the update then has to leave the object alone when given null.
        for (const auto& [from, to] : {Versions{1, 2}, {0, 1}, {1, 0}, {2, 2}}) {
            SCOPED_TRACE(std::string(record.name) + " from " + std::to_string(from) + " to " +
                         std::to_string(to));
            const Item before = version(from), after = version(to);
            copy_fixed_fields(record, after.get(), before.get());
            void* delta = nullptr;
            ASSERT_EQ(ConfDiffObject(type, before.get(), after.get(), &delta), from != to);
            ASSERT_EQ(delta != nullptr, from != to);
            const Item owned = own(delta_record, delta);
            EXPECT_EQ(ConfUpdateObject(type, before.get(), delta), before.get());
            EXPECT_EQ(describe(record, before.get()), describe(record, after.get()));
        }
    }
}

}  // namespace
