/*
 * Holds log records between the thread that adds them and the writer that sends them to the
 * database. Records gather in a piece without a lock, go to chunks under the lock, and are then
 * taken as batches, the files before the chunks. What waits too long or takes too much memory is
 * written to files, which a later run finds again. The lock guards the chunks and the memory kept
 * for them; taken batches, files and loss counts are used without it and belong to the writer's
 * side.
 */
#include "server/log_database/log_queue.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <iterator>
#include <numeric>

#include "foundation/containers/spool_file.h"
#include "server/events.h"

namespace {

using namespace std::chrono_literals;

constexpr size_t records_per_file = 1000, bytes_per_file = 4'000'000;
// Above the first, the writer is woken and files are due; above the second, the oldest chunks are
// lost.
constexpr size_t usual_memory = 4'000'000, most_memory = 64'000'000;
constexpr size_t usual_chunk = 300'000, largest_reused = 2 * usual_chunk;  // bytes
constexpr size_t usually_kept = 50;  // chunks; as many come while the writer is busy with one transaction
constexpr size_t most_kept = most_memory / usual_chunk;
constexpr auto return_period = 100ms;  // of the others: the next burst may follow soon
constexpr size_t records_per_piece = 100, bytes_per_piece = 30'000;  // fill chunks, from the nearest cache
constexpr auto longest_in_memory = 1s, retry_time = 1s;
constexpr auto report_delay = 1s, report_period = 60s;  // losses seldom come alone

// Limits both a chunk and a file. A piece that exceeds them by itself still gets a chunk of its
// own.
bool fits(size_t records, size_t bytes) {
    return records <= records_per_file && bytes <= bytes_per_file;
}

// The view points to the caller's variable, which must outlive it. next_record() copies the bytes
// back, so both must use the same type.
std::string_view bytes_of(const unsigned long& time) {
    return {reinterpret_cast<const char*>(&time), sizeof time};
}

}  // namespace

LogQueue::LogQueue(std::string name, Step first) : first_step_(first), files_(std::move(name)) {}

// ---- the newest records, in memory ----------------------------------------------------------------------

void LogQueue::add(std::string_view packed_record) {
    // Asks the clock once for a piece; its records share the time of the first.
    if (fresh_.count == 0) fresh_time_ = std::time(nullptr);
    append_spool_record(fresh_.records, {bytes_of(fresh_time_), packed_record});
    if (++fresh_.count == records_per_piece || fresh_.records.size() > bytes_per_piece) hand_over();
}

void LogQueue::hand_over() {
    const std::lock_guard guard(lock_);
    append(fresh_.records, fresh_.count);
    // After a huge record its memory is let go; otherwise clear() keeps it for the next piece.
    if (fresh_.records.capacity() > largest_reused) fresh_.records = {};
    fresh_.records.clear();
    fresh_.count = 0;
    // Wakes the writer when the limit is crossed, not for each piece above it. take_chunk() resets
    // the flag once enough has gone.
    if (size_ > usual_memory && !std::exchange(is_full_, true)) must_wake_ = true;
    if (std::exchange(is_waited_for_, false)) must_wake_ = true;
}

// To be called after adding: until then, records in the unfinished piece are seen neither by
// take_chunk() nor by total() or save(). True means that the writer must be woken, and is said
// once.
bool LogQueue::publish() {
    if (fresh_.count > 0) hand_over();
    return std::exchange(must_wake_, false);
}

// For records that already carry their times. The lock is released before write_all(), which takes
// it itself.
void LogQueue::put(const std::string& records, bool to_file) {
    {
        const std::lock_guard guard(lock_);
        append(records, count_spool_records(records));
    }
    if (to_file && Clock::now() >= next_try_) write_all();  // else tidy() does it
}

