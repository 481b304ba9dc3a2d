// The log records that wait for the database: the newest in memory, older ones in files, and in front the
// batches that are being sent. The files outlive the process: the next one with their name sends them first.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <ctime>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "foundation/containers/spool_files.h"
#include "foundation/threads/seldom.h"
#include "server/log_database/course.h"
#include "server/log_database/queue/newest_records.h"

// By this row the tables tell whether a batch is there: its first record's, as it was sent.
struct FirstRow {
    uint64_t id = 0;     // 0: there is none
    time_t written = 0;  // 0: not known
    bool operator==(const FirstRow&) const = default;
};

// Records that are sent together. It stays at its address until it is removed, split or postponed.
struct LogBatch {
    std::string records;  // as in a spool file
    size_t count;         // of them
    std::chrono::steady_clock::time_point since;
    const quorvane::SpoolFile* file = nullptr;  // which has them, too
    FirstRow in_doubt = {};                     // its commit was sent, and may have come true
    Course course;
    bool is_sending = false;  // the limits don't touch it
};

class LogQueue {
public:
    // The name of its files may lead to a folder. `first`: with which step its batches begin.
    explicit LogQueue(std::string name, Step first = Step::together);

    // The listener's thread; see newest_records.h.
    void add(std::string_view packed_record) { newest_.add(packed_record); }
    bool publish() { return newest_.publish(); }
    // Whoever adds may wait for the writer.
    bool is_behind() { return filing_ != Filing::failed && newest_.are_many(); }

    // All else belongs to the writer's thread.

    // The oldest batch, and those behind it that may go together with it, as long as all have no more than so
    // many bytes. None when none waits: then the writer may sleep. The limits don't touch them until the next
    // call or release(). `overtakes`: passes over those that have to go alone, unless they are too many; when
    // no others wait, it is the second one's turn.
    std::vector<LogBatch*> next(size_t bytes = 0, bool overtakes = false);
    void release();
    void set_in_doubt(LogBatch& batch, FirstRow row);  // also for the next run; no row: it isn't any more
    void remove(const LogBatch& batch);
    void split(const LogBatch& batch);  // of several records; two halves take its place, and go alone

    // As the newest, with their own times. `to_file`: at once if there is room, as they come from one.
    void put(const std::string& records, bool to_file);
    void postpone(const LogBatch& batch);  // behind all others

    // Moves to files what has waited for a second, or all when it is too much for memory, and tells what was
    // lost. To be called several times a second. False: some are left, and the next call should follow once
    // the writer has seen to the database.
    bool tidy();
    // Drops the oldest records above a number, and those older than some seconds; 0: no limit. Where many
    // wait, it takes several calls, so that others aren't kept waiting; false: this wasn't the last one.
    bool limit(unsigned long most, unsigned long seconds);
    void save();     // all to files, at the end
    bool discard();  // the oldest batch, which is counted as lost; false: none is left

    bool has_files();  // of earlier runs, too

    // Any thread, when the process has to end without the writer's: how many records are in memory only. No
    // more of them go to files.
    size_t abandon();

    // A record in a batch: when it came, and the packed record.
    struct Record {
        unsigned long time;
        std::string_view packed;
    };
    static bool next_record(std::string_view& rest, Record& record);  // takes it off; false at the end

private:
    using Clock = std::chrono::steady_clock;
    using Chunk = NewestRecords::Chunk;
    using Place = std::list<LogBatch>::iterator;
    enum Loss { no_memory, too_many, too_old, switched_off, reasons };
    enum class Filing {  // how it went to move records to files
        done,
        unfinished,  // there was no time for all
        failed,      // errno tells why
    };
    struct Overdue;

    LogBatch* take();
    bool claim_files();
    size_t taken_files() const;
    void note_unsaved(size_t on_their_way = 0);
    Place find(const LogBatch& batch);
    void replace(const LogBatch& batch, const std::vector<std::string_view>& parts, Course course);

    bool is_due(Clock::time_point now);
    Filing write_all(Clock::time_point end = Clock::time_point::max());
    bool write(const Chunk& chunk);
    std::optional<std::string> read(const quorvane::SpoolFile*& file);
    void mend(const quorvane::SpoolFile*& file, const std::string& records, const std::string& damage);
    bool look_through_files(Clock::time_point end);
    void lose(Loss why, size_t records);
    void tell_losses();

    size_t total();
    const LogBatch* oldest_at_rest();
    void drop(const LogBatch& batch, const Overdue& records);

    const Step first_step_;
    NewestRecords newest_;

    quorvane::SpoolFiles files_;
    std::list<LogBatch> taken_;  // older than all else; those with files have the first ones of the list
    const quorvane::SpoolFile* newest_file_ = nullptr;               // has room for more, and isn't taken
    std::unordered_map<const quorvane::SpoolFile*, size_t> counts_;  // records of the others, as far as known
    bool are_counts_known_ = false;
    int damaged_files_ = 0;                      // of earlier runs, likewise
    quorvane::Seldom damage_{100};               // is told for each file
    std::atomic<Filing> filing_ = Filing::done;  // the last time
    Clock::time_point next_try_;                 // after it failed
    quorvane::Seldom full_disk_;                 // which has room now and then, as the database takes records
    int claim_error_ = 0;
    std::atomic<size_t> unsaved_ = 0;  // records that were taken from memory, and are in no file
    std::atomic<bool> is_abandoned_ = false;
    std::array<size_t, reasons> lost_{};  // records, not told yet
    Clock::time_point next_report_;       // when they may be
    Clock::time_point next_look_;         // for what isn't urgent
};
