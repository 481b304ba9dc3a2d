#include "server/log_database/log_queue.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <iterator>

#include "foundation/containers/spool_file.h"
#include "server/events.h"

namespace {

constexpr size_t records_per_file = 1000, bytes_per_file = 4'000'000;
constexpr size_t usual_memory = 4'000'000, most_memory = 64'000'000;
constexpr size_t smallest_reused = 100'000, largest_reused = 1'000'000, most_reused = 16;
constexpr auto longest_in_memory = std::chrono::seconds(1), retry_time = std::chrono::seconds(1);

bool fits(size_t records, size_t bytes) {
    return records <= records_per_file && bytes <= bytes_per_file;
}

std::string_view bytes_of(const unsigned long& time) {
    return {reinterpret_cast<const char*>(&time), sizeof time};
}

}  // namespace

LogQueue::LogQueue(std::string name) : files_(std::move(name)) {}

// ---- the newest records, in memory ----------------------------------------------------------------------

bool LogQueue::add(std::string_view packed_record) {
    const bool must_wake =
        !fits(fresh_.count + 1, fresh_.records.size() + packed_record.size()) && publish();
    if (fresh_.count == 0) fresh_time_ = std::time(nullptr);
    append_spool_record(fresh_.records, {bytes_of(fresh_time_), packed_record});
    fresh_.count++;
    return must_wake;
}

bool LogQueue::publish() {
    if (fresh_.count == 0) return false;
    const std::lock_guard guard(lock_);
    if (chunks_.empty() ||
        !fits(chunks_.back().count + fresh_.count, chunks_.back().records.size() + fresh_.records.size())) {
        chunks_.push_back({"", 0, Clock::now()});
        if (!used_memory_.empty()) {
            chunks_.back().records = std::move(used_memory_.back());
            used_memory_.pop_back();
        }
    }
    chunks_.back().records += fresh_.records;
    chunks_.back().count += fresh_.count;
    size_ += fresh_.records.size();
    if (fresh_.records.capacity() > largest_reused) fresh_.records = {};
    fresh_.records.clear();
    fresh_.count = 0;
    while (size_ > most_memory && chunks_.size() > 1) {
        lost_ += chunks_.front().count;
        size_ -= chunks_.front().records.size();
        chunks_.pop_front();
    }
    const bool fills = size_ > usual_memory && !std::exchange(is_full_, true);
    return std::exchange(is_waited_for_, false) || fills;
}

bool LogQueue::next_record(std::string_view& rest, Record& record) {
    while (const auto found = next_spool_record(rest)) {
        if (found->size() < sizeof record.time) continue;
        memcpy(&record.time, found->data(), sizeof record.time);
        record.packed = found->substr(sizeof record.time);
        return true;
    }
    return false;
}

bool LogQueue::take_chunk(Chunk& chunk) {
    const std::lock_guard guard(lock_);
    is_waited_for_ = chunks_.empty();
    if (is_waited_for_) return false;
    chunk = std::move(chunks_.front());
    chunks_.pop_front();
    size_ -= chunk.records.size();
    is_full_ = size_ > usual_memory;
    return true;
}

// New memory costs the listener's thread more than all else here.
void LogQueue::reuse(std::string& records) {
    if (records.capacity() < smallest_reused || records.capacity() > largest_reused) return;
    records.clear();
    const std::lock_guard guard(lock_);
    if (used_memory_.size() < most_reused) used_memory_.push_back(std::move(records));
}

void LogQueue::put_back(Chunk chunk) {
    const std::lock_guard guard(lock_);
    size_ += chunk.records.size();
    chunks_.push_front(std::move(chunk));
}

// ---- batches --------------------------------------------------------------------------------------------

std::vector<LogBatch*> LogQueue::next(size_t bytes) {
    release();
    std::vector<LogBatch*> batches;
    size_t sum = 0;
    const auto add = [&](LogBatch& batch) {
        sum += batch.file ? batch.file->size : batch.records.size();
        if (!batches.empty() && sum > bytes) return false;
        batch.is_sending = true;
        batches.push_back(&batch);
        return sum < bytes;
    };
    for (LogBatch& batch : taken_)
        if (!batch.is_aside && !add(batch)) return batches;
    while (LogBatch* batch = take())
        if (!add(*batch)) break;
    return batches;
}

