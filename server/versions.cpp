/*
 * Reports the program's name and the versions of its libraries, once as log lines and once as the
 * text set for the log's segment header. PrintVersions and InitLogHeader both walk the list that
 * components() builds anew at each call, so a library added there shows up in both places.
 */
#include "server/versions.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "configuration/cfgoper.h"
#include "connection/connlib.h"
#include "database/database.h"
#include "foundation/files/command_line.h"
#include "foundation/text/safe.h"
#include "foundation/threads/threads.h"
#include "foundation/version.h"
#include "logging/log_server.h"
#include "peers/agent_client.h"
#include "peers/hub_message.h"
#include "peers/startup.h"

const char program_name[] = "Quorvane";
const char build[] = __DATE__ " " __TIME__;
const char rights_notice[] = "All rights belong to the Quorvane team.";

namespace {

// What the security module says of its version, as a line; empty while none is loaded.
std::string GetSecModuleVersion() {
    constexpr char label[] = "Ossiran Version: ";
    const char* found = safe_stristr(commonlib_get_ossiran_version_info(), label);
    // Without the label the answer is empty, and the commonlib entry then just ends in the blank
    // that joins its two halves.
    if (!found) return "";
    found += std::strlen(label);
    // The version ends at the next blank and is cut at 99 characters: after the label, "9.1
    // release" gives "9.1".
    return "Security Module Version : " + std::string(found, std::min<size_t>(std::strcspn(found, " "), 99));
}

struct Component {
    const char* name;
    std::string version;
};
std::vector<Component> components() {
    return {
        {"commonlib", std::string(commonlib_get_version_info()) + ' ' + GetSecModuleVersion()},
        {"loglib", loglib_get_version_info()},
        {"gmessagelib", gmessagelib_get_version_info()},
        {"gservicelib", gservicelib_get_version_info()},
        {"gthreadlib", gthreadlib_get_version_info()},
        {"kestrinlib", kestrinlib_get_version_info()},
        {"svklib", svklib_get_version_info()},
        {"dblib", dblib_get_version_info()},
    };
}

}  // namespace

void PrintVersions() {
    logprintfL("Component versions:\n");
    // The empty string printed with a width makes the padding: commonlib has 9 letters, so 17 - 9
    // = 8 blanks follow its colon.
    for (const Component& component : components())
        logprintfL("\t%s:%*s%s\n", component.name, 17 - static_cast<int>(std::strlen(component.name)), "",
                   component.version.c_str());
}

void InitLogHeader() {
    std::string header = std::string(program_name) + ", Version:'" + system_version + "'\n" + rights_notice +
                         "\nComponent versions:\n";
    for (const Component& component : components()) {
        header += component.name;
        header += ':';
        // The count is unsigned, so a name must not be longer than 18 letters; the longest in the
        // list have 11, which leaves 7 blanks.
        header.append(18 - std::strlen(component.name), ' ');
        header += component.version + '\n';
    }
    logSetSegmentHeader(nullptr, header.c_str());
}
