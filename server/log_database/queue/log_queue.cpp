#include "server/log_database/queue/log_queue.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <iterator>
#include <numeric>
#include <utility>

#include "foundation/containers/spool_file.h"
#include "server/events.h"

using namespace quorvane;

namespace {

using namespace std::chrono_literals;

constexpr auto look_period = 100ms;  // for memory to give back: the next burst may follow soon
constexpr auto look_time = 20ms;     // each time, for the files of earlier runs
constexpr auto write_time = 20ms;    // likewise, for new ones
constexpr auto retry_time = 1s;
constexpr auto report_delay = 1s, report_period = 60s;  // losses seldom come alone

FirstRow row_of(const SpoolLabel& label) {
    return {label.number, static_cast<time_t>(label.time)};
}
SpoolLabel label_of(const FirstRow& row) {
    return {row.id, static_cast<uint64_t>(row.written)};
}

}  // namespace

LogQueue::LogQueue(std::string name, Step first) : first_step_(first), files_(std::move(name)) {}

bool LogQueue::next_record(std::string_view& rest, Record& record) {
    while (const auto found = next_spool_record(rest)) {
        if (found->size() < sizeof record.time) continue;
        memcpy(&record.time, found->data(), sizeof record.time);
        record.packed = found->substr(sizeof record.time);
        return true;
    }
    return false;
}

void LogQueue::put(const std::string& records, bool to_file) {
    newest_.put(records);
    if (to_file && Clock::now() >= next_try_) write_all();  // else tidy() does it
}

// ---- batches --------------------------------------------------------------------------------------------

std::vector<LogBatch*> LogQueue::next(size_t bytes, bool overtakes) {
    release();
    std::vector<LogBatch*> batches;
    size_t sum = 0;
    LogBatch* second = nullptr;  // of those passed over
    // False at the end.
    const auto add = [&](LogBatch& batch) {
        const bool goes_along = batch.course.step == Step::together && batch.in_doubt.id == 0;
        sum += batch.records.size();
        if (overtakes && !goes_along) {
            if (!second && &batch != &taken_.front()) second = &batch;
            return sum < bytes;
        }
        if (!batches.empty() && (!goes_along || sum > bytes)) return false;
        batch.is_sending = true;
        batches.push_back(&batch);
        return goes_along && sum < bytes;
    };
    bool has_room = true;
    for (auto batch = taken_.begin(); has_room && batch != taken_.end(); batch++) has_room = add(*batch);
    for (LogBatch* batch; has_room && (batch = take());) has_room = add(*batch);
    if (batches.empty() && second) {
        second->is_sending = true;
        batches.push_back(second);
    }
    note_unsaved();
    return batches;
}

void LogQueue::release() {
    for (LogBatch& batch : taken_) batch.is_sending = false;
}

LogBatch* LogQueue::take() {
    claim_files();
    const size_t taken = taken_files();
    const auto& files = files_.list();
    while (files.size() > taken) {
        const SpoolFile* file = &*std::next(files.begin(), static_cast<long>(taken));
        if (file == newest_file_) newest_file_ = nullptr;
        auto records = read(file);
        if (!records) {
            if (is_passing_shortage(errno)) return nullptr;
            events().message(11009, file->path.c_str(), strerror(errno));
            counts_.erase(file);
            files_.leave(*file);
        } else if (!records->empty()) {
            counts_.erase(file);
            const size_t count = count_spool_records(*records);
            return &taken_.emplace_back(LogBatch{.records = std::move(*records),
                                                 .count = count,
                                                 .since = Clock::now(),
                                                 .file = file,
                                                 .in_doubt = row_of(file->label),
                                                 .course = {file->label.number ? Step::alone : first_step_}});
        }
    }
    Chunk chunk;
    if (!newest_.take(chunk)) return nullptr;
    return &taken_.emplace_back(LogBatch{.records = std::move(chunk.records),
                                         .count = chunk.count,
                                         .since = chunk.since,
                                         .course = {first_step_}});
}

void LogQueue::set_in_doubt(LogBatch& batch, FirstRow row) {
    if (std::exchange(batch.in_doubt, row) == row) return;
    if (batch.file) files_.set_label(*batch.file, label_of(row));
}

