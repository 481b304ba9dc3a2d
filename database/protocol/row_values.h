// The values of rows as they travel, in batches and for bindings: texts with their zero bytes, one after the
// other, and from VERSION_NULL_INDICATORS on a byte before each: 1 for a NULL, 0 for others.
#pragma once

#include <cstdint>
#include <string_view>

namespace quorvane {

class RowValues {
public:
    RowValues(std::string_view bytes, bool has_indicators) : left_(bytes), has_indicators_(has_indicators) {}

    bool can_hold(uint64_t values) const { return values <= left_.size() / (has_indicators_ ? 2 : 1); }
    bool at_end() const { return left_.empty(); }

    // In place; null when the bytes end before its zero.
    const char* next(unsigned char& indicator) {
        const size_t start = has_indicators_ ? 1 : 0, end = left_.find('\0', start);
        if (end == left_.npos) return nullptr;
        indicator = has_indicators_ ? static_cast<unsigned char>(left_[0]) : 0;
        const char* const text = left_.data() + start;
        left_.remove_prefix(end + 1);
        return text;
    }

private:
    std::string_view left_;
    const bool has_indicators_;
};

}  // namespace quorvane
