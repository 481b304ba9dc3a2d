/*
 * Writes a log's lines to disk as a series of segments. write() turns a record into text in
 * `waiting_`, and flush() passes that to append(), which first looks at what became of the file,
 * opens a segment if there is none, and after a failure keeps whole lines alone. Records that
 * didn't get through are counted in `lost_`; until tell_losses() gets a note of them into the
 * file, write() drops what comes. Old segments expire when one is opened, when a day begins and
 * when options change. The common header has a lock, the members have none: an object is for one
 * thread at a time.
 */
#include "logging/outputs/log_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <thread>
#include <vector>

#include "foundation/files/clock.h"
#include "foundation/files/files.h"
#include "foundation/files/whole_file.h"
#include "foundation/text/gprintf.h"
#include "logging/log_lines.h"
#include "logging/outputs/folder.h"
#include "logging/trouble.h"

namespace quorvane {

namespace {

constexpr size_t buffer_size = 64 * 1024;
constexpr auto retry_interval = std::chrono::seconds(1);

struct CommonHeader {
    std::mutex lock;
    std::string text;
} common_header;

// .20240301_101530_123.log
std::string segment_suffix(g_ltime_t milliseconds) {
    const time_t seconds = milliseconds / 1000;
    tm parts{};
    g_localtime(&seconds, &parts);
    char date[32], suffix[64];
    strftime(date, sizeof date, "%Y%m%d_%H%M%S", &parts);
    std::snprintf(suffix, sizeof suffix, ".%s_%03d.log", date, static_cast<int>(milliseconds % 1000));
    return suffix;
}

// Expiry deletes what passes here, so the form is strict. `equal` with both ends compares lengths,
// too: ".20200101_000000_000.log.gz" is three characters too long.
bool is_segment_suffix(std::string_view suffix) {
    constexpr std::string_view form = ".dddddddd_dddddd_ddd.log";
    return std::equal(suffix.begin(), suffix.end(), form.begin(), form.end(), [](char c, char expected) {
        return expected == 'd' ? c >= '0' && c <= '9' : c == expected;
    });
}

// Attached data stands in lines that begin with a tab: they belong to the line before them.
unsigned long count_records(std::string_view lines) {
    unsigned long count = 0;
    while (!lines.empty()) {
        if (lines[0] != '\t') count++;
        lines.remove_prefix(lines.find('\n') + 1);
    }
    // When a record's first line got through and its attached data didn't, the rest is "\tdata\n"
    // and counts 0, though a record was damaged.
    return std::max(count, 1ul);
}

}  // namespace

void set_common_segment_header(const char* text) {
    std::lock_guard guard(common_header.lock);
    common_header.text = text;
}

LogFile::LogFile(const std::string& path, const TLogOptions& options) : path_(path), options_(options) {}

LogFile::~LogFile() {
    flush();
    // After the flush, which may add to the count. No later line will carry a note, so it is told
    // here.
    if (lost_ > 0) tell_log_trouble("%s lacks the last %lu records", path_.c_str(), lost_);
    close_segment();
}

void LogFile::begin() {
    prepare_folder_of(path_);
}

void LogFile::configure(const TLogOptions& options) {
    // What waits was made under the old options, and a segment opened for it still gets the old
    // header.
    flush();
    options_ = options;
    expire_segments(segment_path_);
}

void LogFile::write(const TLogMessage& record) {
    if (lost_ > 0 && !tell_losses(record)) {
        lost_++;
        return;
    }
    const size_t before = waiting_.size();
    const bool is_new_day = day_.is_over(record, options_.utc);
    if (is_new_day) expire_segments(segment_path_);
    append_log_lines(waiting_, record, options_, is_new_day);
    if (segment_is_full(record, waiting_.size() - before)) {
        // The new record alone moves on. With 1000 bytes waiting and 229 added, the first 1000
        // still go to the old segment.
        const std::string next = waiting_.substr(before);
        waiting_.resize(before);
        flush();
        open_segment();  // or the old one goes on
        waiting_ = next;
    }
    if (waiting_.size() >= buffer_size) flush();
}

bool LogFile::segment_is_full(const TLogMessage& next, size_t next_size) const {
    // This includes the next record. With a header of 6 bytes, a limit of 1024 and records of 229,
    // the fourth makes 922 and stays; the fifth would make 1151 and needs a new segment.
    const uint64_t size = size_ + waiting_.size();
    if (size - next_size <= header_size_) return false;  // a new segment would be no better
    return (options_.segment_size && size > options_.segment_size) ||
           (options_.segment_hours && segment_ >= 0 &&
            log_time(next) - opened_ >= static_cast<time_t>(options_.segment_hours) * 3600);
}

// The present segment is closed only when there is another: a process out of descriptors wouldn't get one.
bool LogFile::open_segment() {
    if (make_folder_of(path_) != 0) return false;
    g_ltime_t now;
    std::string name;
    int segment;
    for (;;) {
        now = g_ltime(nullptr);
        name = path_ + segment_suffix(now);
        // With O_APPEND a write begins at the present end, also after somebody has emptied the
        // file or append() has cut it. Otherwise a gap of zeros would stand before it.
        segment = open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_APPEND | O_CLOEXEC, 0640);
        if (segment >= 0) break;
        if (errno != EEXIST) return false;
        // Names that run ahead of the clock make the newest segments look like the oldest.
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    expire_segments(name);  // first: the disk may be full of them

    std::string header = options_.segment_header;
    if (header.empty()) {
        std::lock_guard guard(common_header.lock);
        header = common_header.text;
    }
    if (!header.empty()) header += header.ends_with('\n') ? "\n" : "\n\n";
    if (write_bytes(segment, header) < header.size()) {
        // close() and unlink() may change errno, which append() takes as the reason for the loss.
        const int error = errno;
        close(segment);
        unlink(name.c_str());
        errno = error;
        return false;
    }
    close_segment();
    segment_ = segment;
    segment_path_ = name;
    size_ = header_size_ = header.size();
    opened_ = now / 1000;
    return true;
}

void LogFile::close_segment() {
    if (segment_ >= 0) close(segment_);
    segment_ = -1;
    segment_path_.clear();
    size_ = header_size_ = 0;
}

void LogFile::expire_segments(const std::string& present) const {
    if (present.empty() || (!options_.expire_files && !options_.expire_days)) return;
    const time_t oldest = time(nullptr) - static_cast<time_t>(options_.expire_days) * 24 * 3600;
    // By the time of their last line: their names go back an hour when summer time ends.
    std::vector<std::pair<time_t, std::string>> segments;
    for (const std::string& path : paths_with(path_)) {
        struct stat status;
        if (!is_segment_suffix(std::string_view(path).substr(path_.size())) || path == present ||
            lstat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode))
            continue;
        if (options_.expire_days && status.st_mtime < oldest)
            unlink(path.c_str());
        else
            segments.emplace_back(status.st_mtime, path);
    }
    if (!options_.expire_files || segments.size() < options_.expire_files) return;
    std::sort(segments.begin(), segments.end());
    // `segments` lacks the present one, which counts as well. With four others and expire_files 3,
    // the 4 + 1 - 3 = 2 oldest go, and two stay beside the present one.
    segments.resize(segments.size() + 1 - options_.expire_files);
    for (const auto& [time, path] : segments) unlink(path.c_str());
}