LogQueue::Place LogQueue::find(const LogBatch& batch) {
    return std::find_if(taken_.begin(), taken_.end(), [&](const LogBatch& one) { return &one == &batch; });
}

void LogQueue::remove(const LogBatch& batch) {
    if (batch.file) files_.remove(*batch.file);
    const Place place = find(batch);
    newest_.reuse(place->records);
    taken_.erase(place);
}

void LogQueue::postpone(const LogBatch& batch) {
    if (batch.file) {
        counts_[batch.file] = batch.count;
        files_.reorder(*batch.file, nullptr);
    } else {
        put(batch.records, false);
    }
    taken_.erase(find(batch));
}

void LogQueue::split(const LogBatch& batch) {
    const std::string_view records = batch.records;
    std::string_view rest = records;
    for (size_t first = batch.count / 2; first > 0; first--) next_spool_record(rest);
    replace(batch, {records.substr(0, records.size() - rest.size()), rest}, {Step::alone});
}

// Once a file is split, its parts stand before this place.
static auto file_behind(const std::list<SpoolFile>& files, const SpoolFile* file) {
    return std::find_if(files.rbegin(), files.rend(), [file](auto& one) { return &one == file; }).base();
}

// With batches of these records, which are all that is left of it.
void LogQueue::replace(const LogBatch& batch, const std::vector<std::string_view>& parts, Course course) {
    const Place place = find(batch);
    const SpoolFile* file = batch.file;
    const auto behind = file_behind(files_.list(), file);
    // On a full disk, memory is better than no progress. There will be room for them, and soon.
    const bool has_files = file && files_.split(*file, {parts.begin(), parts.end()});
    auto part_file = has_files ? std::prev(behind, parts.size()) : behind;
    for (const std::string_view part : parts)
        taken_.insert(place, LogBatch{.records = std::string(part),
                                      .count = count_spool_records(part),
                                      .since = batch.since,
                                      .file = has_files ? &*part_file++ : nullptr,
                                      .course = course});
    if (file && !has_files) files_.remove(*file);
    taken_.erase(place);
}

// ---- files ----------------------------------------------------------------------------------------------

bool LogQueue::has_files() {
    return files_.claim() && !files_.list().empty();
}

// Those of earlier runs may wait there.
bool LogQueue::claim_files() {
    const int error = files_.claim() ? 0 : errno;
    if (std::exchange(claim_error_, error) != error && error && error != EWOULDBLOCK)
        events().message(11013, (files_.name() + ".lock").c_str(), strerror(error));
    return error == 0;
}

size_t LogQueue::taken_files() const {
    return static_cast<size_t>(
        std::count_if(taken_.begin(), taken_.end(), [](const LogBatch& batch) { return batch.file; }));
}

// The records of a file that isn't taken; nothing when it can't be read, and errno tells why. A damaged one
// is mended: then another may be in its place, and when no record was left of it, there is none.
std::optional<std::string> LogQueue::read(const SpoolFile*& file) {
    auto records = read_spool_file(file->path.c_str());
    if (!records) return std::nullopt;
    const std::string damage = take_out_damage(*records);
    if (records->empty() || !damage.empty()) mend(file, *records, damage);
    return records;
}

// What of a file is no record goes to another one, which no queue looks for.
static bool keep_damage(const std::string& damage, const std::string& file, const std::string& rest) {
    unlink(rest.c_str());  // a piece, if the process died while it wrote it
    SpoolWriter out(rest.c_str());
    out.write(damage.data(), damage.size());
    if (out.close()) return true;
    unlink(rest.c_str());
    return link(file.c_str(), rest.c_str()) == 0;  // a full disk still has room for another name of the whole
}

