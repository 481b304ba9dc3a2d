#include "foundation/memory/available_memory.h"

#include <algorithm>
#include <fstream>
#include <limits>

namespace quorvane {

namespace {

constexpr uint64_t none = std::numeric_limits<uint64_t>::max();

// "max", and whatever else is no number, is no limit.
uint64_t limit_in(const std::string& file) {
    std::ifstream in(file);
    uint64_t bytes;
    return in >> bytes ? bytes : none;
}

uint64_t machine_memory(const std::string& root) {
    std::ifstream in(root + "/proc/meminfo");
    std::string name;
    uint64_t kilobytes;
    return in >> name >> kilobytes && name == "MemTotal:" ? kilobytes * 1024 : none;
}

// The smallest limit of a group and of those around it. A container sees its own group as the outermost,
// whatever it is called outside.
uint64_t group_limit(const std::string& folder, std::string group, const char* file) {
    uint64_t least = limit_in(folder + '/' + file);
    for (; group.size() > 1; group.resize(group.rfind('/')))
        least = std::min(least, limit_in(folder + group + '/' + file));
    return least;
}

}  // namespace

uint64_t available_memory(const std::string& root) {
    uint64_t least = machine_memory(root);
    std::ifstream groups(root + "/proc/self/cgroup");
    // number:controllers:group; the second version has no controllers there.
    for (std::string line; std::getline(groups, line);) {
        const size_t first = line.find(':'), second = line.find(':', first + 1);
        if (second == std::string::npos || line[second + 1] != '/') continue;
        const std::string controllers = ',' + line.substr(first + 1, second - first - 1) + ',';
        const std::string group = line.substr(second + 1), mounts = root + "/sys/fs/cgroup";
        if (controllers == ",,")
            least = std::min(least, group_limit(mounts, group, "memory.max"));
        else if (controllers.find(",memory,") != std::string::npos)
            least = std::min(least, group_limit(mounts + "/memory", group, "memory.limit_in_bytes"));
    }
    return least;
}

}  // namespace quorvane
