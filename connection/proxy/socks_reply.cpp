#include "connection/proxy/socks_reply.h"

namespace quorvane {

SocksReply::Answer SocksReply::read(ByteReader& input) {
    while (size_ < length()) {
        if (!input.left()) return Answer::incomplete;
        bytes_[size_++] = input.u8();
        const bool version_wrong = bytes_[0] != 5;
        const bool result_wrong = size_ >= 2 && bytes_[1] != 0;
        if (version_wrong || result_wrong || !length()) return Answer::refused;
    }
    return Answer::granted;
}

// As far as it is known yet; 0: its kind of address doesn't exist.
size_t SocksReply::length() const {
    constexpr size_t head = 4, port = 2;
    if (kind_ == Kind::method) return 2;
    if (size_ <= head) return head + 1;  // the byte after the head may be the length of a name
    switch (bytes_[3]) {
        case 1:
            return head + 4 + port;
        case 3:
            return head + 1 + bytes_[head] + port;
        case 4:
            return head + 16 + port;
        default:
            return 0;
    }
}

}  // namespace quorvane