void LogQueue::release() {
    for (LogBatch& batch : taken_) batch.is_sending = false;
}

LogBatch* LogQueue::take() {
    files_.claim();
    const auto taken =
        std::count_if(taken_.begin(), taken_.end(), [](const LogBatch& batch) { return batch.file; });
    const auto& files = files_.list();
    if (files.size() > static_cast<size_t>(taken)) {
        const SpoolFile& file = *std::next(files.begin(), taken);
        if (&file == newest_) newest_ = nullptr;
        return &taken_.emplace_back(
            LogBatch{.records = "", .since = {}, .file = &file, .first_id = file.label});
    }
    Chunk chunk;
    if (!take_chunk(chunk)) return nullptr;
    return &taken_.emplace_back(LogBatch{.records = std::move(chunk.records), .since = chunk.since});
}

std::string LogQueue::records_of(const LogBatch& batch) const {
    return batch.file ? read_spool_file(batch.file->path.c_str()).value_or("") : batch.records;
}

void LogQueue::set_first_id(LogBatch& batch, uint64_t id) {
    if (std::exchange(batch.first_id, id) == id) return;
    if (batch.file) files_.set_label(*batch.file, id);
}

LogQueue::Place LogQueue::find(const LogBatch& batch) {
    return std::find_if(taken_.begin(), taken_.end(), [&](const LogBatch& one) { return &one == &batch; });
}

void LogQueue::remove(const LogBatch& batch) {
    if (batch.file) {
        counts_.erase(batch.file);
        files_.remove(*batch.file);
    }
    const Place place = find(batch);
    reuse(place->records);
    taken_.erase(place);
}

// Half of the records, and the others.
static std::array<std::string_view, 2> halves(std::string_view records) {
    LogQueue::Record record;
    size_t count = 0;
    for (std::string_view rest = records; LogQueue::next_record(rest, record);) count++;
    std::string_view rest = records;
    for (size_t i = 0; i < count / 2; i++) LogQueue::next_record(rest, record);
    return {records.substr(0, records.size() - rest.size()), rest};
}

bool LogQueue::split(const LogBatch& batch) {
    const std::string records = records_of(batch);
    const auto [first, second] = halves(records);
    if (first.empty()) return false;
    replace(batch, {first, second});
    return true;
}

// With batches of these records, which are all that is left of it.
void LogQueue::replace(const LogBatch& batch, const std::vector<std::string_view>& parts) {
    const Place place = find(batch);
    const SpoolFile* file = batch.file;
    const auto& files = files_.list();
    const auto behind =
        std::find_if(files.rbegin(), files.rend(), [file](auto& one) { return &one == file; }).base();
    // On a full disk, memory is better than no progress.
    const bool has_files = file && files_.split(*file, {parts.begin(), parts.end()});
    auto part_file = has_files ? std::prev(behind, parts.size()) : behind;
    for (const std::string_view part : parts) {
        LogBatch& made = *taken_.insert(place, LogBatch{.records = "", .since = batch.since});
        if (has_files)
            made.file = &*part_file++;
        else
            made.records = part;
        made.stays_in_memory = batch.stays_in_memory || (file && !has_files);
    }
    if (file) counts_.erase(file);
    if (file && !has_files) files_.remove(*file);
    taken_.erase(place);
}

void LogQueue::bring_back() {
    for (LogBatch& batch : taken_) batch.is_aside = false;
}

bool LogQueue::is_any_taken() const {
    return !taken_.empty();
}

// ---- files ----------------------------------------------------------------------------------------------

bool LogQueue::is_due(Clock::time_point now) {
    for (const LogBatch& batch : taken_)
        if (!batch.file && !batch.stays_in_memory && now - batch.since > longest_in_memory) return true;
    const std::lock_guard guard(lock_);
    return is_full_ || (!chunks_.empty() && now - chunks_.front().since > longest_in_memory);
}

static const char* reason_of(int error) {
    return error == EWOULDBLOCK ? "another process uses the files of this application" : strerror(error);
}

