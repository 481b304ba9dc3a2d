// How much memory this process can have: that of the machine, or less where its container or service is
// limited.
#pragma once

#include <cstdint>
#include <string>

namespace quorvane {

// Bytes. `root`: where /proc and /sys are, for tests.
uint64_t available_memory(const std::string& root = "");

}  // namespace quorvane