// Under the lock.
void LogQueue::append(const std::string& records, size_t count) {
    if (chunks_.empty() ||
        !fits(chunks_.back().count + count, chunks_.back().records.size() + records.size())) {
        chunks_.push_back({"", 0, Clock::now()});
        if (!used_memory_.empty()) {
            chunks_.back().records = std::move(used_memory_.back());
            used_memory_.pop_back();
        }
        chunks_.back().records.reserve(usual_chunk);
    }
    chunks_.back().records += records;
    chunks_.back().count += count;
    size_ += records.size();
    // The newest chunk stays even if it is too large alone. The losses are only counted here;
    // tell_losses() collects them later.
    while (size_ > most_memory && chunks_.size() > 1) {
        overflow_ += chunks_.front().count;
        size_ -= chunks_.front().records.size();
        keep(chunks_.front().records);
        chunks_.pop_front();
    }
}

bool LogQueue::next_record(std::string_view& rest, Record& record) {
    while (const auto found = next_spool_record(rest)) {
        // Too short to hold a time, so it can't have come from add(); it is skipped, not taken for
        // the end.
        if (found->size() < sizeof record.time) continue;
        memcpy(&record.time, found->data(), sizeof record.time);
        record.packed = found->substr(sizeof record.time);
        return true;
    }
    return false;
}

bool LogQueue::take_chunk(Chunk& chunk) {
    const std::lock_guard guard(lock_);
    // Set under the same lock as the look at the chunks: a piece that comes right after it finds
    // the flag and wakes the writer.
    is_waited_for_ = chunks_.empty();
    if (is_waited_for_) return false;
    chunk = std::move(chunks_.front());
    chunks_.pop_front();
    size_ -= chunk.records.size();
    is_full_ = size_ > usual_memory;
    return true;
}

void LogQueue::reuse(std::string& records) {
    const std::lock_guard guard(lock_);
    keep(records);
}

// New memory costs the listener's thread more than all else here. Under the lock.
void LogQueue::keep(std::string& memory) {
    if (memory.capacity() < usual_chunk || memory.capacity() > largest_reused) return;
    if (used_memory_.size() >= most_kept) return;
    memory.clear();
    used_memory_.push_back(std::move(memory));
}

// One at a time: from 213 kept chunks down to 50 takes about 16 seconds at one per return_period.
void LogQueue::give_back_memory() {
    std::string memory;  // goes without the lock
    const std::lock_guard guard(lock_);
    if (used_memory_.size() <= usually_kept) return;
    memory.swap(used_memory_.back());
    used_memory_.pop_back();
}

void LogQueue::put_back(Chunk chunk) {
    const std::lock_guard guard(lock_);
    size_ += chunk.records.size();
    chunks_.push_front(std::move(chunk));
}

// ---- batches --------------------------------------------------------------------------------------------

std::vector<LogBatch*> LogQueue::next(size_t bytes, bool overtakes) {
    release();
    std::vector<LogBatch*> batches;
    size_t sum = 0;
    // False at the end.
    const auto add = [&](LogBatch& batch) {
        const bool goes_along = batch.course.step == Step::together && batch.first_id == 0;
        // Batches that are overtaken count too, which bounds how much is read into memory while
        // looking for others.
        sum += batch.records.size();
        if (overtakes && !goes_along) return sum < bytes;
        // A batch with a step or an id of its own goes first and by itself, or not now. With
        // 1,000,000 bytes allowed and batches of 400,000, two go together; the third has been
        // taken and waits for the next call.
        if (!batches.empty() && (!goes_along || sum > bytes)) return false;
        batch.is_sending = true;
        batches.push_back(&batch);
        return goes_along && sum < bytes;
    };
    for (LogBatch& batch : taken_)
        if (!add(batch)) return batches;
    while (LogBatch* batch = take())
        if (!add(*batch)) break;
    return batches;
}

// limit() spares batches that are being sent; from here on it may drop them.
void LogQueue::release() {
    for (LogBatch& batch : taken_) batch.is_sending = false;
}

