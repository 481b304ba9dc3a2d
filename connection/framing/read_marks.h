// Of the messages that this end sends, those that the peer's program hasn't said to have read. Behind some of
// them stands a mark, a numbered question that the peer answers once it has come to it.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace quorvane {

class ReadMarks {
public:
    void sent(size_t bytes) {  // a message
        ++sent_;
        unmarked_ += bytes;
    }
    size_t unmarked() const { return unmarked_; }  // bytes behind the last mark
    void marked(unsigned number) {                 // all that was sent
        unmarked_ = 0;
        marks_.push_back({number, sent_});
    }
    void answered(unsigned number) {
        const auto mark = std::ranges::find(marks_, number, &Mark::number);
        if (mark == marks_.end()) return;
        read_ = mark->sent;
        marks_.erase(marks_.begin(), mark + 1);
    }
    size_t unread() const { return static_cast<size_t>(sent_ - read_); }

private:
    struct Mark {
        unsigned number;
        uint64_t sent;  // messages before it
    };
    std::vector<Mark> marks_;  // without an answer, the oldest first
    uint64_t sent_ = 0, read_ = 0;
    size_t unmarked_ = 0;
};

}  // namespace quorvane
