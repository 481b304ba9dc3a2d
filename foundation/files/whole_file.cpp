#include "foundation/files/whole_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>

namespace quorvane {

namespace {

class Descriptor {
public:
    explicit Descriptor(int fd) : fd_(fd) {}
    ~Descriptor() { close(); }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;

    operator int() const { return fd_; }
    bool close() {
        const int fd = fd_;
        fd_ = -1;
        return fd < 0 || ::close(fd) == 0;
    }

private:
    int fd_;
};

bool write_all(int fd, std::string_view content) {
    while (!content.empty()) {
        const ssize_t written = write(fd, content.data(), content.size());
        if (written < 0 && errno != EINTR) return false;
        if (written > 0) content.remove_prefix(written);
    }
    return true;
}

}  // namespace

std::optional<std::string> read_whole_file(const std::string& name) {
    const Descriptor file(open(name.c_str(), O_RDONLY | O_CLOEXEC));
    if (file < 0) return {};
    std::string content;
    char block[16 * 1024];
    for (;;) {
        const ssize_t count = read(file, block, sizeof block);
        if (count == 0) return content;
        if (count < 0 && errno != EINTR) return {};
        if (count > 0) content.append(block, count);
    }
}

ReplaceResult replace_file(const std::string& name, std::string_view content, mode_t rights) {
    struct stat old = {};
    const bool exists = stat(name.c_str(), &old) == 0;
    if (exists && !S_ISREG(old.st_mode)) {  // a device or a pipe is written to, not replaced
        Descriptor file(open(name.c_str(), O_WRONLY | O_CLOEXEC));
        if (file < 0) return ReplaceResult::not_opened;
        return write_all(file, content) && file.close() ? ReplaceResult::done : ReplaceResult::not_written;
    }

    char resolved[PATH_MAX];
    const std::string target = exists && realpath(name.c_str(), resolved) ? resolved : name;
    const std::string beside = target + "." + std::to_string(getpid()) + ".new";
    const mode_t mode = exists ? old.st_mode & 07777 : rights;
    unlink(beside.c_str());
    Descriptor file(open(beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    if (file < 0) return ReplaceResult::not_opened;
    const bool keeps_rights =
        !exists || (fchmod(file, mode) == 0 && (fchown(file, old.st_uid, old.st_gid) == 0 || geteuid() != 0));
    if (keeps_rights && write_all(file, content) && fsync(file) == 0 && file.close() &&
        rename(beside.c_str(), target.c_str()) == 0) {
        // Else a power failure could bring the old content back.
        const size_t slash = target.rfind('/');
        const std::string folder = slash == target.npos ? "." : target.substr(0, slash + 1);
        if (const Descriptor entries(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)); entries >= 0)
            fsync(entries);
        return ReplaceResult::done;
    }
    unlink(beside.c_str());
    return ReplaceResult::not_written;
}

}  // namespace quorvane
