// The folders that the log's options name.
#pragma once

#include <string>

namespace quorvane {

// Makes the folder of a file that is to be written, if it isn't there: 0, or -1 and errno. Somebody may have
// removed it since the last file.
int make_folder_of(const std::string& file);

// The same at the start. When the folder can't be used, the log and standard error say so at once: the first
// file may be needed only when something has gone wrong.
void prepare_folder_of(const std::string& file);

}  // namespace quorvane
