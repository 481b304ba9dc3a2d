/*
 * Tests that a change which add_change writes as text can be put back by apply_changes. hub builds
 * an application from lines, once as it was and once as wanted; the text made of the two is
 * applied to the first, which must then equal the second. The last test changes an object
 * directly, to reach values that lines can't hold.
 */
#include "standins/configuration_service/kept_changes.h"

#include <gmock/gmock.h>

#include "configuration/cfgdesc.h"
#include "foundation/lists/kvlist.h"

using testing::ElementsAre;

namespace {

// EXPECT is used because ASSERT can't stand in a function that returns a value.
Description hub(const std::string& lines) {
    std::vector<std::string> wrong;
    Description read = read_description("[application 7]\n" + lines, wrong);
    EXPECT_THAT(wrong, ElementsAre());
    return read;
}

}  // namespace

// `kept` is how the text begins. Names come in the order of a sorted map, and one that is gone
// stands without "=", as version does. Both tenantDBIDs are written although 1 was there before,
// since the order of a list counts.
TEST(KeptChanges, LeadToTheChangedObject) {
    const struct {
        const char* before;
        const char* after;
        const char* kept;
    } cases[] = {
        {"state=1\nversion=1", "state=2\nversion=1\nworkDirectory=a=b", "state=2\nworkDirectory=a=b\n"},
        {"options#a#b=c\noptions#a#d=e", "options#a#b=\noptions#a#f#g=h",
         "options#a#b=\noptions#a#d\noptions#a#f#g=h\n"},
        {"version=1\ntenantDBIDs=1\ntenantDBIDs=2", "tenantDBIDs=3\ntenantDBIDs=1",
         "tenantDBIDs=3\ntenantDBIDs=1\nversion\n"},
        {"portInfos#default#port=1\nportInfos#other=",
         "portInfos#default#port=2\nresources#5,9#description=a",
         "portInfos#default#port=2\nportInfos#other\n"},
    };
    for (const auto& [before, after, kept] : cases) {
        Description old = hub(before), wanted = hub(after);
        const auto text = add_change("", old.objects[0], wanted.objects[0].item.get());
        ASSERT_TRUE(text) << after;
        EXPECT_THAT(*text, testing::StartsWith("[application 7]\n" + std::string(kept)));
        std::vector<std::string> wrong, notes;
        apply_changes(*text, old, wrong, notes);
        EXPECT_THAT(wrong, ElementsAre());
        // ConfDiffObject compares the objects themselves, not their lines; `difference` stays null
        // when they agree.
        void* difference = nullptr;
        ConfDiffObject(CFGApplication, old.objects[0].item.get(), wanted.objects[0].item.get(), &difference);
        EXPECT_EQ(difference, nullptr) << *text;
    }
}

TEST(KeptChanges, AddUpAndSayWhatTheyHide) {
    const std::string text =
        "; mine\n[host 5]\nname=gone\n[Application 7]\noptions#a#b=secret\noptions#a#c=1\noptions#a#d=1\n";
    const Description old = hub("options#a#b=secret\noptions#a#c=1\noptions#a#d=1"),
                      wanted = hub("options#a#b=secret\noptions#a#c=2\noptions#a#d=1");
    const auto added = add_change(text, old.objects[0], wanted.objects[0].item.get());
    EXPECT_EQ(added,
              "; mine\n[host 5]\nname=gone\n"
              "[Application 7]\noptions#a#b=secret\noptions#a#d=1\noptions#a#c=2\n");

    // The text says secret where this description has mine, so a note tells of it. c is 2 in both
    // and passes silently, and d isn't in the description, so nothing is hidden there.
    Description edited = hub("options#a#b=mine\noptions#a#c=2");
    std::vector<std::string> wrong, notes;
    apply_changes(*added, edited, wrong, notes);
    EXPECT_THAT(wrong, ElementsAre());
    EXPECT_THAT(notes, ElementsAre("there is no [host 5] to change",
                                   "the changed [Application 7] options#a#b counts"));
    // `stray` has no section and ends up in "[]". options#a is refused because a is a section by
    // now.
    apply_changes("stray=1\n[application 7]\noptions#a=1\nstate=x\noptions#e=f\noptions#e#g=h\n", edited,
                  wrong, notes);
    EXPECT_THAT(wrong, ElementsAre("[]: an object must stand here, as [application 101]",
                                   "[application 7] options#a: this has a value already",
                                   "[application 7] state: \"x\" is no number, or out of range",
                                   "[application 7] options#e#g: \"e\" has a value, so it is no section"));
}

TEST(KeptChanges, RefuseWhatALineCannotSay) {
    const Description old = hub("options#a#b=c");
    // The line break cuts the value down to 1 when it is read again. "d#e" is written with an
    // empty step, which is refused, and "d=e" comes back as d with the value "e=1".
    for (const auto& [key, value] :
         {std::pair("d", "1\n[application 100]"), {"d", " e"}, {"d#e", "1"}, {"d=e", "1"}}) {
        Description changed = hub("options#a#b=c");
        TKVList* options = static_cast<CfgApplication*>(changed.objects[0].item.get())->options;
        TKVListAddString(TKVListGetListValue(options, "a"), key, value);
        EXPECT_EQ(add_change("", old.objects[0], changed.objects[0].item.get()), std::nullopt)
            << key << value;
    }
}
