/*
 * Collects packed records in pieces without a lock, joins the pieces into chunks the size of a
 * spool file under the lock, and lets the writer take the chunks from the front. The listener's
 * side decides when the writer has to be woken: when it has found nothing, or when memory passes
 * its usual size. Above the upper limit the oldest chunks are dropped and counted. The strings of
 * used chunks go round, so that new ones seldom need an allocation.
 */
#include "server/log_database/queue/newest_records.h"

#include <ctime>
#include <utility>

#include "foundation/containers/spool_file.h"

using quorvane::append_spool_record;
using quorvane::count_spool_records;

namespace {

constexpr size_t records_per_file = 1000, bytes_per_file = 4'000'000;
constexpr size_t usual_memory = 4'000'000, most_memory = 64'000'000;
constexpr size_t usual_chunk = 300'000, largest_reused = 2 * usual_chunk;  // bytes
constexpr size_t usually_kept = 50;  // chunks; as many come while the writer is busy with one transaction
// 64,000,000 / 300,000 = 213 strings.
constexpr size_t most_kept = most_memory / usual_chunk;
constexpr size_t records_per_piece = 100, bytes_per_piece = 30'000;  // fill chunks, from the nearest cache

// The view points to the caller's variable and must not outlive it. The bytes are those of this
// machine, in its order and size of long.
std::string_view bytes_of(const unsigned long& time) {
    return {reinterpret_cast<const char*>(&time), sizeof time};
}

}  // namespace

// Both limits are inclusive: 1000 records fit, 1001 don't.
bool NewestRecords::fit(size_t records, size_t bytes) {
    return records <= records_per_file && bytes <= bytes_per_file;
}

// ---- the way in -----------------------------------------------------------------------------------------

void NewestRecords::add(std::string_view packed_record) {
    // The clock is read once for a piece, so up to 100 records share the time of the first.
    if (fresh_.count == 0) fresh_time_ = std::time(nullptr);
    append_spool_record(fresh_.records, {bytes_of(fresh_time_), packed_record});
    if (++fresh_.count == records_per_piece || fresh_.records.size() > bytes_per_piece) hand_over();
}

void NewestRecords::hand_over() {
    const std::lock_guard guard(lock_);
    append(fresh_.records, fresh_.count);
    if (fresh_.records.capacity() > largest_reused) fresh_.records = {};
    fresh_.records.clear();
    fresh_.count = 0;
    // Only the step over the limit wakes the writer, not each piece above it; take() sets the flag
    // anew. must_wake_ keeps the result until publish(), as add() can't return it.
    if (size_ > usual_memory && !std::exchange(is_full_, true)) must_wake_ = true;
    if (std::exchange(is_waited_for_, false)) must_wake_ = true;
}

bool NewestRecords::publish() {
    if (fresh_.count > 0) hand_over();
    return std::exchange(must_wake_, false);
}

bool NewestRecords::are_many() {
    const std::lock_guard guard(lock_);
    return size_ > most_memory / 2;
}

void NewestRecords::put(const std::string& records) {
    // Counted before the lock is taken, so that the listener doesn't wait for it.
    const size_t count = count_spool_records(records);
    const std::lock_guard guard(lock_);
    append(records, count);
}

// Under the lock.
void NewestRecords::append(const std::string& records, size_t count) {
    // A piece is never divided: 950 records and 100 more would be 1050, so the 100 begin a new
    // chunk. One that is too large by itself gets its own.
    if (chunks_.empty() ||
        !fit(chunks_.back().count + count, chunks_.back().records.size() + records.size())) {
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
    // The last chunk stays even if it alone is above the limit, so the newest records aren't lost.
    // The size is subtracted before keep() empties the string.
    while (size_ > most_memory && chunks_.size() > 1) {
        losses_ += chunks_.front().count;
        size_ -= chunks_.front().records.size();
        keep(chunks_.front().records);
        chunks_.pop_front();
    }
}

// ---- the way out ----------------------------------------------------------------------------------------

bool NewestRecords::take(Chunk& chunk) {
    const std::lock_guard guard(lock_);
    // Set under the same lock as the check, so a piece handed over right after it is sure to wake
    // the writer.
    is_waited_for_ = chunks_.empty();
    if (is_waited_for_) return false;
    chunk = std::move(chunks_.front());
    chunks_.pop_front();
    size_ -= chunk.records.size();
    is_full_ = size_ > usual_memory;
    return true;
}

void NewestRecords::put_back(Chunk chunk) {
    const std::lock_guard guard(lock_);
    // The chunk keeps its `since`, so it is due again at once if it was before. The upper limit
    // isn't applied until the next append().
    size_ += chunk.records.size();
    chunks_.push_front(std::move(chunk));
}

bool NewestRecords::are_due(Clock::time_point now) {
    const std::lock_guard guard(lock_);
    return is_full_ || (!chunks_.empty() && now - chunks_.front().since > longest_in_memory);
}

size_t NewestRecords::count() {
    size_t records = 0;
    const std::lock_guard guard(lock_);
    // What the listener hasn't handed over yet isn't included.
    for (const Chunk& chunk : chunks_) records += chunk.count;
    return records;
}

size_t NewestRecords::take_losses() {
    const std::lock_guard guard(lock_);
    return std::exchange(losses_, 0);
}

// ---- memory ---------------------------------------------------------------------------------------------

void NewestRecords::reuse(std::string& memory) {
    const std::lock_guard guard(lock_);
    keep(memory);
}

// New memory costs the listener's thread more than all else here. Under the lock.
void NewestRecords::keep(std::string& memory) {
    // Strings that are too small would have to grow again, and very large ones would hold memory
    // for nothing. Those stay with the caller.
    if (memory.capacity() < usual_chunk || memory.capacity() > largest_reused) return;
    if (used_memory_.size() >= most_kept) return;
    memory.clear();
    used_memory_.push_back(std::move(memory));
}

void NewestRecords::give_back_memory() {
    // Declared before the guard, and therefore destroyed after it. One string goes per call, until
    // 50 are left.
    std::string memory;  // goes without the lock
    const std::lock_guard guard(lock_);
    if (used_memory_.size() <= usually_kept) return;
    memory.swap(used_memory_.back());
    used_memory_.pop_back();
}
