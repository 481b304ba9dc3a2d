/*
 * Holds the options of the database thread. They come as a whole list through load() or one at a
 * time through set(), and most end in the property tree thread_; the levels for debugging and
 * verbosity are kept apart from it. Refused values go to the callback given at construction, with
 * told_ asked first whether they are new. rows() describes the options from the tree and from two
 * tables here.
 */
#include "database/server/options.h"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstdlib>
#include <deque>
#include <iterator>
#include <utility>

#include "database/protocol/protocol.h"
#include "foundation/text/safe.h"

using namespace quorvane;

namespace {

// One level for the whole process, whichever ThreadOptions sets it; setting it returns the
// previous one.
std::atomic<int> verbose_level = 0;

const DatabaseEngine* find_engine(int type) {
    const auto* found = std::find_if(std::begin(database_engines), std::end(database_engines),
                                     [type](const DatabaseEngine& engine) { return engine.type == type; });
    return found == std::end(database_engines) ? nullptr : found;
}

// In a 64-bit build "msql" gives "./dravel_msql_64".
std::string program(const std::string& name) {
    return "./dravel_" + name + (sizeof(void*) == 4 ? "_32" : "_64");
}

}  // namespace

int GetAppVerboseLevel() {
    return verbose_level;
}
int SetAppVerboseLevel(int level) {
    return verbose_level.exchange(level);
}

// ---- the list tarnwick ----------------------------------------------------------------------------------

TarnwickOptions::TarnwickOptions() : GPropertyList("tarnwick", NULL_PROPERTY, not_null) {
    // GetProcessName() builds the same names to look them up, so both must change together. This
    // one serves types that are unknown or have no program of their own.
    add<GFileNameProperty>("dbprocess_name", program("msql"), not_null);
    for (const DatabaseEngine& engine : database_engines)
        if (engine.program)
            add<GFileNameProperty>(std::string(engine.program) + "_name", program(engine.program), not_null);
}

std::string TarnwickOptions::GetProcessName(int database_type) {
    const DatabaseEngine* engine = find_engine(database_type);
    const std::string name = engine && engine->program ? engine->program : "dbprocess";
    return getPropertyValue((name + "_name").c_str());
}

std::string TarnwickOptions::GetClientName(int database_type) {
    const DatabaseEngine* engine = find_engine(database_type);
    return engine && engine->shown_name ? engine->shown_name : GetProcessName(database_type);
}

KVListOwner TarnwickOptions::GetDravelOptions(int database_type) const {
    // Callers get null for every other type.
    if (database_type != DATABASE_MSSQL) return nullptr;
    KVListOwner options(TKVListCreate());
    TKVListAddInt(options.get(), max_binding_memory_.getName().c_str(), max_binding_memory_.getIntValue());
    TKVListAddString(options.get(), utf8_ucs2_.getName().c_str(), utf8_ucs2_.getValue().c_str());
    return options;
}

// ---- all of them ----------------------------------------------------------------------------------------

namespace {

// The order counts: set() takes the first entry for the debug level and the other for the verbose
// level.
constexpr Option levels[] = {{"debug", a_number, "0"}, {"verbose", a_number, "0"}};
// set() accepts these names but changes nothing.
constexpr Option only_at_start[] = {{"polldbthread", on_or_off},
                                    {"assumesigchldnowait", on_or_off},
                                    {"hangup_enabled", on_or_off},
                                    {"hangup_id", "a text"},
                                    {"hangup_thread_class", a_number}};

// A row for each option of a tree.
class Rows : public GPropertyOutStream {
public:
    // The 1 is for the slash behind the root's path. write() calls writeProperty() at once, so
    // above_ must be set before the body runs.
    explicit Rows(const GPropertyList& root) : above_(root.getPath().size() + 1) { root.write(*this); }
    int writeProperty(const GProperty& property) override {
        Option row{keep(property.getPath().substr(above_)), "a text", keep(property.getDefaultValue())};
        // A boolean is an integer property as well, so it is told apart inside and gets its range,
        // too.
        if (const auto* number = dynamic_cast<const GIntegerProperty*>(&property)) {
            row.form = dynamic_cast<const GBooleanProperty*>(number) ? on_or_off : a_number;
            row.lowest = number->least();
            row.highest = number->most();
        }
        all.push_back(row);
        return 1;
    }
    int writeLink(const GPropertyLink&) override { return 1; }
    int beginList(const GPropertyList&, bool) override { return 1; }
    int endList(const GPropertyList&, bool) override { return 1; }

    std::vector<Option> all;

private:
    // A deque leaves its elements in place as it grows. In a vector short texts would move, and
    // the pointers given out before would dangle.
    const char* keep(std::string text) { return texts_.emplace_back(std::move(text)).c_str(); }

    const size_t above_;
    std::deque<std::string> texts_;
};

}  // namespace

ThreadOptions::ThreadOptions(Refused refused) : GPropertyList(""), refused_(std::move(refused)) {}

void ThreadOptions::load(const TKVList* application, bool is_default) {
    if (!application) return;
    if (!is_default) told_.next_look();
    const TKVList* section = TKVListGetListValueU(application, thread_.getName().c_str());
    for (const Option& level : levels) {
        const char* value = TKVListGetStringValueU(section, level.name);
        // With is_default the list only names what to reset: a level found in it becomes "0",
        // whatever its value there.
        if (value) set(level.name, is_default ? level.by_default : value);
    }
    thread_.load(application, is_default);
}

bool ThreadOptions::set(const std::string& path, const char* value) {
    const auto is = [&path](const Option& option) { return !safe_stricmp(path.c_str(), option.name); };
    if (std::any_of(std::begin(levels), std::end(levels), is)) {
        // Such a value is reported but still taken: atoi makes 0 of "abc".
        if (!std::isdigit(static_cast<unsigned char>(*value)) && told_.is_new(path + '=' + value))
            refused_(path, value);
        if (is(levels[0]))
            debug_ = std::atoi(value);
        else
            SetAppVerboseLevel(std::atoi(value));
        return true;
    }
    if (std::any_of(std::begin(only_at_start), std::end(only_at_start), is)) return true;
    // Setting the value that is there already counts as success, too.
    return thread_.setPropertyValue(path.c_str(), value) >= property_same;
}

void ThreadOptions::onError(GPropertyList& owner, PropertyResult result, const std::string& name,
                            const std::string& value) {
    if (result != property_refused) return;  // the section also holds what is no option of the tree
    // This gives the path as set() takes it, relative to thread_, so that told_ sees one spelling.
    const std::string path = (owner.getPath() + '/' + name).substr(thread_.getPath().size() + 1);
    if (told_.is_new(path + '=' + value)) refused_(path, value);
}

std::vector<Option> ThreadOptions::rows() {
    // Static, because the rows returned point to texts that this object keeps; the ThreadOptions
    // is gone after this statement.
    static const Rows tree(ThreadOptions(nullptr).thread_);
    std::vector<Option> all = tree.all;
    all.insert(all.end(), std::begin(levels), std::end(levels));
    all.insert(all.end(), std::begin(only_at_start), std::end(only_at_start));
    return all;
}