// Leaves the sound records in the queue, and keeps what a power failure has made of the others.
void LogQueue::mend(const SpoolFile*& file, const std::string& records, const std::string& damage) {
    const std::string path = file->path, rest_path = path + ".damaged";
    const size_t count = count_spool_records(records);
    // One that a full disk left as it was is met twice.
    const auto known = counts_.find(file);
    const bool is_new = known == counts_.end() || known->second != count;
    if (is_new) damaged_files_++;
    const bool may_tell = is_new && damage_.happened() > 0;
    counts_.erase(file);
    if (records.empty() && damage.find_first_not_of('\0') == std::string::npos) {
        if (may_tell) events().message(11015, path.c_str());
        files_.remove(*file);
        return;
    }
    const std::string place = keep_damage(damage, path, rest_path) ? "kept in '" + rest_path + '\''
                                                                   : std::string("lost: ") + strerror(errno);
    if (may_tell) events().message(11016, path.c_str(), count, place.c_str());
    if (records.empty()) {
        files_.remove(*file);
        return;
    }
    const auto behind = file_behind(files_.list(), file);
    // On a full disk it stays as it is, which does no harm.
    if (files_.split(*file, {{records, file->label}})) file = &*std::prev(behind);
}

// How many records wait in the files of earlier runs, and what the last one's end has cost. False: there are
// more files to look at.
bool LogQueue::look_through_files(Clock::time_point end) {
    if (are_counts_known_ || !claim_files()) return true;
    const auto& files = files_.list();
    for (auto next = std::next(files.begin(), static_cast<long>(taken_files())); next != files.end();) {
        const SpoolFile* file = &*next++;
        if (counts_.contains(file)) continue;
        if (const auto records = read(file); records && !records->empty())
            counts_[file] = count_spool_records(*records);
        if (next != files.end() && Clock::now() >= end) return false;
    }
    are_counts_known_ = true;
    if (damaged_files_ > 0) events().message(11014, damaged_files_);
    return true;
}

bool LogQueue::is_due(Clock::time_point now) {
    for (const LogBatch& batch : taken_)
        if (!batch.file && now - batch.since > NewestRecords::longest_in_memory) return true;
    return newest_.are_due(now);
}

static const char* reason_of(int error) {
    return error == EWOULDBLOCK ? "another process uses the files of this application" : strerror(error);
}

bool LogQueue::tidy() {
    const auto now = Clock::now();
    if (now >= next_report_) tell_losses();
    if (now >= next_look_) {
        next_look_ = now + look_period;
        newest_.give_back_memory();
        look_through_files(now + look_time);
    }
    if (now < next_try_ || !(filing_ == Filing::unfinished || is_due(now))) return true;
    const Filing result = write_all(now + write_time);
    const int error = errno;
    const Filing before = filing_.exchange(result);
    if (result == Filing::failed) {
        next_try_ = now + retry_time;
        if (before != Filing::failed && full_disk_.happened()) events().message(11003, reason_of(error));
    }
    return result != Filing::unfinished;
}

// In their order, until then. What can't be written stays in memory, like all behind it.
LogQueue::Filing LogQueue::write_all(Clock::time_point end) {
    size_t older = 0;
    for (LogBatch& batch : taken_) {
        if (!batch.file && !is_abandoned_) {
            batch.file = files_.add(batch.records, label_of(batch.in_doubt));
            if (!batch.file) return Filing::failed;
            if (const auto next = std::next(files_.list().begin(), older); &*next != batch.file)
                files_.reorder(*batch.file, &*next);
            note_unsaved();
        }
        older++;
    }
    for (Chunk chunk; !is_abandoned_ && newest_.take(chunk);) {
        note_unsaved(chunk.count);
        if (!write(chunk)) {
            const int error = errno;
            newest_.put_back(std::move(chunk));
            note_unsaved();
            errno = error;
            return Filing::failed;
        }
        newest_.reuse(chunk.records);
        note_unsaved();
        if (Clock::now() >= end) return Filing::unfinished;
    }
    return Filing::done;
}

// `on_their_way`: from memory to a file.
void LogQueue::note_unsaved(size_t on_their_way) {
    for (const LogBatch& batch : taken_)
        if (!batch.file) on_their_way += batch.count;
    unsaved_ = on_their_way;
}

size_t LogQueue::abandon() {
    is_abandoned_ = true;
    return unsaved_ + newest_.count();
}

