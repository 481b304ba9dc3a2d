#include "foundation/files/files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <string_view>

#include "foundation/text/gprintf.h"
#include "foundation/text/uuid.h"

using namespace quorvane;

namespace {

struct CloseFile {
    void operator()(FILE* file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, CloseFile>;

bool is_missing(const char* name) {
    return !name || !*name;
}
File open_file(const char* name, const char* mode) {
    return File(is_missing(name) ? nullptr : fopen(name, mode));
}

bool are_one_file(FILE* a, FILE* b) {
    struct stat a_is, b_is;
    return fstat(fileno(a), &a_is) == 0 && fstat(fileno(b), &b_is) == 0 && a_is.st_dev == b_is.st_dev &&
           a_is.st_ino == b_is.st_ino;
}

enum CopyResult { copied = 0, no_source = -1, no_destination = -2, read_failed = -3, write_failed = -4 };

int copy_bytes(const char* dest, const char* source, bool replace) {
    if (is_missing(dest) || is_missing(source)) return no_source;
    const File from = open_file(source, "rbe");
    if (!from) return no_source;
    File to = open_file(dest, "abe");
    if (!to || are_one_file(from.get(), to.get())) return no_destination;
    if (replace && ftruncate(fileno(to.get()), 0) != 0 && errno != EINVAL)
        return no_destination;  // not a device

    char block[64 * 1024];
    while (const size_t count = fread(block, 1, sizeof block, from.get()))
        if (fwrite(block, 1, count, to.get()) != count) return write_failed;
    if (ferror(from.get())) return read_failed;
    return fclose(to.release()) == 0 ? copied : write_failed;  // a full disk may show only now
}

// Puts at most `max` bytes into `out`, when there is one, and gives the text's full length.
size_t give_part(std::string_view text, char* out, size_t max) {
    if (out) out[text.copy(out, max)] = '\0';
    return text.size();
}

struct PathParts {
    std::string_view folder, name, extension;  // the name still with its extension

    explicit PathParts(const char* path) {
        const std::string_view whole = path ? path : "";
        const size_t slash = whole.rfind('/');
        folder = whole.substr(0, slash + 1);  // npos + 1 is 0
        name = whole.substr(folder.size());
        const size_t dot = name.rfind('.');
        if (dot != name.npos) extension = name.substr(dot + 1);
    }
};

}  // namespace

int fexists(const char* name) {
    return open_file(name, "rbe") ? 0 : -1;
}
int fdelete(const char* name) {
    return is_missing(name) ? -1 : unlink(name);
}
int frename(const char* oldname, const char* newname) {
    return is_missing(oldname) || is_missing(newname) ? -1 : rename(oldname, newname);
}
int quorvane::make_folder(const std::string& name) {
    // Not with std::filesystem: in 32-bit programs it can't look at folders that changed after 2038.
    struct stat status;
    if (stat(name.c_str(), &status) == 0) {
        errno = ENOTDIR;
        return S_ISDIR(status.st_mode) ? 0 : -1;
    }
    const size_t slash = name.rfind('/');
    if (slash != name.npos && slash > 0 && make_folder(name.substr(0, slash)) != 0) return -1;
    return mkdir(name.c_str(), 0777) == 0 || errno == EEXIST ? 0 : -1;
}
std::vector<std::string> quorvane::paths_with(const std::string& start) {
    const std::string folder(PathParts(start.c_str()).folder);
    std::vector<std::string> paths;
    const std::unique_ptr<GDIR, int (*)(GDIR*)> entries(g_opendir(folder.empty() ? "." : folder.c_str()),
                                                        g_closedir);
    while (const GDIRENT* entry = g_readdir(entries.get()))
        if (std::string path = folder + entry->d_name; path.starts_with(start)) paths.push_back(path);
    return paths;
}
int fappend(const char* dest, const char* source) {
    return copy_bytes(dest, source, false);
}
int fcopy(const char* dest, const char* source) {
    return copy_bytes(dest, source, true);
}

size_t safe_get_file_name(const char* path, char* name, size_t max) {
    return give_part(PathParts(path).name, name, max);
}

size_t safe_get_file_ext(const char* path, char* ext, size_t max) {
    return give_part(PathParts(path).extension, ext, max);
}

void safe_parse_file_name(const char* path, char* folder, char* name, char* ext, size_t max) {
    const PathParts parts(path);
    give_part(parts.folder, folder, max);
    give_part(parts.name.substr(0, parts.name.rfind('.')), name, max);
    give_part(parts.extension, ext, max);
}

void g_generate_spoolfileprefix(char* dst, const char* prefix, int size) {
    if (size <= 0) return;
    g_uuid_t uuid;
    char text[g_uuid_text_size];
    g_uuid_create(&uuid);
    g_uuid_to_string(&uuid, text);
    format_text(dst, size, "%s-%s", prefix, text);
}

void g_generate_spoolfilename(char* buff, const char* prefix, unsigned long number) {
    sprintf(buff, "%s-%ld.qsp", prefix, static_cast<long>(number));
}

GDIR* g_opendir(const char* dir) {
    return dir ? opendir(dir) : nullptr;
}
GDIRENT* g_readdir(GDIR* gdir) {
    return gdir ? readdir(gdir) : nullptr;
}
void g_rewinddir(GDIR* gdir) {
    if (gdir) rewinddir(gdir);
}
int g_closedir(GDIR* gdir) {
    return gdir ? closedir(gdir) : -1;
}

namespace {

// The standard CRC-32, reflected.
constexpr std::array<uint32_t, 256> cr3tab = [] {
    std::array<uint32_t, 256> table = {};
    for (uint32_t i = 0; i < table.size(); i++) {
        uint32_t value = i;
        for (int bit = 0; bit < 8; bit++) value = value >> 1 ^ (value & 1 ? 0xEDB88320 : 0);
        table[i] = value;
    }
    return table;
}();

}  // namespace

unsigned fget_crc(const char* name, size_t skip_bytes) {
    constexpr uint32_t start = 0xFFFFFFFF;
    const File file = open_file(name, "rbe");
    if (!file) return start;

    uint32_t value = start;
    char block[64 * 1024];
    while (const size_t count = fread(block, 1, sizeof block, file.get()))
        for (size_t i = 0; i < count; i++) {
            if (skip_bytes > 0) {
                skip_bytes--;
                continue;
            }
            if (block[i] == '\r' || block[i] == '\n') continue;
            value = value >> 8 ^ cr3tab[(value ^ static_cast<uint8_t>(block[i])) & 0xFF];
        }
    return value == start ? start : ~value;
}
