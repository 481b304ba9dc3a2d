#include "database/server/options.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <iterator>
#include <utility>

#include "database/protocol/protocol.h"
#include "foundation/text/safe.h"

namespace {

std::atomic<int> verbose_level = 0;

struct Vendor {
    int type;
    const char* program;  // as its option and the file begin; null: that for all others
    const char* name;
};
constexpr Vendor vendors[] = {
    {DATABASE_ORACLE, "oracle", "Oracle"},
    {DATABASE_INFORMIX, "informix", "Informix"},
    {DATABASE_POSTGRESQL, "postgre", "PostgreSQL"},
    {DATABASE_SYBASE, "sybase", "Sybase"},
    {DATABASE_DB2, "db2", "DB2"},
    {DATABASE_MSSQL, "msql", "MS SQL"},
    {DATABASE_SQLITE, "sqlite", "SQLite"},
    {DATABASE_CASSANDRA, nullptr, "Cassandra"},
};
const Vendor* vendor_of(int type) {
    const auto* found = std::find_if(std::begin(vendors), std::end(vendors),
                                     [type](const Vendor& vendor) { return vendor.type == type; });
    return found == std::end(vendors) ? nullptr : found;
}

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
    add<GFileNameProperty>("dbprocess_name", program("msql"), not_null);
    for (const Vendor& vendor : vendors)
        if (vendor.program)
            add<GFileNameProperty>(std::string(vendor.program) + "_name", program(vendor.program), not_null);
}

std::string TarnwickOptions::GetProcessName(int database_type) {
    const Vendor* vendor = vendor_of(database_type);
    const std::string name = vendor && vendor->program ? vendor->program : "dbprocess";
    return getPropertyValue((name + "_name").c_str());
}

std::string TarnwickOptions::GetClientName(int database_type) {
    const Vendor* vendor = vendor_of(database_type);
    return vendor ? vendor->name : GetProcessName(database_type);
}

KVListOwner TarnwickOptions::GetDravelOptions(int database_type) const {
    if (database_type != DATABASE_MSSQL) return nullptr;
    KVListOwner options(TKVListCreate());
    TKVListAddInt(options.get(), max_binding_memory_.getName().c_str(), max_binding_memory_.getIntValue());
    TKVListAddString(options.get(), utf8_ucs2_.getName().c_str(), utf8_ucs2_.getValue().c_str());
    return options;
}

// ---- all of them ----------------------------------------------------------------------------------------

ThreadOptions::ThreadOptions(Refused refused) : GPropertyList(""), refused_(std::move(refused)) {}

void ThreadOptions::load(const TKVList* application, bool is_default) {
    if (!application) return;
    if (!is_default) told_before_ = std::exchange(told_, {});
    const TKVList* section = TKVListGetListValueU(application, thread_.getName().c_str());
    for (const char* level : {"debug", "verbose"})
        if (const char* value = TKVListGetStringValueU(section, level)) set(level, is_default ? "0" : value);
    thread_.load(application, is_default);
}

bool ThreadOptions::set(const std::string& path, const char* value) {
    const auto is = [&path](const char* name) { return !safe_stricmp(path.c_str(), name); };
    if (is("debug")) return debug_ = std::atoi(value), true;
    if (is("verbose")) return SetAppVerboseLevel(std::atoi(value)), true;
    if (is("polldbthread") || is("assumesigchldnowait")) return true;  // only the start asks for them
    return thread_.setPropertyValue(path.c_str(), value) >= property_same;
}

void ThreadOptions::onError(GPropertyList& owner, PropertyResult result, const std::string& name,
                            const std::string& value) {
    if (result != property_refused) return;  // the section also holds what is no option of the tree
    const std::string path = (owner.getPath() + '/' + name).substr(thread_.getPath().size() + 1);
    told_.insert(path + '=' + value);
    if (!told_before_.contains(path + '=' + value)) refused_(path, value);
}
