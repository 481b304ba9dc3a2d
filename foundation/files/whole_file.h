// A file's whole content at once.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>

namespace quorvane {

std::optional<std::string> read_whole_file(const std::string& name);  // nothing when it can't be read

// Goes on after signals. Tells how many bytes got there, and errno why not all.
size_t write_bytes(int descriptor, std::string_view bytes);

// Writes the new content beside the file and then puts it in its place, so that a crash or a full disk leaves
// the old content whole. A file that may be written but not replaced, as one that is mounted alone into a
// container, is overwritten. A link is followed, the file's owner and rights are kept; a new file gets the
// given ones.
enum class ReplaceResult { done, not_opened, not_written };
ReplaceResult replace_file(const std::string& name, std::string_view content, mode_t rights = 0666);

}  // namespace quorvane
