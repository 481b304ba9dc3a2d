#include "connection/proxy/socks_reply.h"

#include <gtest/gtest.h>

#include <string>

using namespace quorvane;

using Kind = SocksReply::Kind;
using Answer = SocksReply::Answer;
using namespace std::string_literals;

TEST(SocksReply, ReadsEveryFormInAnyPieces) {
    const struct {
        Kind kind;
        std::string reply;
        Answer answer;
    } cases[] = {
        {Kind::method, "\5\0"s, Answer::granted},
        {Kind::method, "\5\xff"s, Answer::refused},
        {Kind::method, "\4\0"s, Answer::refused},
        {Kind::connect, "\5\0\0\1\x7f\0\0\1\0\x50"s, Answer::granted},
        {Kind::connect, "\5\0\0\3\4host\0\x50"s, Answer::granted},
        {Kind::connect, "\5\0\0\3\0\0\x50"s, Answer::granted},
        {Kind::connect, "\5\0\0\4"s + std::string(18, '\1'), Answer::granted},
        {Kind::connect, "\5\0\0\2\1"s, Answer::refused},
        {Kind::connect, "\5\5"s, Answer::refused},
    };
    for (const auto& c : cases) {
        const std::string then = "the target's greeting";
        for (size_t cut = 0; cut < c.reply.size(); cut++) {
            SocksReply reply(c.kind);
            const std::string rest = c.reply.substr(cut) + then;
            ByteReader first(c.reply.data(), cut), second(rest.data(), rest.size());
            Answer answer = reply.read(first);
            if (answer == Answer::incomplete) answer = reply.read(second);
            EXPECT_EQ(answer, c.answer) << c.reply.size() << " bytes cut at " << cut;
            if (answer == Answer::granted) {
                EXPECT_EQ(second.left(), then.size());
            }
        }
    }
}
