/*
 * Turns configuration text into a Description. Each section is first looked up in a table of plain
 * sections, whose functions read one line at a time; otherwise its name must be an object's type
 * and DBID, and its lines fill that object. Wrong lines don't stop the reading: they are collected
 * as sentences with their place, and the description comes back as far as it was understood, so a
 * caller has to look at both. section_of leads back from an object to the name of its section.
 */
#include "standins/configuration_service/description.h"

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <climits>
#include <cstdlib>
#include <variant>

#include "configuration/cfgdesc.h"
#include "configuration/codec/cfgpackutil.h"
#include "foundation/files/configuration_text.h"
#include "standins/configuration_service/objects.h"

using namespace quorvane;

namespace {

constexpr unsigned long object_type_enumeration = 28;

// Takes the whole text as one number within the limits and leaves the target alone if it fails.
// strtoul would skip leading blanks and accept a sign, so " 7" and "-1" fall at the test of the
// first character, as does empty text, and "12x" falls at its rest. An overflow gives the largest
// unsigned long, which where long has 64 bits lies above the limits used here.
template <class T>
bool read_number(const std::string& text, T& number, unsigned long smallest, unsigned long largest,
                 int base = 10) {
    char* end;
    const unsigned long value = std::strtoul(text.c_str(), &end, base);
    if (!std::isdigit(static_cast<unsigned char>(text[0])) || *end || value < smallest || value > largest)
        return false;
    number = static_cast<T>(value);
    return true;
}

// ---- The sections that are no objects. Each reads a line and answers what is wrong with it, or nothing.

const struct {
    const char* name;
    // Which kind of member it points to decides how read_setting takes the value: as text, or as a
    // number with limits.
    std::variant<std::string Description::*, int Description::*> place;
    unsigned long smallest = 0, largest = 0;  // of numbers
} settings[] = {{"version", &Description::version},
                {"schema", &Description::schema},
                {"locale", &Description::locale},
                {"key", &Description::key},
                {"protocol", &Description::protocol, 300, CFGProtocolLatest},
                {"encoding", &Description::encoding, 0, 2},
                {"tagged", &Description::tagged, 0, 1},
                {"secure", &Description::secure, 0, 1}};

std::string read_setting(Description& into, const std::string& name, const std::string& value) {
    for (const auto& setting : settings) {
        if (name != setting.name) continue;
        if (const auto* text = std::get_if<std::string Description::*>(&setting.place)) {
            into.*(*text) = value;
            // Texts are stored as they come. The key alone is tried out, by making a crypter of
            // it; a bad one is stored all the same but complained of.
            if (name != "key" || cfg_aes_crypter(value.c_str()).has_key()) return "";
            return "a key has 32 hexadecimal digits";
        }
        if (read_number(value, into.*std::get<int Description::*>(setting.place), setting.smallest,
                        setting.largest))
            return "";
        return "its value is a number from " + std::to_string(setting.smallest) + " to " +
               std::to_string(setting.largest);
    }
    // An unknown name is answered with the list of those there are, built from the table so that
    // it can't fall behind.
    std::string names;
    for (const auto& setting : settings) names += (names.empty() ? "" : ", ") + std::string(setting.name);
    return "no such setting, but " + names;
}

std::string read_user(Description& into, const std::string& name, const std::string& value) {
    // emplace doesn't overwrite, so the first password of a user stays and the second line is
    // refused.
    return into.users.emplace(name, value).second ? "" : "this user is there already";
}

std::string read_package(Description& into, const std::string& name, const std::string& value) {
    UpdatePackage package{name, 0, ""};
    // The date is whatever follows the first blank: "2 May" gives status 2 and the date "May". For
    // "2" alone, find gives npos, substr takes the whole text and the date stays empty.
    const size_t blank = value.find(' ');
    if (!read_number(value.substr(0, blank), package.status, 0, INT_MAX))
        return "its value is a status and a date";
    if (blank != value.npos) package.date = value.substr(blank + 1);
    into.packages.push_back(package);
    return "";
}

// Refuses either a message, named by its number, or an object, named as its section would be; the
// two go into separate maps. A later line for the same name replaces the earlier one.
std::string read_refusal(Description& into, const std::string& name, const std::string& value) {
    int message = 0;
    unsigned long error = 0;
    const auto object = object_in(name);
    // The base of 0 lets the error be written in C's ways: 16, 0x10 and 020 are the same. A
    // message number is decimal.
    if ((!object && !read_number(name, message, 0, INT_MAX)) || !read_number(value, error, 0, INT_MAX, 0))
        return "a message and an error word are numbers, and an object is written as host 201";
    if (object)
        into.refused_objects[*object] = error;
    else
        into.refused[message] = error;
    return "";
}

std::string read_transport(Description& into, const std::string& name, const std::string& value) {
    XKVListAddString(into.transport.get(), name.c_str(), value.c_str());
    return "";
}

const struct {
    const char* name;
    // Called once for each line of the section; an empty answer means that the line was taken.
    std::string (*read_line)(Description& into, const std::string& name, const std::string& value);
} sections[] = {{"settings", read_setting},
                {"users", read_user},
                {"packages", read_package},
                {"refuse", read_refusal},
                {"transport", read_transport}};

// ---- Objects

auto& object_types() {
    // The names come from the library's schema, not from a list here. object_type searches them by
    // name, section_of by number.
    return cfg_lib_manager::instance()
        ->get_schema_manager()
        ->get_enumerator(object_type_enumeration)
        ->enum_pairs;
}

// Upper and lower case are alike. 0 stands for an unknown name, and object_in relies on that.
int object_type(const std::string& name) {
    const auto& types = object_types();
    for (auto* node = types.get_first_node(); node; node = types.get_next_node(node))
        if (strcasecmp(node->Value.name.CStr(), name.c_str()) == 0) return static_cast<int>(node->Value.id);
    return 0;
}

}  // namespace

