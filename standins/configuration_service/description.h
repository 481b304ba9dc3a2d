// What the service serves, as its file describes it. README.md tells how such a file is written.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "configuration/items/cfgalloc.h"
#include "foundation/lists/xkvlist.h"

struct ServedObject {
    int type;
    unsigned long dbid;
    quorvane::Item item;

    const quorvane::Record& record() const { return *item.get_deleter().type.record; }
};

struct UpdatePackage {
    std::string version;
    int status;
    std::string date;
};

struct Description {
    // [settings]
    std::string version = "8.5.1.0", schema = "8.5.0", locale = "8.5.0";
    std::string key;     // of the passwords, when VTRX_CFG_KEY has none
    int protocol = CFGProtocolLatest;  // the highest
    int encoding = 0;    // 0 local, 1 UTF-8, 2 UTF-8 for clients that use it too
    int tagged = 0;      // objects travel in the newer messages
    int secure = 0;      // clients must change to TLS

    std::map<std::string, std::string> users;  // with their passwords
    std::vector<UpdatePackage> packages;
    // Messages, and reads of an object by type and DBID, with the error word that answers each; 0: nobody
    // answers.
    std::map<int, unsigned long> refused;
    std::map<std::pair<int, unsigned long>, unsigned long> refused_objects;
    XKVListOwner transport{XKVListCreate()};
    std::vector<ServedObject> objects;  // in the order of the file

    ServedObject* find(int type, unsigned long dbid);  // null: none
    const ServedObject* find(int type, unsigned long dbid) const {
        return const_cast<Description*>(this)->find(type, dbid);
    }
};

// Adds a line to `wrong` for each one of the file that can't be understood: its number, its section, itself
// without its value, and the reason.
Description read_description(const std::string& text, std::vector<std::string>& wrong);

// The type and the DBID that the name of a section stands for: "host 201". Nothing when it is no object's.
std::optional<std::pair<int, unsigned long>> object_in(const std::string& section);
std::string section_of(const ServedObject& object);  // the way back
