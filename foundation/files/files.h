// Small operations on files and folders. A name that is null or empty is a failure like any other.
#pragma once

#include <dirent.h>

#include <cstddef>
#include <string>
#include <vector>

int fexists(const char* name);  // 0 when it can be read, else -1
int fdelete(const char* name);  // 0 or -1
int frename(const char* oldname, const char* newname);

namespace quorvane {

int make_folder(const std::string& name);  // and those above it, unless they are there: 0 or -1, and errno
std::vector<std::string> paths_with(const std::string& start);  // of files, in any order

}  // namespace quorvane

// 0 or what failed: -1 opening `source`, -2 opening `dest`, or both are one file, -3 a read, -4 a write.
int fappend(const char* dest, const char* source);
int fcopy(const char* dest, const char* source);

// The parts of a path: /var/log/ app log. Each output holds max + 1 bytes.
size_t safe_get_file_name(const char* path, char* name, size_t max);  // the full length
size_t safe_get_file_ext(const char* path, char* ext, size_t max);    // the full length
void safe_parse_file_name(const char* path, char* folder, char* name, char* ext, size_t max);

// Names for the files of a spooled queue: <prefix>-<new UUID>, and <prefix>-<number>.qsp in a buffer that the
// caller makes large enough.
void g_generate_spoolfileprefix(char* dst, const char* prefix, int size);
void g_generate_spoolfilename(char* buff, const char* prefix, unsigned long number);

// The entries of a folder, one a call; an entry is valid until the next one is read.
using GDIR = DIR;
using GDIRENT = dirent;
GDIR* g_opendir(const char* dir);
GDIRENT* g_readdir(GDIR* gdir);
void g_rewinddir(GDIR* gdir);
int g_closedir(GDIR* gdir);

// The CRC-32 of what follows the first `skip_bytes`, line ends left out; 0xFFFFFFFF when there is none.
unsigned fget_crc(const char* name, size_t skip_bytes);
