// The log records that wait for the database: the newest in memory, older ones in files, and in front the
// batches that are being sent. The files outlive the process: the next one with their name sends them first.
#pragma once

#include <chrono>
#include <deque>
#include <list>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "foundation/containers/spool_files.h"

// Records that are sent together. It stays at its address until it is removed or split.
struct LogBatch {
    std::string records;  // as in a spool file; empty while `file` has them
    std::chrono::steady_clock::time_point since;
    const SpoolFile* file = nullptr;
    uint64_t first_id = 0;  // under which its first record may be stored, and all others with it; 0: none is

    int losses = 0;                // connections that ended over it
    bool is_sending = false;       // the limits don't touch it
    bool is_aside = false;         // refused alone: others go first
    bool is_suspect = false;       // the database takes others, but not this record
    bool stays_in_memory = false;  // until the end, behind the files that it belongs before
    bool is_plain = false;         // goes without the bytes that a database may not know
};

class LogQueue {
public:
    explicit LogQueue(std::string name);  // of its files; it may lead to a folder

    // The listener's thread. What it adds is in the queue once it has published it. True when the writer must
    // be woken.
    bool add(std::string_view packed_record);
    bool publish();

    // All else belongs to the writer's thread.

    // The oldest batch that isn't aside, and those behind it as long as all have no more than so many bytes.
    // None when none waits: then the writer may sleep. The limits don't touch them until the next call or
    // release().
    std::vector<LogBatch*> next(size_t bytes = 0);
    void release();
    std::string records_of(const LogBatch& batch) const;
    void set_first_id(LogBatch& batch, uint64_t id);
    void remove(const LogBatch& batch);
    bool split(const LogBatch& batch);  // two halves take its place; false for a single record

    void bring_back();          // those aside are the next again
    bool is_any_taken() const;  // by next(), and not removed

    // Moves to files what has waited for a second, or all when it is too much for memory. To be called
    // several times a second.
    void tidy();
    // Drops the oldest records above a number, and those older than some seconds; 0: no limit.
    void limit(unsigned long most, unsigned long seconds);
    void save();     // all to files, at the end
    void discard();  // all, files too

    // A record in a batch: when it came, and the packed record.
    struct Record {
        unsigned long time;
        std::string_view packed;
    };
    static bool next_record(std::string_view& rest, Record& record);  // takes it off; false at the end

private:
    using Clock = std::chrono::steady_clock;
    using Place = std::list<LogBatch>::iterator;
    struct Chunk {
        std::string records;
        size_t count = 0;
        Clock::time_point since;
    };

    LogBatch* take();
    bool take_chunk(Chunk& chunk);
    void put_back(Chunk chunk);
    void reuse(std::string& records);
    Place find(const LogBatch& batch);
    void replace(const LogBatch& batch, const std::vector<std::string_view>& parts);

    bool is_due(Clock::time_point now);
    bool write_all(bool is_end);
    bool write(const Chunk& chunk);
    void tell_losses();

    size_t count(const LogBatch& batch);
    size_t count(const SpoolFile& file);
    size_t total();
    bool drop_oldest(const LogBatch& batch, size_t& excess, unsigned long oldest);

    // The listener's, so that it needs neither a lock nor cold memory for each record.
    Chunk fresh_;
    unsigned long fresh_time_ = 0;

    SpoolFiles files_;
    std::list<LogBatch> taken_;  // older than all else; those with files have the first ones of the list
    const SpoolFile* newest_ = nullptr;                    // has room for more, and isn't taken
    std::unordered_map<const SpoolFile*, size_t> counts_;  // records, as far as known
    Clock::time_point next_try_;                           // to write a file, after one couldn't be written
    bool is_told_ = false;

    std::mutex lock_;  // for what follows
    std::deque<Chunk> chunks_;
    std::vector<std::string> used_memory_;  // empty, for new chunks
    size_t size_ = 0;                       // bytes
    size_t lost_ = 0;                       // records, not told yet
    bool is_waited_for_ = false;
    bool is_full_ = false;
};
