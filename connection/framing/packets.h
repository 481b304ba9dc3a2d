// A message as it is sent: in packets, each behind its length. frame_parser.h tells the format.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "connection/core/port.h"

namespace quorvane {

class Packets {
public:
    static constexpr int most_buffers = 8;

    // Of the message that the buffers hold together. The pieces point into them.
    Packets(const _CBUFFER* buffers, int count);
    Packets(const Packets&) = delete;
    Packets& operator=(const Packets&) = delete;

    const _CBUFFER* pieces() const { return many_.empty() ? few_.data() : many_.data(); }
    int count() const { return many_.empty() ? few_count_ : static_cast<int>(many_.size()); }  // 0: too long

private:
    using Length = std::array<uint8_t, 4>;

    // One packet needs no memory.
    Length length_;
    std::array<_CBUFFER, 1 + most_buffers> few_;
    int few_count_ = 0;

    std::vector<Length> lengths_;
    std::vector<_CBUFFER> many_;
};

}  // namespace quorvane
