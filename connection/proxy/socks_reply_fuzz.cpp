// A reply is read the same in one piece and byte by byte, and never beyond its end.
#include "connection/proxy/socks_reply.h"

#include <cstdlib>

using namespace quorvane;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (!size) return 0;
    const auto kind = data[0] & 1 ? SocksReply::Kind::connect : SocksReply::Kind::method;
    SocksReply whole(kind), pieces(kind);
    ByteReader input(data + 1, size - 1);
    const auto answer = whole.read(input);

    auto answer_in_pieces = SocksReply::Answer::incomplete;
    size_t taken = 0;
    while (taken < size - 1 && answer_in_pieces == SocksReply::Answer::incomplete) {
        ByteReader byte(data + 1 + taken++, 1);
        answer_in_pieces = pieces.read(byte);
    }
    if (answer != answer_in_pieces || taken != input.offset()) abort();
    return 0;
}
