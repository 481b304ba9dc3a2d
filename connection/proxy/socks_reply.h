// Reads what a SOCKS 5 proxy answers. A reply may arrive in any number of pieces, its length depends on the
// kind of address in it, and the target's first bytes may follow it at once.
#pragma once

#include <array>
#include <cstdint>

#include "foundation/bytes.h"

namespace quorvane {

class SocksReply {
public:
    enum class Kind { method, connect };
    enum class Answer { incomplete, granted, refused };

    explicit SocksReply(Kind kind) : kind_(kind) {}

    // Takes no byte beyond the reply. Once the answer is known, a new reply needs a new reader.
    Answer read(ByteReader& input);

private:
    size_t length() const;

    Kind kind_;
    uint16_t size_ = 0;
    std::array<uint8_t, 4 + 1 + 255 + 2> bytes_;
};

}  // namespace quorvane