void LogFile::flush() {
    if (waiting_.empty()) return;
    const size_t written = append(waiting_);
    if (written < waiting_.size()) {
        if (lost_ == 0) tell_log_trouble("%s loses lines: %s", path_.c_str(), strerror(error_));
        lost_ += count_records(std::string_view(waiting_).substr(written));
    }
    // Also after a failure, so that memory doesn't grow while the disk refuses.
    waiting_.clear();
}

// Whoever deletes the file, perhaps to free the disk, wants neither its bytes kept nor the next lines lost.
// Others only empty it.
void LogFile::see_what_became_of_segment() {
    struct stat status;
    if (segment_ < 0 || fstat(segment_, &status) != 0) return;
    size_ = static_cast<uint64_t>(status.st_size);
    if (status.st_nlink == 0) close_segment();
}

size_t LogFile::append(std::string_view lines) {
    see_what_became_of_segment();
    size_t written = segment_ >= 0 || open_segment() ? write_bytes(segment_, lines) : 0;
    if (written < lines.size()) {
        error_ = errno;
        next_try_ = std::chrono::steady_clock::now() + retry_interval;
        // If 4 bytes of "ab\ncd\n" were written, the last line end among them is at 2, `written`
        // becomes 3 and the file loses its "c". If it can't be cut, it is closed, lest the next
        // line continue the broken one.
        written = lines.substr(0, written).rfind('\n') + 1;  // npos + 1 is 0
        if (segment_ >= 0 && ftruncate(segment_, static_cast<off_t>(size_ + written)) != 0) close_segment();
    }
    size_ += written;
    return written;
}

bool LogFile::tell_losses(const TLogMessage& next) {
    if (std::chrono::steady_clock::now() < next_try_) return false;
    const auto note = std::make_unique<TLogMessage>(next);
    log_make_loss_note(*note, lost_, strerror(error_));
    std::string line;
    append_log_lines(line, *note, options_);
    // The note goes past `waiting_` straight to the file, so it is known at once whether it got
    // there. A failure puts off the next try by another retry_interval.
    if (append(line) < line.size()) return false;
    lost_ = 0;
    return true;
}

}  // namespace quorvane