// Those of earlier runs may wait there.
void LogQueue::claim_files() {
    const int error = files_.claim() ? 0 : errno;
    // Told when the error changes, not at each call. A lock held by another process isn't told
    // here, but by tidy() when records can't be written.
    if (std::exchange(claim_error_, error) != error && error && error != EWOULDBLOCK)
        events().message(11013, (files_.name() + ".lock").c_str(), strerror(error));
}

LogBatch* LogQueue::take() {
    claim_files();
    // The batches with files stand for the first files of the list, in the same order, so their
    // number is the index of the next one to read. Whoever changes either list must keep this.
    const auto taken =
        std::count_if(taken_.begin(), taken_.end(), [](const LogBatch& batch) { return batch.file; });
    const auto& files = files_.list();
    while (files.size() > static_cast<size_t>(taken)) {
        const SpoolFile& file = *std::next(files.begin(), taken);
        // Nothing may be appended to it any more: the batch in memory wouldn't have those records,
        // and remove() would delete them with the file.
        if (&file == newest_) newest_ = nullptr;
        if (auto records = read_spool_file(file.path.c_str()))
            return &taken_.emplace_back(LogBatch{.records = std::move(*records),
                                                 .since = Clock::now(),
                                                 .file = &file,
                                                 .first_id = file.label,
                                                 .course = {first_step_}});
        // Doesn't go on to the chunks, whose records are newer than the file's.
        if (is_passing_shortage(errno)) return nullptr;
        events().message(11009, file.path.c_str(), strerror(errno));
        counts_.erase(&file);
        files_.leave(file);
    }
    Chunk chunk;
    if (!take_chunk(chunk)) return nullptr;
    return &taken_.emplace_back(
        LogBatch{.records = std::move(chunk.records), .since = chunk.since, .course = {first_step_}});
}

void LogQueue::set_first_id(LogBatch& batch, uint64_t id) {
    if (std::exchange(batch.first_id, id) == id) return;
    // The label lets a later run know the id, as take() reads it back.
    if (batch.file) files_.set_label(*batch.file, id);
}

// Compares addresses: the callers must pass an element of taken_, not a copy, since they use the
// result unchecked.
LogQueue::Place LogQueue::find(const LogBatch& batch) {
    return std::find_if(taken_.begin(), taken_.end(), [&](const LogBatch& one) { return &one == &batch; });
}

// The counts go first, as their key is the file's address. `batch` is gone afterwards.
void LogQueue::remove(const LogBatch& batch) {
    if (batch.file) {
        counts_.erase(batch.file);
        files_.remove(*batch.file);
    }
    const Place place = find(batch);
    reuse(place->records);
    taken_.erase(place);
}

// The course is forgotten, so the batch starts at first_step_ when its turn comes again. Without a
// file, its records join the newest chunk.
void LogQueue::postpone(const LogBatch& batch) {
    if (batch.file)
        files_.reorder(*batch.file, nullptr);
    else
        put(batch.records, false);
    taken_.erase(find(batch));
}

void LogQueue::split(const LogBatch& batch) {
    const std::string_view records = batch.records;
    std::string_view rest = records;
    // Five records become two and three. A single one would leave the first part empty, so there
    // must be at least two.
    for (size_t first = count_spool_records(records) / 2; first > 0; first--) next_spool_record(rest);
    replace(batch, {records.substr(0, records.size() - rest.size()), rest}, {Step::alone});
}

