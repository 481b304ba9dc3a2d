/*
 * Keeps the list of a queue's files in step with the disk, under a name that a lock file guards.
 * claim() takes the lock, brings in files that wait under other forms of the name, and lists what
 * earlier runs left, sorted by modification time. Place and label live in the file name and the
 * order in the times, so whatever changes the list must change these as well, or the next run sees
 * another one. The total in size_ follows each file that is added, grown or dropped.
 */
#include "foundation/containers/spool_files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <map>
#include <set>

#include "foundation/containers/spool_file.h"
#include "foundation/files/files.h"
#include "foundation/files/whole_file.h"
#include "foundation/text/uuid.h"

namespace quorvane {

namespace {

// What another process may have deleted since it was opened guards nothing.
bool is_still_there(int descriptor, const std::string& path) {
    // The path may by now lead to a new file while the descriptor holds a deleted one; device and
    // inode tell them apart.
    struct stat opened, present;
    return fstat(descriptor, &opened) == 0 && stat(path.c_str(), &present) == 0 &&
           opened.st_dev == present.st_dev && opened.st_ino == present.st_ino;
}

bool is_of_another_user(const std::string& path) {
    struct stat status;
    return lstat(path.c_str(), &status) == 0 && status.st_uid != geteuid();
}

// By another user's lock that can't be opened, or that he may just have put there: in a folder like /tmp,
// where everybody deletes only his own files, it stays for as long as he likes.
bool is_blocked(const std::string& name) {
    // The folder of spool/hub is looked up as "spool/."; for a plain hub, rfind() gives npos,
    // which plus 1 is 0, and so the folder is ".".
    const std::string lock = name + ".lock";
    struct stat folder;
    return is_of_another_user(lock) &&
           (eaccess(lock.c_str(), R_OK | W_OK) != 0 ||
            (stat((name.substr(0, name.rfind('/') + 1) + '.').c_str(), &folder) == 0 &&
             folder.st_mode & S_ISVTX));
}

// The descriptor of the name's lock file; -1, with errno set, if it can't be had.
int take_lock(const std::string& name) {
    const std::string path = name + ".lock";
    // Between open and flock the former holder may delete the file. The lock then lies on
    // something that nobody else can find, so the loop opens the path anew; only a real error ends
    // it with -1.
    for (;;) {
        const int descriptor = open_spool_file(path.c_str(), O_RDWR | O_CREAT);
        if (descriptor < 0) return -1;
        const int error = flock(descriptor, LOCK_EX | LOCK_NB) == 0 ? 0 : errno;
        if (!error && is_still_there(descriptor, path)) return descriptor;
        close(descriptor);
        errno = error;
        if (error) return -1;
    }
}

void give_back_lock(const std::string& name, int descriptor) {
    // Deleted while still locked: after the close, another process might already hold the lock on
    // this very file, and would lose it.
    unlink((name + ".lock").c_str());
    close(descriptor);
}

// By their times the next run knows their order.
void copy_times(const std::string& from, const std::string& to) {
    struct stat status;
    if (stat(from.c_str(), &status) != 0) return;
    const timespec times[] = {status.st_atim, status.st_mtim};
    utimensat(AT_FDCWD, to.c_str(), times, 0);
}

// After a failure, of which errno goes on telling. Always false.
bool take_back(const std::list<SpoolFile>& made) {
    // unlink() may overwrite errno.
    const int error = errno;
    for (const SpoolFile& file : made) unlink(file.path.c_str());
    errno = error;
    return false;
}

}  // namespace

// asked_name_ is declared first, so name_ copies the finished member and not the parameter that
// was moved from.
SpoolFiles::SpoolFiles(std::string name) : asked_name_(std::move(name)), name_(asked_name_) {
    g_uuid_t uuid;
    char text[g_uuid_text_size];
    g_uuid_create(&uuid);
    g_uuid_to_string(&uuid, text);
    run_ = text;
}

SpoolFiles::~SpoolFiles() {
    if (lock_ >= 0) give_back_lock(name_, lock_);
}

bool SpoolFiles::claim() {
    if (lock_ >= 0) return true;
    // An earlier attempt may have left a form with ~1 here. Each try builds on the asked name:
    // hub, hub~1, hub~2, never hub~1~2.
    name_ = asked_name_;
    for (int i = 1; is_blocked(name_); i++) name_ = asked_name_ + '~' + std::to_string(i);
    lock_ = take_lock(name_);
    if (lock_ < 0) return false;
    // Must come first, so that the files renamed here are found by the search that follows.
    fetch_files_of_other_names();
    find_earlier_files();
    return true;
}

bool SpoolFiles::move(const std::string& name) {
    SpoolFiles next(name);
    if (!next.claim()) return false;
    std::list<SpoolFile> copies;
    for (const SpoolFile& file : files_) {
        SpoolFile& copy = copies.emplace_back(file);
        copy.path = next.path_of(file.place, file.label);
        // A link shares the file's content and times, so only a real copy needs copy_times().
        if (link(file.path.c_str(), copy.path.c_str()) == 0) continue;
        const auto records = read_spool_file(file.path.c_str());  // it may lie on another disk
        if (!records || !next.write(copy, *records)) return take_back(copies);
        copy_times(file.path, copy.path);
    }
    // Only now, with all files present under the new name, do the old ones go. Both lists have the
    // same order, so they advance together. The SpoolFile objects stay, and with them the pointers
    // that callers hold.
    auto copy = copies.begin();
    for (SpoolFile& file : files_) {
        unlink(file.path.c_str());
        file.path = copy++->path;
    }
    files_.splice(files_.end(), next.files_);
    size_ += next.size_;
    // After the swaps, next owns the old name and its lock, and gives them back when it is
    // destroyed.
    asked_name_.swap(next.asked_name_);
    name_.swap(next.name_);
    std::swap(lock_, next.lock_);
    return true;
}

// Those of this user that wait under the other forms of the name, since a lock was in the way when they were
// written, or is by now. Behind another user's lock no process of this one can have them.
void SpoolFiles::fetch_files_of_other_names() {
    std::map<std::string, std::vector<std::string>> found;
    for (const std::string& path : paths_with(asked_name_)) {
        size_t end = asked_name_.size();
        // With hub asked for, hub~12-... splits at 6, into the name hub~12 and the rest. Without a
        // character behind the digits, npos is cut down to the path's length.
        if (path[end] == '~') end = std::min(path.find_first_not_of("0123456789", end + 1), path.size());
        const std::string name = path.substr(0, end), rest = path.substr(end);
        if (name != name_ && read_name(rest) && !is_of_another_user(path)) found[name].push_back(rest);
    }
    for (const auto& [name, files] : found) {
        const bool has_no_user = is_blocked(name);
        const int lock = has_no_user ? -1 : take_lock(name);
        if (lock < 0 && !has_no_user) continue;  // a process has them
        // Only the name's form changes: place, label and times stay, and so does the order.
        for (const std::string& rest : files) rename((name + rest).c_str(), (name_ + rest).c_str());
        if (lock >= 0) give_back_lock(name, lock);
    }
}

void SpoolFiles::find_earlier_files() {
    struct Found {
        timespec time;
        SpoolFile file;
    };
    std::vector<Found> found;
    std::set<std::string> places;
    for (const std::string& path : paths_with(name_)) {
        auto file = read_name(path.substr(name_.size()));
        struct stat status;
        if (!file || lstat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) continue;
        file->size = static_cast<uint64_t>(status.st_size);
        places.insert(file->place);
        found.push_back({status.st_mtim, std::move(*file)});
    }
    std::sort(found.begin(), found.end(), [](const Found& a, const Found& b) {
        if (a.time.tv_sec != b.time.tv_sec) return a.time.tv_sec < b.time.tv_sec;
        if (a.time.tv_nsec != b.time.tv_nsec) return a.time.tv_nsec < b.time.tv_nsec;
        // The parts of a split share the time of the whole, so their numbers decide. strverscmp()
        // compares these as numbers: -7.2 comes before -7.10.
        return strverscmp(a.file.place.c_str(), b.file.place.c_str()) < 0;
    });
    for (auto& [time, file] : found) {
        const size_t dot = file.place.rfind('.');
        // If -7 is there, -7.1 and -7.2 go. split() deletes the whole only after all parts are
        // written, so it still has every record, and keeping both would double them.
        if (dot != std::string::npos && places.contains(file.place.substr(0, dot))) {
            unlink(file.path.c_str());  // the process died while it split the whole one
            continue;
        }
        size_ += file.size;
        files_.push_back(std::move(file));
    }
}

std::string SpoolFiles::path_of(const std::string& place, SpoolLabel label) const {
    std::string path = name_ + '-' + place;
    if (label.number) path += '-' + std::to_string(label.number);
    // A time without a number is not written, so the next run would not know of it.
    if (label.number && label.time) path += '-' + std::to_string(label.time);
    return path + ".qsp";
}

std::optional<SpoolFile> SpoolFiles::read_name(const std::string& rest) const {
    char run[g_uuid_text_size] = "", number[256] = "";
    unsigned long long label = 0, time = 0;
    sscanf(rest.c_str(), "-%36[0-9A-F-]-%255[0-9.]-%llu-%llu", run, number, &label, &time);
    SpoolFile file{name_ + rest, 0, {label, time}, std::string(run) + '-' + number};
    // The pattern allows dots, so -7.qsp gives "7."; with a label, as in -7-3.qsp, it stops at the
    // dash.
    if (file.place.ends_with('.')) file.place.pop_back();  // of ".qsp"
    // Building the name again catches what sscanf() lets pass, such as a wrong ending, or a label
    // 03 that comes back as 3.
    if (file.path != path_of(file.place, file.label)) return {};
    return file;
}

bool SpoolFiles::write(SpoolFile& file, std::string_view records) const {
    file.path = path_of(file.place, file.label);
    file.size = records.size();
    SpoolWriter out(file.path.c_str());
    out.write(records.data(), records.size());
    if (out.close()) return true;
    const int error = errno;
    unlink(file.path.c_str());
    errno = error;
    return false;
}

const SpoolFile* SpoolFiles::add(std::string_view records, SpoolLabel label) {
    // The number is used up even if the rest fails, so no two files of a run ask for the same one.
    SpoolFile file{"", 0, label, run_ + '-' + std::to_string(next_number_++)};
    // claim() has to come first, as it may change name_, from which write() makes the path.
    if (!claim() || !write(file, records)) return nullptr;
    size_ += file.size;
    return &files_.emplace_back(std::move(file));
}

SpoolFiles::Place SpoolFiles::find(const SpoolFile& file) {
    // Compares addresses, not contents: callers must pass an element of list() itself, since a
    // copy gives end(), which must not be erased or written through.
    return std::find_if(files_.begin(), files_.end(), [&](const SpoolFile& one) { return &one == &file; });
}

bool SpoolFiles::append(const SpoolFile& file, std::string_view records) {
    const int descriptor = open_spool_file(file.path.c_str(), O_WRONLY | O_APPEND);
    if (descriptor < 0) return false;
    const bool is_whole = write_bytes(descriptor, records) == records.size();
    const int error = errno;
    // The size grows only after the whole text is written, so on failure it still marks the old
    // end, to which the file is cut back.
    if (is_whole) {
        find(file)->size += records.size();
        size_ += records.size();
    } else if (ftruncate(descriptor, static_cast<off_t>(file.size)) != 0) {
        // A reader passes over the piece of a record at the end.
    }
    close(descriptor);
    errno = error;
    return is_whole;
}

bool SpoolFiles::set_label(const SpoolFile& file, SpoolLabel label) {
    const std::string path = path_of(file.place, label);
    if (rename(file.path.c_str(), path.c_str()) != 0) return false;
    const Place place = find(file);
    place->path = path;
    place->label = label;
    return true;
}

bool SpoolFiles::split(const SpoolFile& file, const std::vector<Part>& parts) {
    std::list<SpoolFile> made;
    for (const Part& part : parts) {
        // The size is taken before the new element is in, so the first part of -7 is -7.1.
        SpoolFile& next = made.emplace_back(
            SpoolFile{"", 0, part.label, file.place + '.' + std::to_string(made.size() + 1)});
        if (!write(next, part.records)) return take_back(made);
        copy_times(file.path, next.path);
    }
    for (const SpoolFile& part : made) size_ += part.size;
    // Has to precede remove(), which erases the element that marks the place. remove() also takes
    // the size of the whole off the total again.
    files_.splice(find(file), made);
    remove(file);
    return true;
}

void SpoolFiles::reorder(const SpoolFile& file, const SpoolFile* before) {
    const SpoolFile& neighbour = before ? *before : files_.back();
    struct stat status;
    if (stat(neighbour.path.c_str(), &status) == 0) {
        constexpr long second = 1'000'000'000;
        timespec time = status.st_mtim;
        // One nanosecond before or behind the neighbour. Before a time with 0 nanoseconds this
        // gives -1, which becomes 999,999,999 of the second before.
        time.tv_nsec += before ? -1 : 1;
        if (time.tv_nsec < 0) time = {time.tv_sec - 1, second - 1};
        if (time.tv_nsec == second) time = {time.tv_sec + 1, 0};
        const timespec times[] = {time, time};
        utimensat(AT_FDCWD, file.path.c_str(), times, 0);
    }
    files_.splice(before ? find(*before) : files_.end(), files_, find(file));
}

void SpoolFiles::remove(const SpoolFile& file) {
    unlink(file.path.c_str());
    leave(file);
}

void SpoolFiles::leave(const SpoolFile& file) {
    // The reference is to the list's own element, so its size is needed before erase() ends it.
    size_ -= file.size;
    files_.erase(find(file));
}

size_t SpoolFiles::limit(uint64_t size) {
    size_t lost = 0;
    // For sizes 40, 30 and 50 and a limit of 90, the 120 bytes drop to 80 with the first file. An
    // empty list has a total of 0, which ends the loop before front() is called.
    while (size_ > size) {
        const auto records = read_spool_file(files_.front().path.c_str());
        if (!records) break;
        lost += count_spool_records(*records);
        remove(files_.front());
    }
    return lost;
}

}  // namespace quorvane
