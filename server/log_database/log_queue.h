// The log records that wait for the database: the newest in memory, older ones in files, and in front the
// batches that are being sent. The files outlive the process: the next one with their name sends them first.
#pragma once

#include <array>
#include <chrono>
#include <deque>
#include <list>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "foundation/containers/spool_files.h"
#include "server/log_database/course.h"

// Records that are sent together. It stays at its address until it is removed, split or postponed.
struct LogBatch {
    std::string records;  // as in a spool file
    std::chrono::steady_clock::time_point since;
    const SpoolFile* file = nullptr;  // which has them, too
    // Its commit was sent, and may have come true: the ID that its first record then has, and all others with
    // it.
    uint64_t first_id = 0;
    Course course;
    bool is_sending = false;  // the limits don't touch it
};

class LogQueue {
public:
    // The name of its files may lead to a folder. `first`: with which step its batches begin.
    explicit LogQueue(std::string name, Step first = Step::together);

    // The listener's thread. What it adds is surely in the queue once it has published it. True when the
    // writer must be woken.
    void add(std::string_view packed_record);
    bool publish();

    // All else belongs to the writer's thread.

    // The oldest batch, and those behind it that may go together with it, as long as all have no more than so
    // many bytes. None when none waits: then the writer may sleep. The limits don't touch them until the next
    // call or release(). `overtakes`: passes over those that have to go alone, unless they are too many.
    std::vector<LogBatch*> next(size_t bytes = 0, bool overtakes = false);
    void release();
    void set_first_id(LogBatch& batch, uint64_t id);
    void remove(const LogBatch& batch);
    void split(const LogBatch& batch);  // of several records; two halves take its place, and go alone

    // As the newest, with their own times. `to_file`: at once if there is room, as they come from one.
    void put(const std::string& records, bool to_file);
    void postpone(const LogBatch& batch);  // behind all others

    // Moves to files what has waited for a second, or all when it is too much for memory, and tells what was
    // lost. To be called several times a second.
    void tidy();
    // Drops the oldest records above a number, and those older than some seconds; 0: no limit.
    void limit(unsigned long most, unsigned long seconds);
    void save();     // all to files, at the end
    bool discard();  // the oldest batch, which is counted as lost; false: none is left

    bool has_files();  // of earlier runs, too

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
    enum Loss { no_memory, too_many, too_old, switched_off, reasons };

    void hand_over();
    void append(const std::string& records, size_t count);
    LogBatch* take();
    void claim_files();
    bool take_chunk(Chunk& chunk);
    void put_back(Chunk chunk);
    void reuse(std::string& records);
    void keep(std::string& memory);
    void give_back_memory();
    Place find(const LogBatch& batch);
    void replace(const LogBatch& batch, const std::vector<std::string_view>& parts, Course course);

    bool is_due(Clock::time_point now);
    bool write_all();
    bool write(const Chunk& chunk);
    void lose(Loss why, size_t records);
    void tell_losses();

    size_t count(const SpoolFile& file);
    size_t total();
    bool drop_oldest(const LogBatch& batch, size_t& excess, unsigned long oldest);

    const Step first_step_;

    // The listener's, so that it needs neither a lock nor cold memory for each record.
    Chunk fresh_;
    unsigned long fresh_time_ = 0;
    bool must_wake_ = false;

    SpoolFiles files_;
    std::list<LogBatch> taken_;  // older than all else; those with files have the first ones of the list
    const SpoolFile* newest_ = nullptr;                    // has room for more, and isn't taken
    std::unordered_map<const SpoolFile*, size_t> counts_;  // records, as far as known
    Clock::time_point next_try_;                           // to write a file, after one couldn't be written
    bool is_told_ = false;
    int claim_error_ = 0;
    std::array<size_t, reasons> lost_{};  // records, not told yet
    Clock::time_point next_report_;       // when they may be
    Clock::time_point next_return_;       // of memory

    std::mutex lock_;  // for what follows
    std::deque<Chunk> chunks_;
    std::vector<std::string> used_memory_;  // empty, for new chunks
    size_t size_ = 0;                       // bytes
    size_t overflow_ = 0;                   // records, lost since there was no more memory
    bool is_waited_for_ = false;
    bool is_full_ = false;
};
