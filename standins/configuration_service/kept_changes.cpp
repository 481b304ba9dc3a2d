/*
 * Keeps changes of served objects as text and puts them back. apply_changes builds an object that
 * the text names anew, from its present lines and, in place of some, those of the text. add_change
 * goes the other way: it compares the lines of an object before and after, rewrites in the text
 * those that differ, and runs apply_changes on a copy to see that the result leads to the wanted
 * object.
 */
#include "standins/configuration_service/kept_changes.h"

#include <algorithm>
#include <map>

#include "configuration/items/cfgcopy.h"
#include "foundation/files/configuration_text.h"
#include "standins/configuration_service/objects.h"

using namespace quorvane;

namespace {

// What the lines of each name say; a list of numbers has several.
using Values = std::map<std::string, std::vector<std::string>>;

// `item` may be another object of the same type as `object`, which lends its record. Values of one
// name keep their order, so a reordered list counts as changed.
Values values_of(const ServedObject& object, const void* item) {
    Values values;
    for (auto& [name, value] : lines_of(object.record(), item)) values[name].push_back(value);
    return values;
}

// Without "=" a line is read as a name with itself as its value.
bool takes_away(const ConfigurationOption& line) {
    return line.value == line.name;
}

ConfigurationText read(const std::string& text) {
    ConfigurationText read;
    // Lines ahead of the first header fall into the nameless section made here. With lines in it
    // the section stays, and apply_changes refuses it, as it names no object.
    read_configuration("[]\n" + text, read);  // so that it may be empty, too
    if (read.sections.front().options.empty()) read.sections.pop_front();
    return read;
}

std::string write(const ConfigurationText& changes) {
    std::string text;
    for (const ConfigurationSection& section : changes.sections) {
        text += section.comment + "[" + section.name + "]\n";
        for (const ConfigurationOption& line : section.options)
            text += line.comment + line.name + (takes_away(line) ? "" : "=" + *line.value) + "\n";
    }
    return text + changes.closing_comment;
}

}  // namespace

void apply_changes(const std::string& text, Description& description, std::vector<std::string>& wrong,
                   std::vector<std::string>& notes) {
    if (text.find('\0') != text.npos) return wrong.push_back("a zero byte in it");
    for (const ConfigurationSection& section : read(text).sections) {
        const std::string place = "[" + section.name + "]";
        const auto changed = object_in(section.name);
        if (!changed) {
            wrong.push_back(place + ": an object must stand here, as [application 101]");
            continue;
        }
        ServedObject* const object = description.find(changed->first, changed->second);
        if (!object) {
            notes.push_back("there is no " + place + " to change");
            continue;
        }

        // Looking up values[line.name] makes an entry even for a line without "=", and the entry
        // is what hides the description's lines. One "tenantDBIDs=3" thus hides both a 1 and a 2
        // there.
        Values values, hidden;
        for (const ConfigurationOption& line : section.options) {
            std::vector<std::string>& all = values[line.name];
            if (!takes_away(line)) all.push_back(*line.value);
        }
        ObjectText built(object->record(), object->dbid);
        for (const auto& [name, value] : lines_of(object->record(), object->item.get()))
            values.count(name) ? hidden[name].push_back(value) : void(built.set(name, value));
        // These come after the lines that were not hidden, so new elements go to the end of their
        // list. A refused line is left out, but the object is still replaced below.
        for (const ConfigurationOption& line : section.options) {
            const std::string reason = takes_away(line) ? "" : built.set(line.name, *line.value);
            if (!reason.empty()) wrong.push_back(place + " " + line.name + ": " + reason);
        }
        for (const auto& [name, value] : hidden)
            if (value != values[name]) notes.push_back("the changed " + place + " " + name + " counts");
        object->item = built.take();
    }
}

std::optional<std::string> add_change(const std::string& text, const ServedObject& before,
                                      const void* after) {
    ConfigurationText changes = read(text);
    const auto is_its = [&](const ConfigurationSection& section) {
        return object_in(section.name) == std::pair(before.type, before.dbid);
    };
    auto section = std::find_if(changes.sections.begin(), changes.sections.end(), is_its);
    if (section == changes.sections.end())
        section = changes.sections.insert(section, {section_of(before), {}, {}});

    const Values old = values_of(before, before.item.get()), wanted = values_of(before, after);
    Values names = old;
    names.insert(wanted.begin(), wanted.end());
    for (const auto& named : names) {
        const std::string& name = named.first;
        const auto was = old.find(name), is = wanted.find(name);
        // A name with the same values keeps its lines in the text. For others the old lines go and
        // new ones are added at the end of the section; a name that is gone gets itself as its
        // value, which write puts down without "=".
        if (was != old.end() && is != wanted.end() && was->second == is->second) continue;
        section->options.remove_if([&](const ConfigurationOption& line) { return line.name == name; });
        const std::vector<std::string>& values = is == wanted.end() ? std::vector{name} : is->second;
        for (const std::string& value : values) section->options.push_back({name, value, {}});
    }

    // A value may not survive as a line: one with a line break ends early when it is read again.
    // So the new text is applied to a copy of `before`, which must then have the wanted values.
    // Sections of other objects give just notes here, as `check` holds this one alone.
    const std::string result = write(changes);
    Description check;
    const Type type = before.item.get_deleter().type;
    check.objects.push_back(
        {before.type, before.dbid, {copy_item(type, before.item.get(), CM_COPYALL), {type}}});
    std::vector<std::string> wrong, notes;
    apply_changes(result, check, wrong, notes);
    if (!wrong.empty() || values_of(before, check.objects.front().item.get()) != wanted) return {};
    return result;
}
