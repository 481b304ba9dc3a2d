// The newest of the waiting log records, in memory, on their way from the listener's thread to the writer's.
#pragma once

#include <chrono>
#include <deque>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

class NewestRecords {
public:
    using Clock = std::chrono::steady_clock;
    struct Chunk {
        std::string records;  // as in a spool file
        size_t count = 0;
        Clock::time_point since;
    };
    static bool fit(size_t records, size_t bytes);  // into one chunk, or one file
    static constexpr auto longest_in_memory = std::chrono::seconds(1);

    // The listener's thread. What it adds is surely there once it has published it. True when the writer must
    // be woken.
    void add(std::string_view packed_record);
    bool publish();
    bool are_many();  // half of what there is memory for

    // All else belongs to the writer's thread.
    void put(const std::string& records);  // with their own times
    bool take(Chunk& chunk);               // the oldest; false, and the writer may sleep: there is none
    void put_back(Chunk chunk);
    void reuse(std::string& memory);  // of a chunk that was taken
    void give_back_memory();          // some of what wasn't needed again

    bool are_due(Clock::time_point now);  // in files, as they are old or many
    size_t count();
    size_t take_losses();  // how many records went since there was no more memory

private:
    void hand_over();
    void append(const std::string& records, size_t count);
    void keep(std::string& memory);

    // The listener's, so that it needs neither a lock nor cold memory for each record.
    Chunk fresh_;
    unsigned long fresh_time_ = 0;
    bool must_wake_ = false;

    std::mutex lock_;  // for what follows
    std::deque<Chunk> chunks_;
    std::vector<std::string> used_memory_;  // empty, for new chunks
    size_t size_ = 0;                       // bytes
    size_t losses_ = 0;                     // records
    bool is_waited_for_ = false;
    bool is_full_ = false;
};
