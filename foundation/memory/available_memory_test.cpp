/*
 * Builds small imitations of /proc and /sys in a temporary folder and checks which of the
 * machine's memory and the group limits comes out as the smallest. The last check reads the real
 * system instead.
 */
#include "foundation/memory/available_memory.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "foundation/testing.h"

using namespace quorvane;

TEST(AvailableMemory, IsWhatTheMachineHasOrTheSmallestLimitAround) {
    const struct {
        const char* what;
        // Paths are relative to the root. A case may leave out limit files: in "the first version"
        // the folder of /docker/12ab has none, so the file at the top of the mount decides.
        std::map<std::string, std::string> files;
        uint64_t bytes;
    } cases[] = {
        {"a machine", {}, 8 << 20},
        {"a service",
         {{"proc/self/cgroup", "0::/system.slice/hub.service\n"},
          {"sys/fs/cgroup/system.slice/hub.service/memory.max", "max\n"},
          {"sys/fs/cgroup/system.slice/memory.max", "5000000\n"}},
         5'000'000},
        {"a container",
         {{"proc/self/cgroup", "0::/\n"}, {"sys/fs/cgroup/memory.max", "4000000\n"}},
         4'000'000},
        {"the first version",
         {{"proc/self/cgroup", "5:cpu,cpuacct:/a\n4:memory:/docker/12ab\n0::/\n"},
          {"sys/fs/cgroup/memory/memory.limit_in_bytes", "3000000\n"}},
         3'000'000},
        {"the first version without a limit",
         {{"proc/self/cgroup", "4:memory:/a\n"},
          {"sys/fs/cgroup/memory/a/memory.limit_in_bytes", "9223372036854771712\n"}},
         8 << 20},
    };
    for (const auto& [what, files, bytes] : cases) {
        // A new folder for each case, so that no limit file of one case is found by the next.
        const TempFolder root;
        const auto write = [&](const std::string& name, const std::string& text) {
            const auto path = std::filesystem::path(root.path()) / name;
            std::filesystem::create_directories(path.parent_path());
            std::ofstream(path) << text;
        };
        // 8192 kB * 1024 is 8 << 20, the result wherever no group sets a smaller limit.
        write("proc/meminfo", "MemTotal:           8192 kB\nMemFree:            1000 kB\n");
        for (const auto& [name, text] : files) write(name, text);
        EXPECT_EQ(available_memory(root.path()), bytes) << what;
    }
    EXPECT_GT(available_memory(), uint64_t{16} << 20);
}