// With batches of these records, which are all that is left of it.
void LogQueue::replace(const LogBatch& batch, const std::vector<std::string_view>& parts, Course course) {
    const Place place = find(batch);
    const SpoolFile* file = batch.file;
    const auto& files = files_.list();
    // The place behind the old file is found before it is split, and the new files end there: with
    // two parts, the first is two steps back.
    const auto behind =
        std::find_if(files.rbegin(), files.rend(), [file](auto& one) { return &one == file; }).base();
    // On a full disk, memory is better than no progress. There will be room for them, and soon.
    const bool has_files = file && files_.split(*file, {parts.begin(), parts.end()});
    auto part_file = has_files ? std::prev(behind, parts.size()) : behind;
    for (const std::string_view part : parts)
        taken_.insert(place, LogBatch{.records = std::string(part),
                                      .since = batch.since,
                                      .file = has_files ? &*part_file++ : nullptr,
                                      .course = course});
    if (file) counts_.erase(file);
    if (file && !has_files) files_.remove(*file);
    // Last, since the parts may be views into this batch's records.
    taken_.erase(place);
}

// ---- files ----------------------------------------------------------------------------------------------

bool LogQueue::has_files() {
    return files_.claim() && !files_.list().empty();
}

// While batches leave within a second and memory isn't full, tidy() writes no files.
bool LogQueue::is_due(Clock::time_point now) {
    for (const LogBatch& batch : taken_)
        if (!batch.file && now - batch.since > longest_in_memory) return true;
    const std::lock_guard guard(lock_);
    return is_full_ || (!chunks_.empty() && now - chunks_.front().since > longest_in_memory);
}

static const char* reason_of(int error) {
    return error == EWOULDBLOCK ? "another process uses the files of this application" : strerror(error);
}

void LogQueue::tidy() {
    const auto now = Clock::now();
    if (now >= next_report_) tell_losses();
    if (now >= next_return_) {
        next_return_ = now + return_period;
        give_back_memory();
    }
    if (now < next_try_ || !is_due(now)) return;
    if (write_all()) {
        is_told_ = false;
    } else {
        // One message for a row of failures; a success allows the next.
        if (!std::exchange(is_told_, true)) events().message(11003, reason_of(errno));
        next_try_ = now + retry_time;
    }
}

// In their order. False, with errno set, when one can't be written: then it stays in memory, like all behind
// it.
bool LogQueue::write_all() {
    size_t older = 0;
    for (LogBatch& batch : taken_) {
        if (!batch.file) {
            batch.file = files_.add(batch.records, batch.first_id);
            if (!batch.file) return false;
            // A new file comes last but must stand where its batch does. With A in a file, B in
            // memory and C in a file not yet taken, B is added behind C and moved before it, to
            // index 1.
            if (const auto next = std::next(files_.list().begin(), older); &*next != batch.file)
                files_.reorder(*batch.file, &*next);
        }
        older++;
    }
    // Each chunk is taken out first, so that the lock isn't held during the writing and records
    // can still be added.
    for (Chunk chunk; take_chunk(chunk);) {
        if (write(chunk)) {
            reuse(chunk.records);
            continue;
        }
        // put_back() might change errno, which the callers read.
        const int error = errno;
        put_back(std::move(chunk));
        errno = error;
        return false;
    }
    return true;
}

// While few records come and the database is away, they all go to one file.
bool LogQueue::write(const Chunk& chunk) {
    // Chunks of 30 records share a file up to 990; the next would make 1020 and starts a new one.
    if (newest_ && fits(counts_[newest_] + chunk.count, newest_->size + chunk.records.size())) {
        if (!files_.append(*newest_, chunk.records)) return false;
    } else {
        newest_ = files_.add(chunk.records);
        if (!newest_) return false;
    }
    counts_[newest_] += chunk.count;
    return true;
}

void LogQueue::save() {
    if (!write_all()) {
        // Copied before the counting below can change errno.
        const std::string reason = reason_of(errno);
        size_t lost = 0;
        for (const LogBatch& batch : taken_)
            if (!batch.file) lost += count_spool_records(batch.records);
        for (Chunk chunk; take_chunk(chunk);) lost += chunk.count;
        events().message(11004, lost, reason.c_str());
    }
    tell_losses();
}

// ---- losses ---------------------------------------------------------------------------------------------

