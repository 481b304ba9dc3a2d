// Records on their way to the thread that writes or sends them, in the form of a spool file. Who adds one
// never waits: when there is no more room it is counted, and a record that tells the count stands for those
// missing.
#pragma once

#include <cstddef>
#include <mutex>
#include <string>
#include <string_view>

#include "logging/log_record.h"

namespace quorvane {

class WaitingRecords {
public:
    static constexpr size_t many = 1 << 20;  // bytes

    // True when the thread may be asleep and should look: nothing waited before, or again so many bytes more.
    bool add(std::string_view packed);
    std::string take();   // all of them
    size_t size() const;  // bytes

private:
    static constexpr size_t most = 8 << 20;  // bytes

    mutable std::mutex lock_;
    std::string records_;
    size_t lost_ = 0;  // since there was no more room
    std::string first_lost_;
};

// Makes the record, a neighbour of lost ones, tell how many they were.
void log_make_loss_note(TLogMessage& record, size_t lost, const char* reason);
void append_loss_note(std::string& records, std::string_view packed_neighbour, size_t lost,
                      const char* reason);

}  // namespace quorvane