void LogQueue::tidy() {
    const auto now = Clock::now();
    if (now < next_try_ || !is_due(now)) return;
    if (write_all(false)) {
        is_told_ = false;
    } else {
        if (!std::exchange(is_told_, true)) events().message(11003, reason_of(errno));
        next_try_ = now + retry_time;
    }
    tell_losses();
}

// In their order. False, with errno set, when one can't be written: then it stays in memory, like all behind
// it.
bool LogQueue::write_all(bool is_end) {
    for (LogBatch& batch : taken_) {
        if (batch.file || (batch.stays_in_memory && !is_end)) continue;
        batch.file = files_.add(batch.records, batch.first_id);
        if (!batch.file) return false;
        reuse(batch.records);
        batch.records.clear();
    }
    for (Chunk chunk; take_chunk(chunk);) {
        if (write(chunk)) {
            reuse(chunk.records);
            continue;
        }
        const int error = errno;
        put_back(std::move(chunk));
        errno = error;
        return false;
    }
    return true;
}

// While few records come and the database is away, they all go to one file.
bool LogQueue::write(const Chunk& chunk) {
    if (newest_ && fits(counts_[newest_] + chunk.count, newest_->size + chunk.records.size())) {
        if (!files_.append(*newest_, chunk.records)) return false;
    } else {
        newest_ = files_.add(chunk.records);
        if (!newest_) return false;
    }
    counts_[newest_] += chunk.count;
    return true;
}

void LogQueue::tell_losses() {
    size_t lost;
    {
        const std::lock_guard guard(lock_);
        lost = std::exchange(lost_, 0);
    }
    if (lost) events().message(11004, lost, "memory is full, and files take too long or can't be written");
}

void LogQueue::save() {
    if (write_all(true)) return;
    const std::string reason = reason_of(errno);
    size_t lost = 0;
    for (const LogBatch& batch : taken_)
        if (!batch.file) lost += count(batch);
    for (Chunk chunk; take_chunk(chunk);) lost += chunk.count;
    events().message(11004, lost, reason.c_str());
}

void LogQueue::discard() {
    for (Chunk chunk; take_chunk(chunk);) continue;
    taken_.clear();
    counts_.clear();
    newest_ = nullptr;
    while (!files_.list().empty()) files_.remove(files_.list().front());
}

// ---- limits ---------------------------------------------------------------------------------------------

size_t LogQueue::count(const LogBatch& batch) {
    if (batch.file) return count(*batch.file);
    std::string_view rest = batch.records;
    size_t count = 0;
    for (Record record; next_record(rest, record);) count++;
    return count;
}
size_t LogQueue::count(const SpoolFile& file) {
    const auto [known, is_new] = counts_.try_emplace(&file);
    if (is_new) known->second = count_spool_records(read_spool_file(file.path.c_str()).value_or(""));
    return known->second;
}

size_t LogQueue::total() {
    size_t records = 0;
    for (const SpoolFile& file : files_.list()) records += count(file);
    for (const LogBatch& batch : taken_)
        if (!batch.file) records += count(batch);
    const std::lock_guard guard(lock_);
    for (const Chunk& chunk : chunks_) records += chunk.count;
    return records;
}

void LogQueue::limit(unsigned long most, unsigned long seconds) {
    const size_t all = most ? total() : 0;
    size_t excess = all > most ? all - most : 0;
    const unsigned long now = std::time(nullptr), oldest = seconds && now > seconds ? now - seconds : 0;
    while (excess || oldest) {
        const Place found = std::find_if(taken_.begin(), taken_.end(),
                                         [](const LogBatch& batch) { return !batch.is_sending; });
        const LogBatch* batch = found == taken_.end() ? take() : &*found;
        if (!batch || !drop_oldest(*batch, excess, oldest)) return;
    }
}

// Whether the whole batch went.
bool LogQueue::drop_oldest(const LogBatch& batch, size_t& excess, unsigned long oldest) {
    const std::string records = records_of(batch);
    std::string_view rest = records, kept = rest;
    Record record;
    bool is_left = next_record(rest, record);
    for (; is_left && (excess || record.time < oldest); is_left = next_record(rest, record)) {
        if (excess) excess--;
        kept = rest;
    }
    if (!is_left)
        remove(batch);
    else if (kept.size() < records.size() && !batch.first_id)  // else the first record tells of the others
        replace(batch, {kept});
    return !is_left;
}
