/*
 * Reads and writes whole files with plain POSIX calls. Replacing goes through a second file in the
 * same folder that is filled, synced and renamed over the old one; where that is forbidden for a
 * file that may itself be written, the content is written into the old file through a descriptor
 * opened beforehand. Errors travel in errno, so the calls between a failure and its check matter.
 */
#include "foundation/files/whole_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <iterator>

namespace quorvane {

namespace {

// Owns one descriptor; a negative one means that opening failed, and callers test for that through
// the conversion to int.
class Descriptor {
public:
    explicit Descriptor(int fd) : fd_(fd) {}
    ~Descriptor() { close(); }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;

    operator int() const { return fd_; }
    // Forgets the number first, so the destructor can't close it a second time. Returns false when
    // the system reports an error, which may be a late write error.
    bool close() {
        const int fd = fd_;
        fd_ = -1;
        return fd < 0 || ::close(fd) == 0;
    }

private:
    int fd_;
};

bool write_all(int fd, std::string_view content) {
    return write_bytes(fd, content) == content.size();
}

// Whether the folder, the owner or a mount keeps a file from being replaced, which may be written all the
// same.
bool forbids_replacing(int error) {
    constexpr int reasons[] = {EACCES, EPERM, EROFS,
                               EBUSY,  EXDEV, EINVAL};  // an owner whom this container doesn't know
    return std::find(std::begin(reasons), std::end(reasons), error) != std::end(reasons);
}

// Asks for the room first, so that a full disk leaves the old content.
bool overwrite(Descriptor& file, std::string_view content) {
    const auto size = static_cast<off_t>(content.size());
    // Only a full disk or quota stops here; a file system that can't reserve room is written to
    // anyway.
    if (size > 0 && fallocate(file, FALLOC_FL_KEEP_SIZE, 0, size) != 0 &&
        (errno == ENOSPC || errno == EDQUOT))
        return false;
    // Cutting comes after writing: 9 bytes over an old 20 would otherwise leave 11 old ones at the
    // end.
    return write_all(file, content) && ftruncate(file, size) == 0 && fsync(file) == 0 && file.close();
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

size_t write_bytes(int descriptor, std::string_view bytes) {
    size_t written = 0;
    while (written < bytes.size()) {
        const ssize_t count = write(descriptor, bytes.data() + written, bytes.size() - written);
        // A count of 0 ends the loop too, or it could spin without progress.
        if (count > 0)
            written += static_cast<size_t>(count);
        else if (count == 0 || errno != EINTR)
            break;
    }
    return written;
}

ReplaceResult replace_file(const std::string& name, std::string_view content, mode_t rights) {
    struct stat old = {};
    const bool exists = stat(name.c_str(), &old) == 0;
    // Also asks whether this file may be written, which its folder wouldn't know.
    Descriptor old_file(exists ? open(name.c_str(), O_WRONLY | O_CLOEXEC) : -1);
    if (exists && old_file < 0) return ReplaceResult::not_opened;
    if (exists && !S_ISREG(old.st_mode))  // a device or a pipe
        return write_all(old_file, content) && old_file.close() ? ReplaceResult::done
                                                                : ReplaceResult::not_written;

    char resolved[PATH_MAX];
    // With a link, the rename must hit the file it points to, or the link itself would be
    // replaced.
    const std::string target = exists && realpath(name.c_str(), resolved) ? resolved : name;
    // In the same folder, because rename can't cross file systems.
    const std::string beside = target + "." + std::to_string(getpid()) + ".new";
    const mode_t mode = exists ? old.st_mode & 07777 : rights;
    // Clears what a crashed process of the same number left, which O_EXCL would refuse.
    unlink(beside.c_str());
    Descriptor file(open(beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    if (file < 0 && !exists) return ReplaceResult::not_opened;
    // Owner before rights, as changing the owner can clear the set-user-ID bits. fchmod also
    // restores what the umask took away at creation.
    const bool keeps_rights =
        file >= 0 && (!exists || (fchown(file, old.st_uid, old.st_gid) == 0 && fchmod(file, mode) == 0));
    // The data must be on disk before the rename, or a crash could leave the name on an incomplete
    // file.
    if (keeps_rights && write_all(file, content) && fsync(file) == 0 && file.close() &&
        rename(beside.c_str(), target.c_str()) == 0) {
        // Else a power failure could bring the old content back.
        const size_t slash = target.rfind('/');
        const std::string folder = slash == target.npos ? "." : target.substr(0, slash + 1);
        if (const Descriptor entries(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)); entries >= 0)
            fsync(entries);
        return ReplaceResult::done;
    }
    // Saved before unlink can change it. ENOSPC, for one, is not among the reasons for
    // overwriting, so a full disk ends in not_written with the old file untouched.
    const int why = errno;
    unlink(beside.c_str());
    return exists && forbids_replacing(why) && overwrite(old_file, content) ? ReplaceResult::done
                                                                            : ReplaceResult::not_written;
}

}  // namespace quorvane
