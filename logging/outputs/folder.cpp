/*
 * Makes the folder in which a log file is to lie, either with the outcome returned or, at the
 * start, with a failure reported.
 */
#include "logging/outputs/folder.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "foundation/files/files.h"
#include "foundation/text/print_hook.h"
#include "logging/trouble.h"

namespace quorvane {

// Empty for the root and the working directory.
static std::string folder_of(const std::string& file) {
    const size_t slash = file.rfind('/');
    return slash == file.npos ? "" : file.substr(0, slash);
}

int make_folder_of(const std::string& file) {
    const std::string folder = folder_of(file);
    return folder.empty() ? 0 : make_folder(folder);
}

void prepare_folder_of(const std::string& file) {
    const std::string folder = folder_of(file);
    if (folder.empty()) return;
    // A folder that exists may still refuse new files: making one takes the right to write and to
    // search.
    if (make_folder(folder) == 0 && access(folder.c_str(), W_OK | X_OK) == 0) return;
    // Fetched before the calls below can change errno.
    const char* const reason = strerror(errno);
    tell_log_trouble("folder %s can't be used: %s", folder.c_str(), reason);
    comlib_printf(4107, "Folder '%s', which the log's options name, cannot be used: %s", folder.c_str(),
                  reason);
}

}  // namespace quorvane