std::optional<std::pair<int, unsigned long>> object_in(const std::string& section) {
    // Without a blank this is the length of the text, so the whole of it counts as the type and
    // the number is empty, which read_number refuses.
    const size_t blank = std::min(section.find(' '), section.size());
    const int type = object_type(section.substr(0, blank));
    unsigned long dbid = 0;
    // Skips the blank if there is one: in "host 201" it is at 4 and the number starts at 5. The
    // DBID must be at least 1, and a second blank makes the name invalid.
    if (!type || !read_number(section.substr(blank + (blank < section.size())), dbid, 1, UINT_MAX)) return {};
    return std::pair(type, dbid);
}

// Gives the form that object_in reads back, in lower case, such as "host 201". The object's type
// must be one that the schema knows, as the node found is used at once.
std::string section_of(const ServedObject& object) {
    std::string name = object_types().find_node(object.type)->Value.name.CStr();
    std::transform(name.begin(), name.end(), name.begin(), [](unsigned char c) { return std::tolower(c); });
    return name + ' ' + std::to_string(object.dbid);
}

// The pointer leads into objects itself, so it must not be kept while objects are added or the
// description is replaced.
ServedObject* Description::find(int type, unsigned long dbid) {
    for (ServedObject& object : objects)
        if (object.type == type && object.dbid == dbid) return &object;
    return nullptr;
}

Description read_description(const std::string& text, std::vector<std::string>& wrong) {
    Description description;
    if (const size_t zero = text.find('\0'); zero != text.npos) {  // what follows it would be lost
        // The line is the number of line ends before the zero byte plus one, so a zero in the
        // first line gives 1. Nothing is read in this case, and the description comes back empty.
        const auto line = std::count(text.begin(), text.begin() + static_cast<ptrdiff_t>(zero), '\n') + 1;
        wrong.push_back("line " + std::to_string(line) + ": a zero byte");
        return description;
    }
    ConfigurationText file;
    if (const int line = read_configuration(text, file))
        wrong.push_back("line " + std::to_string(std::max(line, 1)) +
                        ": a section must stand here, as [settings]");

    for (const ConfigurationSection& section : file.sections) {
        const auto complain = [&](int line, const std::string& name, const std::string& reason) {
            if (reason.empty()) return;
            const std::string place = "line " + std::to_string(line) + ", [" + section.name + "]";
            wrong.push_back(place + (name.empty() ? "" : " " + name) + ": " + reason);
        };
        // Upper and lower case are alike here too. Such a section may come more than once; its
        // lines then add to what is there.
        const auto plain = std::find_if(std::begin(sections), std::end(sections), [&](const auto& each) {
            return !strcasecmp(section.name.c_str(), each.name);
        });
        if (plain != std::end(sections)) {
            for (const ConfigurationOption& line : section.options)
                complain(line.line, line.name, plain->read_line(description, line.name, *line.value));
            continue;
        }

        const auto described = object_in(section.name);
        if (!described) {
            complain(section.line, "", "no such section; an object is written as [host 201]");
        } else if (description.find(described->first, described->second)) {
            // The first section of an object stands; the lines of a second one are not looked at.
            complain(section.line, "", "this object is there already");
        } else {
            const auto [type, dbid] = *described;
            // Gathers the lines of one section, and take hands over the finished item. A wrong
            // line is complained of, but the object is added with the rest.
            ObjectText object(*find_record(Family::object, type), dbid);
            for (const ConfigurationOption& line : section.options)
                complain(line.line, line.name, object.set(line.name, *line.value));
            description.objects.push_back({type, dbid, object.take()});
        }
    }
    return description;
}
