#include "logging/outputs/folder.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "foundation/files/files.h"
#include "foundation/text/print_hook.h"
#include "logging/trouble.h"

namespace quorvane {

void prepare_folder_of(const std::string& file) {
    const size_t slash = file.rfind('/');
    if (slash == file.npos || slash == 0) return;
    const std::string folder = file.substr(0, slash);
    if (make_folder(folder) == 0 && access(folder.c_str(), W_OK | X_OK) == 0) return;
    const char* const reason = strerror(errno);
    tell_log_trouble("folder %s can't be used: %s", folder.c_str(), reason);
    comlib_printf(4107, "Folder '%s', which the log's options name, cannot be used: %s", folder.c_str(),
                  reason);
}

}  // namespace quorvane