void LogQueue::lose(Loss why, size_t records) {
    // The first loss waits a second for others to be summed with it, but doesn't shorten a running
    // period: after a report at second 1, one at second 10 is told at 61.
    if (std::accumulate(lost_.begin(), lost_.end(), size_t{0}) == 0)
        next_report_ = std::max(next_report_, Clock::now() + report_delay);
    lost_[why] += records;
}

void LogQueue::tell_losses() {
    // In the order of Loss, whose values index lost_ and these texts alike.
    static constexpr const char* texts[] = {
        "memory is full, and files take too long or can't be written",
        "more of them waited for the database than the option log-queue-size allows",
        "they waited for the database for longer than the option log-queue-exp-time allows",
        "the option db_storage has been switched off while they waited for the database",
    };
    {
        const std::lock_guard guard(lock_);
        lost_[no_memory] += std::exchange(overflow_, 0);
    }
    for (size_t why = 0; why < lost_.size(); why++) {
        if (lost_[why] == 0) continue;
        events().message(11004, std::exchange(lost_[why], 0), texts[why]);
        next_report_ = Clock::now() + report_period;
    }
}

// One batch per call, with its file; false when there is none to take.
bool LogQueue::discard() {
    const LogBatch* batch = taken_.empty() ? take() : &taken_.front();
    if (!batch) return false;
    lose(switched_off, count_spool_records(batch->records));
    remove(*batch);
    return true;
}

// ---- limits ---------------------------------------------------------------------------------------------

size_t LogQueue::count(const SpoolFile& file) {
    if (const auto known = counts_.find(&file); known != counts_.end()) return known->second;
    const auto records = read_spool_file(file.path.c_str());
    // A file that can't be read counts as empty for now, and is tried again next time.
    return records ? counts_[&file] = count_spool_records(*records) : 0;
}

size_t LogQueue::total() {
    size_t records = 0;
    for (const SpoolFile& file : files_.list()) records += count(file);
    // Those with a file were counted in the list above.
    for (const LogBatch& batch : taken_)
        if (!batch.file) records += count_spool_records(batch.records);
    const std::lock_guard guard(lock_);
    for (const Chunk& chunk : chunks_) records += chunk.count;
    return records;
}

void LogQueue::limit(unsigned long most, unsigned long seconds) {
    const size_t all = most ? total() : 0;
    size_t excess = all > most ? all - most : 0;
    // Zero switches a limit off. The comparison keeps the unsigned difference from wrapping
    // around.
    const unsigned long now = std::time(nullptr), oldest = seconds && now > seconds ? now - seconds : 0;
    while (excess || oldest) {
        const Place found = std::find_if(taken_.begin(), taken_.end(),
                                         [](const LogBatch& batch) { return !batch.is_sending; });
        const LogBatch* batch = found == taken_.end() ? take() : &*found;
        // Goes on to the next batch only if this one went whole; a record that stays means that
        // the newer ones may stay too.
        if (!batch || !drop_oldest(*batch, excess, oldest)) return;
    }
}

// Whether the whole batch went.
bool LogQueue::drop_oldest(const LogBatch& batch, size_t& excess, unsigned long oldest) {
    std::string_view rest = batch.records, kept = rest;
    size_t surplus = 0, aged = 0;
    Record record;
    bool is_left = next_record(rest, record);
    for (; is_left && (excess || record.time < oldest); is_left = next_record(rest, record)) {
        // Surplus is used up before age counts. `kept` trails one record behind `rest`, which has
        // already passed the record being judged.
        excess ? (excess--, surplus++) : aged++;
        kept = rest;
    }
    // One in doubt goes as a whole, as its first record tells of the others.
    if (is_left && (kept.size() == batch.records.size() || batch.first_id)) return false;
    lose(too_many, surplus);
    lose(too_old, aged);
    // Either way `batch` no longer exists after this. What is left keeps its course.
    is_left ? replace(batch, {kept}, batch.course) : remove(batch);
    return !is_left;
}