// While few records come and the database is away, they all go to one file.
bool LogQueue::write(const Chunk& chunk) {
    const bool has_room = newest_file_ && NewestRecords::fit(counts_[newest_file_] + chunk.count,
                                                             newest_file_->size + chunk.records.size());
    // Somebody may have deleted it.
    if (!has_room || !files_.append(*newest_file_, chunk.records)) newest_file_ = files_.add(chunk.records);
    if (!newest_file_) return false;
    counts_[newest_file_] += chunk.count;
    return true;
}

void LogQueue::save() {
    if (write_all() == Filing::failed) {
        const std::string reason = reason_of(errno);
        size_t lost = 0;
        for (const LogBatch& batch : taken_)
            if (!batch.file) lost += batch.count;
        for (Chunk chunk; newest_.take(chunk);) lost += chunk.count;
        events().message(11004, lost, reason.c_str());
    }
    tell_losses();
}

// ---- losses ---------------------------------------------------------------------------------------------

void LogQueue::lose(Loss why, size_t records) {
    if (records == 0) return;
    if (std::accumulate(lost_.begin(), lost_.end(), size_t{0}) == 0)
        next_report_ = std::max(next_report_, Clock::now() + report_delay);
    lost_[why] += records;
}

void LogQueue::tell_losses() {
    static constexpr const char* texts[] = {
        "memory is full, and files take too long or can't be written",
        "more of them waited for the database than the option log-queue-size allows",
        "they waited for the database for longer than the option log-queue-exp-time allows",
        "the option db_storage has been switched off while they waited for the database",
    };
    lost_[no_memory] += newest_.take_losses();
    for (size_t why = 0; why < lost_.size(); why++) {
        if (lost_[why] == 0) continue;
        events().message(11004, std::exchange(lost_[why], 0), texts[why]);
        next_report_ = Clock::now() + report_period;
    }
}

bool LogQueue::discard() {
    const LogBatch* batch = taken_.empty() ? take() : &taken_.front();
    if (!batch) return false;
    lose(switched_off, batch->count);
    remove(*batch);
    return true;
}

// ---- limits ---------------------------------------------------------------------------------------------

size_t LogQueue::total() {
    size_t records = newest_.count();
    for (const auto& [file, count] : counts_) records += count;
    for (const LogBatch& batch : taken_) records += batch.count;
    return records;
}

// The first records of a batch that the limits don't allow, and those behind them.
struct LogQueue::Overdue {
    size_t too_many = 0, too_old = 0;
    std::string_view rest;

    Overdue(const LogBatch& batch, size_t excess, unsigned long oldest) : rest(batch.records) {
        std::string_view next = rest;
        for (Record record; next_record(next, record); rest = next) {
            if (too_many < excess)
                too_many++;
            else if (record.time < oldest)
                too_old++;
            else
                return;
        }
        rest = {};
    }
};

bool LogQueue::limit(unsigned long most, unsigned long seconds) {
    const auto end = Clock::now() + look_time;
    const bool is_counted = most == 0 || look_through_files(end);
    const size_t all = most && is_counted ? total() : 0;
    size_t excess = all > most ? all - most : 0;
    const unsigned long now = std::time(nullptr), oldest = seconds && now > seconds ? now - seconds : 0;
    while (excess || oldest) {
        const LogBatch* batch = oldest_at_rest();
        if (!batch) break;
        const Overdue overdue(*batch, excess, oldest);
        excess -= overdue.too_many;
        const bool goes_whole = overdue.rest.empty();
        // One in doubt goes as a whole, as its first record tells of the others.
        if (goes_whole || batch->in_doubt.id == 0) drop(*batch, overdue);
        if (!goes_whole) break;
        if (Clock::now() >= end) return false;
    }
    return is_counted;
}

// The oldest batch that isn't being sent; null when none waits.
const LogBatch* LogQueue::oldest_at_rest() {
    for (const LogBatch& batch : taken_)
        if (!batch.is_sending) return &batch;
    return take();
}

void LogQueue::drop(const LogBatch& batch, const Overdue& records) {
    lose(too_many, records.too_many);
    lose(too_old, records.too_old);
    if (records.rest.empty())
        remove(batch);
    else if (records.rest.size() < batch.records.size())
        replace(batch, {records.rest}, batch.course);
}
