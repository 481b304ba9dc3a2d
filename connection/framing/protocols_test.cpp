// The framings as peers see them that know nothing of the library.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <linux/filter.h>
#include <linux/sockios.h>
#include <sys/ioctl.h>

#include <thread>
#include <utility>

#include "connection/handles.h"
#include "connection/testing/application.h"
#include "foundation/bytes.h"
#include "foundation/lists/xkvlist.h"

using namespace quorvane;

using namespace std::string_literals;
using std::string;
using testing::ElementsAre;
using testing::StartsWith;

static thread_local int searches = 0;  // of input that stays where it is

// In place of the system's.
ssize_t recv(int fd, void* data, size_t size, int flags) {
    // Only reads with MSG_PEEK are counted, and only those of the calling thread. The call then
    // goes on to the next recv that the dynamic linker finds, so the library works as usual.
    searches += (flags & MSG_PEEK) != 0;
    return reinterpret_cast<decltype(&recv)>(dlsym(RTLD_NEXT, "recv"))(fd, data, size, flags);
}

namespace {

string number(size_t value) {
    string bytes(4, 0);
    ByteWriter(bytes.data(), 4).u32(static_cast<uint32_t>(value));
    return bytes;
}
string packet(const string& body) {
    return number(body.size()) + body;
}

// Reads properties while it lives.
class Properties {
public:
    // The list belongs to this object. A temporary one lives to the end of the full expression,
    // long enough for the call it is passed to.
    explicit Properties(const char* text) : list_(XKVListCreate()) { conn_cfg_parse_properties(text, list_); }
    ~Properties() { XKVListFree(list_); }
    operator XKVList*() const { return list_; }

private:
    XKVList* list_;
};

class Protocols : public EveryMode {
protected:
    // What the peer gets, once it is so much.
    string await(const Peer& peer, size_t size) {
        // Gathers over several reads, as the bytes may come in parts. It can return more than
        // `size` when more has arrived, so comparing the result for equality also shows that
        // nothing came behind it.
        string got;
        EXPECT_TRUE(poll_until([&] {
            got += peer.read_text();
            return got.size() >= size;
        })) << "got "
            << got.size();
        return got;
    }
    void await_failure(int code) {
        // Waits for whatever failure comes first and then compares, so a wrong code is reported at
        // once and not as a wait that ran out.
        EXPECT_TRUE(poll_until([&] { return heard[accepted].failure.perr != 0; }));
        EXPECT_EQ(heard[accepted].failure.perr, code);
    }
    static bool has_read_all(CONN_HANDLE* handle, const Peer& peer) {
        // Starting from -1, an ioctl that fails doesn't pass for an empty queue. Both must be 0:
        // nothing left in the peer's send queue, and nothing in the connection's socket that the
        // library hasn't read.
        int on_its_way = -1, unread = -1;
        ioctl(peer.fd(), SIOCOUTQ, &on_its_way);
        ioctl(number_of(handle), FIONREAD, &unread);
        return on_its_way == 0 && unread == 0;
    }
    // With a period of our own, which may be shorter than what a peer can ask for.
    void keep_alive(const string& seconds) {
        // The period is in seconds and may be a fraction: "0.02" is announced to the peer as 20
        // milliseconds.
        const Properties wishes(("protocol=addp;addp-timeout=" + seconds).c_str());
        EXPECT_EQ(conn_protocol_reconfig(number_of(accepted), wishes), 0);
    }
    std::vector<string>& messages() { return heard[accepted].messages; }
};

INSTANTIATE_TEST_SUITE_P(Modes, Protocols, every_mode, mode_name);

int living;  // connections that use the next one

// Lines of text, as an application might frame them.
protocol lines = [] {
    protocol table = {};
    // The counter goes up with each init and down with each dispose, so a test can tell whether
    // the two are paired.
    table.proto_init = [](connection*) { return ++living, 0; };
    table.proto_dispose = [](connection*) { return --living; };
    // The three answers a table can give: -1 refuses the input, 0 asks for more, and a positive
    // number is the packet's length with its newline. For "one\ntwo\n" it is 4.
    table.proto_packet_length = [](connection*, unsigned char* data, int size) {
        const unsigned char* end = std::find(data, data + size, '\n');
        return *data == '!' ? -1 : end == data + size ? 0 : static_cast<int>(end - data) + 1;
    };
    // Passes the line on in place, without its newline, so "one\n" goes up as 3 bytes.
    table.proto_process_input = [](connection*, unsigned char* data, int size, unsigned char** out,
                                   int* out_size) {
        *out = data;
        *out_size = size - 1;
        return 0;
    };
    table.proto_process_output = [](connection*, unsigned char* data, int size, unsigned char** out,
                                    int* out_size) {
        // Static, as the caller reads the bytes through the pointer after this function has
        // returned. The next call overwrites them.
        static string encoded;
        encoded.assign(data, data + size) += '\n';
        *out = reinterpret_cast<unsigned char*>(encoded.data());
        *out_size = size + 1;
        return 0;
    };
    return table;
}();

}  // namespace

// Covers both sides of the packet limit: 16380 bytes fit in one packet, while 16381 need a header
// packet, a chunk of 16380 and a chunk of 1.
TEST_P(Protocols, SimpleFramesWhatIsWritten) {
    const auto peer = peer_of_server(CONN_PROTO_SIMPLE);
    const string largest(16380, 'l'), larger(16381, 'L');
    for (const string* message : {&largest, &larger})
        ASSERT_EQ(ConnWrite(accepted, message->data(), message->size(), nullptr), CONN_SUCCESS);
    const string expected = packet(largest) + packet("$PACKET EXTENSION V1.00$" + number(16381)) +
                            packet(larger.substr(1)) + packet("L");
    EXPECT_EQ(await(*peer, expected.size()), expected);

    // What the library wrote is sent back to it, so its own framing is also tested as input.
    peer->write(expected + packet("end"));
    ASSERT_TRUE(poll_until([&] { return messages().size() == 3; }));
    EXPECT_THAT(messages(), ElementsAre(largest, larger, "end"));
}

// Read as a length, "GET " is far beyond the limit, so the stream is at fault there. The message
// that came in the same write must be delivered before the failure.
TEST_P(Protocols, WhatCameBeforeNonsenseStillArrives) {
    const auto peer = peer_of_server(CONN_PROTO_SIMPLE);
    peer->write(packet("good") + "GET / HTTP/1.0");
    await_failure(CONN_ERROR_PROTOCOL);
    EXPECT_THAT(messages(), ElementsAre("good"));
}

// Also when the application polls in the middle of them, and the peer goes on.
TEST_P(Protocols, MessagesInPlaceComeInOrder) {
    for (const int protocol : {CONN_PROTO_SIMPLE, CONN_PROTO_SETUP}) {
        const auto peer = peer_of_server(protocol);
        const int result = ConnIoCtl(accepted, CONNLIB_MESSAGES_IN_PLACE, nullptr, 0);
        // Only the single-threaded mode grants this; in the others the refusal is all there is to
        // test.
        EXPECT_EQ(result, GetParam() == CONN_SINGLE_THREADED ? CONN_SUCCESS : CONN_ERROR_STATE);
        if (result != CONN_SUCCESS) return;
        const string all = packet("one") + packet("two") + packet("three");
        std::vector<string> texts;
        react = [&](CONN_EVENT& event) {
            if (event.event != CONN_EVENT_MESSAGES) return;
            ConnMessage message;
            while (static_cast<ConnMessages*>(const_cast<void*>(event.data))->next(message)) {
                // The first 12 bytes were "one" with its length, which makes 7, and 5 bytes of the
                // next packet. The rest comes while the first message is still in use.
                if (texts.empty()) peer->write(all.substr(12));
                poll_until([] { return false; }, 20);
                // Copied only after the poll, so this also shows that polling leaves the message's
                // bytes where they are.
                texts.emplace_back(message.data, message.size);
            }
        };
        peer->write(all.substr(0, 12));
        EXPECT_TRUE(poll_until([&] { return texts.size() == 3; }));
        EXPECT_THAT(texts, ElementsAre("one", "two", "three"));
        // The callback refers to locals of this round, which are gone in the next.
        react = nullptr;
    }
}

// Two limits are tested: the length of one message, and the bytes that all connections together
// hold of unfinished ones. When the second is passed, the connection whose message began first has
// to go, and those that make progress stay.
TEST_P(Protocols, LongMessagesHaveTheirLimits) {
    const auto extension = [](size_t size) { return packet("$PACKET EXTENSION V1.00$" + number(size)); };
    CONNLIB_LIMITS limits{.message = 1'000'000, .unfinished = 90'000};
    ASSERT_EQ(ConnIoCtl(nullptr, CONNLIB_SET_LIMITS, &limits, sizeof limits), CONN_SUCCESS);
    const auto too_long = peer_of_server(CONN_PROTO_SIMPLE);
    // The header alone is enough: it announces one byte too many and no chunk has to follow.
    too_long->write(extension(1'000'001));
    await_failure(CONN_ERROR_MEMORY);
    EXPECT_EQ(heard[accepted].failure.err, EMSGSIZE);

    const string chunk = packet(string(16'000, 'x')), rest = packet(string(4'000, 'x'));
    // Always in a message, but never long in the same one.
    const auto busy = peer_of_server(CONN_PROTO_SIMPLE);
    CONN_HANDLE* const healthy = accepted;
    busy->write(extension(20'000) + chunk);
    const auto oldest = peer_of_server(CONN_PROTO_SIMPLE);
    CONN_HANDLE* const first = accepted;
    oldest->write(extension(900'000) + chunk + chunk);
    // Its message must have begun before the other connections start theirs, or it wouldn't be the
    // oldest.
    ASSERT_TRUE(poll_until([&] { return has_read_all(first, *oldest); }));
    poll_until([] { return false; }, 5);  // the others' messages are newer
    // 16000 and 4000 bytes complete the first message of 20000, and another begins in the same
    // write. This connection still holds input, but its present message is newer than the one on
    // `first`.
    busy->write(rest + extension(20'000) + chunk);
    ASSERT_TRUE(poll_until([&] { return heard[healthy].messages.size() == 1; }));
    const auto later = peer_of_server(CONN_PROTO_SIMPLE);  // by then the other's bytes have been read
    later->write(extension(80'000));
    // The third chunk takes the sum over 90000: 16000 + 32000 + 48000 = 96000. None of the three
    // connections reaches the limit alone.
    for (int i = 0; i < 4; ++i) later->write(chunk);
    ASSERT_TRUE(poll_until([&] { return heard[first].failure.perr != 0; }));
    EXPECT_EQ(heard[first].failure.err, ENOBUFS);
    // The fifth chunk completes the 80000 bytes, so they no longer count as unfinished.
    later->write(chunk);
    ASSERT_TRUE(poll_until([&] { return messages().size() == 1; }));
    EXPECT_EQ(messages()[0].size(), 80'000u);
    EXPECT_EQ(heard[accepted].failure.perr, 0);
    EXPECT_EQ(heard[healthy].failure.perr, 0);
}

// A connection with this protocol chooses its framing by the first bytes it gets. Two openings are
// answered, two are refused, and a length leads to ordinary messages.
TEST_P(Protocols, SetupFindsOutWhatTheClientSpeaks) {
    for (const auto& [first, reply] :
         {std::pair("pHello"s, commonlib_get_version_info() + "\naddp\n-\n?\n\n"s),
          std::pair("pstat"s, ""s)}) {
        const auto peer = peer_of_server(CONN_PROTO_SETUP);
        peer->write(first);
        EXPECT_EQ(await(*peer, reply.size()), reply);
    }
    for (const string& first : {"p1xx"s, "GET "s}) {
        const auto peer = peer_of_server(CONN_PROTO_SETUP);
        peer->write(first);
        await_failure(CONN_ERROR_PROTOCOL);
    }
    const auto peer = peer_of_server(CONN_PROTO_SETUP);
    // Byte by byte, so the choice has to wait for enough input and must not lose what it has
    // looked at.
    for (char byte : packet("one")) peer->write({byte});
    peer->write(packet("two") + "p2P\0\0\7"s);
    // The stream began like simple framing, yet the poll in it is answered with its own number, 7.
    EXPECT_EQ(await(*peer, 6), "p2p\0\0\7"s);
    EXPECT_TRUE(poll_until([&] { return messages().size() == 2; }));
    EXPECT_THAT(messages(), ElementsAre("one", "two"));
    ConnWrite(accepted, "framed", 6, nullptr);
    EXPECT_EQ(await(*peer, 10), packet("framed"));
}

// Polls are cheap to send, and their answers would pile up behind output that the peer doesn't
// take. 1000 answers of 6 bytes would add 6000 to the queue.
TEST_P(Protocols, APeerThatDoesNotReadGetsNoAnswers) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    const string data(20'000'000, 'x');
    ASSERT_EQ(ConnWrite(accepted, data.data(), data.size(), nullptr), CONN_SUCCESS);
    // Gives the system time to take what it will, so that the queue no longer shrinks or grows by
    // itself when it is measured.
    poll_until([] { return false; }, 50);
    const auto waiting = [&] { return conn_output_queue_length(number_of(accepted)); };
    const int before = waiting();
    string polls;
    for (int i = 0; i < 1000; ++i) polls += "p2P\0\0\1"s;
    peer->write(polls + packet("end"));
    ASSERT_TRUE(poll_until([&] { return messages().size() == 1; }));
    // The message behind the polls has arrived, so the polls have been read by now and the queue
    // shows whether they were answered.
    EXPECT_LE(waiting(), before);
}

TEST_P(Protocols, AddpTellsAlsoALateReaderWhatOfHisIsRead) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    const string much(8 << 20, 'x'), mark = "p2P\x80\0\1"s, answer = "p2p\x80\0\1"s;
    ASSERT_EQ(ConnWrite(accepted, much.data(), much.size(), nullptr), CONN_SUCCESS);
    // The peer sends its mark before it has read a byte of the 8 MB. Unlike the answer to a plain
    // poll, this one isn't dropped, and it comes behind all that was written earlier.
    peer->write(mark + packet("one"));
    EXPECT_TRUE(poll_until([&] { return messages().size() == 1; }));
    string got;
    EXPECT_TRUE(poll_until([&] { return (got += peer->read_text()).ends_with(answer); }));
}

TEST_P(Protocols, AddpKnowsWhatThePeerHasRead) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    const int fd = number_of(accepted);
    const auto write = [this](const string& text) {
        ASSERT_EQ(ConnWrite(accepted, text.data(), text.size(), nullptr), CONN_SUCCESS);
    };
    write("not counted");
    // The first question starts the counting: what was written before isn't included, and the
    // messages from here on are followed by marks.
    EXPECT_EQ(addp_unread(fd, false), 0);
    await(*peer, 15);
    write("one");
    ASSERT_EQ(ConnWriteAll(&accepted, 1, "two", 3), CONN_SUCCESS);
    // The length of 26 is twice a packet of 7 bytes and a mark of 6. The marks are numbered from
    // 1, also across ConnWrite and ConnWriteAll.
    EXPECT_THAT(await(*peer, 26),
                StartsWith(packet("one") + "p2P\x80\0\1"s + packet("two") + "p2P\x80\0\2"s));
    EXPECT_EQ(addp_unread(fd, false), 2);
    // Answering mark 1 says that the peer has read up to there, so of two messages one is left.
    peer->write("p2p\x80\0\1"s);
    EXPECT_TRUE(poll_until([&] { return addp_unread(fd, false) == 1; }));

    write("three");
    EXPECT_EQ(addp_unread(fd, true), 2);
    string got;
    EXPECT_TRUE(poll_until([&] {
        got += peer->read_text();
        return got.find(packet("three") + "p2P\x80"s) != got.npos;
    }));
    // The peer answers for "two" and leaves without answering for "three". The count must still be
    // there after the failure, when the application has to know what was lost.
    peer->write("p2p\x80\0\2"s);
    peer->leave();
    EXPECT_TRUE(poll_until([&] { return heard[accepted].failure.perr != 0; }));
    EXPECT_EQ(addp_unread(fd, false), 1);
}

TEST_P(Protocols, AddpReadsToTheNextMarkAndGoesOnWhenItMay) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    const int fd = number_of(accepted);
    // Nothing has been marked yet, so the connection hasn't stopped at a mark and the call returns
    // false.
    EXPECT_FALSE(addp_read_to_mark(fd, true));
    peer->write(packet("one") + "p2P\x80\0\1"s + packet("two") + "p2P\x80\0\2"s);
    // Both marks were in one write, but only the first is answered: the connection stops there,
    // with "two" unread behind it.
    EXPECT_EQ(await(*peer, 6), "p2p\x80\0\1"s);
    EXPECT_TRUE(addp_read_to_mark(fd, true));
    peer->write(packet("three"));
    // Time in which a connection that wrongly goes on would deliver "two" or answer the second
    // mark.
    poll_until([] { return false; }, 20);
    EXPECT_THAT(messages(), ElementsAre("one"));
    EXPECT_EQ(peer->read_text(), "");

    // From here on it may read again. What waited comes in its old order, and the second mark gets
    // its answer.
    EXPECT_FALSE(addp_read_to_mark(fd, false));
    EXPECT_EQ(await(*peer, 6), "p2p\x80\0\2"s);
    EXPECT_TRUE(poll_until([&] { return messages().size() == 3; }));
    EXPECT_THAT(messages(), ElementsAre("one", "two", "three"));
}

TEST_P(Protocols, AClosingConnectionThatStoppedAtAMarkEndsWithItsPeer) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    addp_read_to_mark(number_of(accepted), true);
    peer->write("p2P\x80\0\1"s);
    // The answer shows that the connection has reached the mark and stopped reading. From then on
    // it can't learn of the peer's end by reading.
    EXPECT_EQ(await(*peer, 6), "p2p\x80\0\1"s);
    const string much(300'000, 'x');
    EXPECT_EQ(ConnWrite(accepted, much.data(), much.size(), nullptr), CONN_SUCCESS);
    int left = 0;
    // The output must have left the library first; what remains is to wait for the peer.
    EXPECT_TRUE(poll_until([&] {
        return ConnIoCtl(accepted, PORT_GET_OUTPUT_SIZE, &left, sizeof left) == CONN_SUCCESS && !left;
    })) << "the system takes it";
    EXPECT_EQ(ConnClose(accepted, 1), CONN_PENDING);
    // The reset must be noticed though nobody reads, or the closing connection would stay for
    // good.
    peer->reset();
    EXPECT_TRUE(poll_until([&] { return ConnIsValidConnection(accepted) != CONN_SUCCESS; }));
}

TEST_P(Protocols, AddpGivesUpAPeerThatFellSilent) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    keep_alive("0.1");
    // The period is announced first, 0x64 being 100 milliseconds, and the first poll follows after
    // a silence.
    EXPECT_EQ(await(*peer, 12), "p2R\0\0\x64p2P\0\0\1"s);
    if (GetParam() != CONN_NETWORK_THREAD) {  // which may give up before this thread gets its turn
        peer->write("p2p\0\0\1"s);
        // An answer brings the next poll, with the next number. That one stays unanswered, which
        // ends the connection with a timeout.
        EXPECT_EQ(await(*peer, 6), "p2P\0\0\2"s);
    }
    await_failure(CONN_ERROR_TIMEOUT);
}

// It can't answer a poll before it has read what was sent first.
TEST_P(Protocols, AddpWaitsForASlowButSteadyReader) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    const string message(20'000'000, 'x');
    ConnWrite(accepted, message.data(), message.size(), nullptr);
    constexpr int period = 20;
    keep_alive("0.02");
    const int64_t begin = g_clock64();
    string last;
    EXPECT_TRUE(poll_until([&] {
        // For ten periods, 200 milliseconds, the peer takes 10000 bytes at a time, and then a
        // million. Without an answer to a poll this is far longer than the period allows, but the
        // output keeps moving.
        const size_t most = g_clock64() - begin < 10 * period ? 10'000 : 1'000'000;
        last += peer->read_text(most);
        // The last 6 bytes are enough to recognise the poll, which comes behind the whole message.
        last.erase(0, last.size() - std::min<size_t>(last.size(), 6));
        return last == "p2P\0\0\1"s;
    }));
    EXPECT_EQ(heard[accepted].failure.perr, 0);
}

TEST_P(Protocols, AddpGivesUpAPeerThatHasStoppedReading) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    const string message(20'000'000, 'x');
    ConnWrite(accepted, message.data(), message.size(), nullptr);
    keep_alive("0.02");
    // This limit isn't tied to one connection, so it is set to 60 again below for the tests that
    // follow.
    conn_set_max_timeout(0);
    await_failure(CONN_ERROR_TIMEOUT);
    conn_set_max_timeout(60);
}

TEST_P(Protocols, AddpGivesUpAPeerThatVanishedWithBytesOnTheirWay) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    keep_alive("0.02");
    // Takes the announcement of the period, so that the filter comes into force with nothing left
    // under way.
    await(*peer, 6);
    sock_filter nothing = BPF_STMT(BPF_RET | BPF_K, 0);  // gets through to it from now on
    // The one instruction returns 0, which makes the peer's socket drop what comes in. Nothing is
    // acknowledged, as if the machine had gone, and the byte written below stays on its way.
    const sock_fprog filter{1, &nothing};
    if (setsockopt(peer->fd(), SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter) != 0)
        GTEST_SKIP() << "needs root here";
    ConnWrite(accepted, "x", 1, nullptr);
    await_failure(CONN_ERROR_TIMEOUT);
}

// A peer that has left answers a poll with a reset, which destroys what it had sent.
TEST_P(Protocols, AddpPollsNobodyWhoseInputWaits) {
    if (GetParam() == CONN_NETWORK_THREAD) return;  // which lets none wait
    // This one is polled below in place of the connection whose input waits.
    const auto other = peer_of_server(CONN_PROTO_ADDP);
    CONN_HANDLE* const polled_alone = accepted;
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    keep_alive("0.02");
    await(*peer, 6);
    peer->write(packet("last words"));
    // Ten polls of 10 milliseconds are about five periods of silence, yet the peer must see no
    // poll: its message lies unread in the socket.
    for (int i = 0; i < 10; ++i)
        ConnPollConnection(polled_alone, CONN_POLL_CONNECTION | CONN_POLL_TIMERS, 10, nullptr);
    EXPECT_EQ(peer->read_text(), "");
    EXPECT_TRUE(poll_until([&] { return messages().size() == 1; }));
}

// Whoever works long on a message looks at its connection, or polls another one with timers.
TEST_P(Protocols, AddpAnswersAPollThatWaitsBehindWhatIsWorkedOn) {
    if (GetParam() == CONN_NETWORK_THREAD) return;  // which lets none wait
    const auto other = peer_of_server(CONN_PROTO_ADDP);
    CONN_HANDLE* const polled = accepted;
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    const auto look = [&] {
        ConnPollConnection(accepted, CONN_POLL_CONNECTION | CONN_POLL_LOOK, 0, nullptr);
    };
    // The timers run while another connection is polled, and through them the one that is worked
    // on must also get its answers out.
    const auto poll = [&] { ConnPollConnection(polled, CONN_POLL_TIMERS, 10, nullptr); };
    const auto answers = [&](const string& question, const string& expected, const auto& go_on) {
        peer->write(question);
        string got;
        // Goes on until the answer is there. Other packets may come with it, such as the new
        // period that keep_alive announces, so the answer is looked for within what was read.
        for (Patience patience(30'000); got.find(expected) == string::npos && !patience.is_over(); go_on())
            got += peer->read_text();
        EXPECT_THAT(got, testing::HasSubstr(expected));
    };
    react = [&](CONN_EVENT& event) {
        // The second message, which is sent from here, also arrives as a request and must not
        // start all this again.
        if (event.event != CONN_EVENT_REQUEST || messages().size() > 1) return;
        // The body of this message holds the bytes of a poll. Whoever searches the waiting input
        // has to follow the packets' lengths and not just look for the pattern.
        peer->write(packet("looks like p2P\0\0\1"s));
        look();
        EXPECT_EQ(peer->read_text(), "") << "it may have left";
        answers("p2P\0\0\1"s, "p2p\0\0\1"s, look);
        keep_alive("0.02");
        answers("p2P\0\0\2"s, "p2p\0\0\2"s, poll);
    };
    peer->write(packet("work"));
    EXPECT_TRUE(poll_until([&] { return messages().size() == 2; }));
}

// Though the application has left its loop.
TEST_P(Protocols, BringTheMessagesThatFollowOneAtWhichACallbackHasThrown) {
    // Static, as the callback has no captures and can't refer to locals.
    static std::vector<string> taken;
    taken.clear();
    const auto on_event = [](CONN_EVENT* event) {
        auto* queue = static_cast<conn_queue*>(const_cast<void*>(event->data));
        // The queue is emptied within one call, so a throw at "bad" leaves the messages behind it
        // in the queue.
        while (const RequestOwner message =
                   event->event == CONN_EVENT_REQUEST ? next_request(queue) : nullptr) {
            taken.emplace_back(reinterpret_cast<char*>(message->req_data), size_t(message->req_length));
            if (taken.back() == "bad") throw 1;
        }
        return 0;
    };
    const auto peer = Peer::connected(serve(CONN_PROTO_SIMPLE, on_event));
    peer->write(packet("bad") + packet("good") + packet("bad") + packet("last"));
    // Each throw ends one poll, and the next has to bring the rest even though the peer sends
    // nothing more. Two throws are expected, at the first and the third message.
    for (Patience patience(10'000); taken.size() < 4 && !patience.is_over();) try {
            ConnPoll(CONN_POLL_ALL, 5, nullptr);
        } catch (int) {
        }
    EXPECT_THAT(taken, ElementsAre("bad", "good", "bad", "last"));
}

TEST_P(Protocols, LeaveTheMessagesThatACallbackPutsBackBeforeItThrows) {
    static int calls;
    calls = 0;
    const auto on_event = [](CONN_EVENT* event) {
        // The limit of 50 ends a run in which the library calls again and again for the message
        // that was put back.
        if (event->event != CONN_EVENT_REQUEST || ++calls > 50) return 0;
        auto* queue = static_cast<conn_queue*>(const_cast<void*>(event->data));
        conn_add_request_to_queue(queue, conn_get_request_from_queue(queue));
        throw 1;
    };
    const auto peer = Peer::connected(serve(CONN_PROTO_SIMPLE, on_event));
    peer->write(packet("one") + packet("two"));
    EXPECT_THROW(poll_until([] { return false; }), int);
    // The message that was put back must not count as new, or the callback would be called for it
    // without end.
    EXPECT_LE(calls, 2);
}

TEST_P(Protocols, DontComplainOfAPeerThatHasTakenAllMeanwhile) {
    if (GetParam() != CONN_NETWORK_THREAD) return;  // where complaints wait behind what has arrived
    // The limit of 0 is in force while the connection is made, and then 60 is set for what comes
    // later.
    conn_set_max_timeout(0);
    const auto peer = peer_of_server();
    conn_set_max_timeout(60);
    const string data(20'000'000, 'x');
    ASSERT_EQ(ConnWrite(accepted, data.data(), data.size(), nullptr), CONN_SUCCESS);
    peer->write("x");
    // Waits without polling, which works as the library's own thread does the reading. The "x" is
    // then in line for the application, ahead of any complaint.
    for (Patience patience(30'000); !has_read_all(accepted, *peer) && !patience.is_over();) {
    }
    size_t taken = 0;
    for (Patience patience(30'000); taken < data.size() && !patience.is_over();) {
        // Asks for the check of the send timeout again and again while the peer takes the 20 MB,
        // so a complaint has every chance to arise before the application polls.
        ConnIoCtl(accepted, PORT_CHECK_EXPIRATION, nullptr, 0);
        taken += peer->read(100'000);
    }
    EXPECT_TRUE(poll_until([&] { return !heard[accepted].input.empty(); }));
    // One more short poll, for an event that might follow the input.
    poll_until([] { return false; }, 1);
    EXPECT_THAT(heard[accepted].events, testing::Not(testing::Contains(CONN_EVENT_SEND_TIMEOUT)));
}

// Whoever looks, or polls for another connection alone, may be in the middle of something.
TEST_P(Protocols, AddpTellsOfALostPeerOnlyWhoPollsForIt) {
    const auto idle = peer_of_server(CONN_PROTO_TCP);
    CONN_HANDLE* const other = accepted;
    // Two ways to poll without being told: with 0 the other connection is polled alone, and with
    // CONN_POLL_LOOK the lost one itself.
    for (const int look : {0, int{CONN_POLL_LOOK}}) {
        const auto peer = peer_of_server(CONN_PROTO_ADDP);
        react = [&](CONN_EVENT& event) {
            if (event.event != CONN_EVENT_REQUEST) return;
            keep_alive("0.02");
            int state = 0;
            for (Patience patience(30'000); state != PORT_STATE_ERROR && !patience.is_over();) {
                ConnPollConnection(look ? accepted : other, CONN_POLL_CONNECTION | look, 5, nullptr);
                // The state tells of the loss at once, while the event has to wait: within the
                // callback no failure may be heard.
                ConnIoCtl(accepted, PORT_GET_STATE, &state, sizeof state);
            }
            EXPECT_EQ(state, PORT_STATE_ERROR);
            EXPECT_EQ(heard[accepted].failure.perr, 0);
        };
        peer->write(packet("work"));
        // After the callback has returned, an ordinary poll delivers the timeout that was held
        // back.
        await_failure(CONN_ERROR_TIMEOUT);
    }
}

// Its callback does with others what it likes, as any other does.
TEST_P(Protocols, AddpTellsOfALostPeerWhoThenClosesAndOpensOthers) {
    const auto idle = peer_of_server(CONN_PROTO_TCP);
    CONN_HANDLE* const other = accepted;
    const auto lost = peer_of_server(CONN_PROTO_ADDP);
    keep_alive("0.02");
    CONN_HANDLE* opened = nullptr;
    react = [&](CONN_EVENT& event) {
        if (event.event != CONN_EVENT_EXCEPTION) return;
        // Closes the connection that is not polled, from within the event of another. Whoever goes
        // through the connections at that moment must cope with one that disappears and one that
        // is added.
        ConnClose(other, 0);
        EXPECT_TRUE(idle->at_end());
        const auto to = Peer::listening();
        EXPECT_EQ(connect(to->port(), CONN_ASYNC, &opened), CONN_SUCCESS);
        EXPECT_THAT(heard[opened].events, ElementsAre(CONN_EVENT_OPENED));
    };
    // Only the lost connection is polled, and it ends when its exception has been handled and the
    // new one is open.
    for (Patience patience(30'000); !opened && !patience.is_over();)
        ConnPollConnection(accepted, CONN_POLL_CONNECTION, 5, nullptr);
    EXPECT_TRUE(opened);
}

TEST_P(Protocols, AddpSearchesSeldomForAPollHoweverOftenTheApplicationLooks) {
    if (GetParam() == CONN_NETWORK_THREAD) return;  // which lets none wait
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    react = [&](CONN_EVENT& event) {
        if (event.event != CONN_EVENT_REQUEST) return;
        peer->write(packet("more"));
        const int before = searches;
        const int64_t begin = g_clock64();
        for (int i = 0; i < 1000 || searches == before; ++i)  // none in a process's first second
            ConnPollConnection(accepted, CONN_POLL_CONNECTION | CONN_POLL_LOOK, 0, nullptr);
        // At most one search for every 100 milliseconds, and one more: if the looks take 250
        // milliseconds, 3 are allowed. The loop has waited for at least one, so the limit isn't
        // kept by not searching at all.
        EXPECT_LE(searches - before, 1 + (g_clock64() - begin) / 100);
    };
    peer->write(packet("work"));
    EXPECT_TRUE(poll_until([&] { return !messages().empty(); }));
}

// The application is away for longer than the peer may be silent, again and again.
TEST_P(Protocols, AddpKnowsThatAPeerHasAnsweredMeanwhile) {
    if (GetParam() == CONN_NETWORK_THREAD) return;  // which is never away
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    keep_alive("0.02");
    for (int i = 0; i < 5; ++i) {
        // The pause of 30 milliseconds is longer than the period of 20. At the next poll the
        // answer already lies in the socket, so it has to be seen before the silence is judged.
        usleep(30'000);
        EXPECT_EQ(ConnPoll(CONN_POLL_ALL, 0, nullptr), CONN_SUCCESS);
        peer->write("p2p\0\0\0"s);
    }
    EXPECT_EQ(heard[accepted].failure.perr, 0);
}

TEST_P(Protocols, AddpWatchesAPeerThatIsWaitedForWithoutTimers) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    keep_alive("0.02");
    // The library's own thread may give up before this one gets its turn.
    int answers = GetParam() == CONN_NETWORK_THREAD ? 0 : 3;
    for (Patience patience(30'000); !heard[accepted].failure.perr && !patience.is_over();) {
        // Polls without CONN_POLL_TIMERS, so the polls and the timeout have to come from this wait
        // and from addp_check.
        ConnPollConnection(accepted, CONN_POLL_CONNECTION, 5, nullptr);
        // Three polls are answered and the fourth is not. The counter then falls below 0, and the
        // timeout may come.
        if (peer->read_text().find("p2P") != string::npos && answers-- > 0) peer->write("p2p\0\0\0"s);
        addp_check(number_of(accepted));
    }
    EXPECT_EQ(heard[accepted].failure.perr, CONN_ERROR_TIMEOUT);
    EXPECT_LE(answers, 0) << "given up though it answered";
}

TEST_P(Protocols, AddpGoesOnWhileAnotherConnectionIsPolled) {
    const auto idle = peer_of_server(CONN_PROTO_TCP);
    CONN_HANDLE* const polled = accepted;
    // Alone or among all: in both modes the other connection's polls must go out while this one is
    // waited for.
    for (const int mode : {CONN_POLL_CONNECTION, CONN_POLL_ALL}) {
        const auto peer = peer_of_server(CONN_PROTO_ADDP);
        keep_alive("0.02");
        // A second thread, as this one is inside the library for the whole wait. It writes to the
        // idle connection once the peer has seen a poll.
        std::thread answers([&] {
            for (Patience patience(10'000);
                 peer->read_text().find("p2P") == string::npos && !patience.is_over();)
                ConnSleep(1);
            idle->write("x");
        });
        // An hour is allowed, but the "x" ends the wait as soon as it arrives.
        EXPECT_EQ(ConnPollConnection(polled, mode, 3'600'000, nullptr), CONN_SUCCESS);
        // Empties the input too, so that the second round compares with its own "x".
        EXPECT_EQ(std::exchange(heard[polled].input, ""), "x") << "it polls for that alone";
        answers.join();
    }
}

TEST_P(Protocols, AddpClientsAnnounceAndChangeTheirPeriods) {
    const auto listener = Peer::listening();
    // The peer is told the remote timeout, 2.5 seconds, as 0x09c4. The top bit of the byte before
    // it, 0x80, asks the peer to trace.
    const Properties wishes("protocol=addp;addp-timeout=5;addp-remote-timeout=2.5;addp-trace=remote");
    properties = wishes;
    CONN_HANDLE* client;
    ASSERT_EQ(connect(listener->port(), CONN_ASYNC, &client, CONN_PROTO_ADDP), CONN_SUCCESS);
    const auto peer = listener->accepted();
    EXPECT_EQ(await(*peer, 6), "p2I\x80\x09\xc4"s);  // 2500 milliseconds, traced

    const int fd = number_of(client);
    // A period above an hour and a trace word in the wrong case are left out, but the call itself
    // succeeds.
    const Properties later("protocol=addp;addp-timeout=3601;addp-trace=Both");  // both are refused
    EXPECT_EQ(conn_protocol_reconfig(fd, later), 0);
    EXPECT_EQ(await(*peer, 6), "p2R\0\x13\x88"s);  // the 5 seconds that stay
    // The silence is sent in seconds and cut to an hour: 7200 becomes 0x0e10, which is 3600.
    EXPECT_EQ(addp_xoff(fd, 7200), 0);
    EXPECT_EQ(await(*peer, 6), "p2X\0\x0e\x10"s);
    // A silence of 0 is refused here; ending one is the task of addp_xon, which does send a 0.
    EXPECT_EQ(addp_xoff(fd, 0), -1);
    EXPECT_EQ(addp_xon(fd), 0);
    EXPECT_EQ(await(*peer, 6), "p2X\0\0\0"s);
}

TEST_P(Protocols, AddpCanBeSwitchedOff) {
    if (GetParam() == CONN_NETWORK_THREAD) return;  // which may give the peer up before that
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    keep_alive("0.02");
    EXPECT_EQ(conn_protocol_reconfig(number_of(accepted), Properties("protocol=simple")), 0);
    peer->write("p2V\0\0\0"s);
    // The period of 20 milliseconds had been announced, but no poll comes between it and the
    // answer. Questions are still answered after the switch.
    EXPECT_EQ(await(*peer, 12), "p2R\0\0\x14p2v\0\2\0"s);
    // One that begins later would be polled later.
    const auto other = peer_of_server(CONN_PROTO_ADDP);
    keep_alive("0.02");
    EXPECT_EQ(await(*other, 12), "p2R\0\0\x14p2P\0\0\1"s);
    // The later connection has already been polled, so the first would have been too if its period
    // were still running.
    EXPECT_EQ(peer->read_text(), "");
}

TEST_P(Protocols, AddpTakesAPeriodOfASecondAtLeast) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    peer->write("p2I\0\0\1"s);
    EXPECT_THAT(await(*peer, 6), StartsWith("p2i"));
    // The answer to a change names the period before it. The first is 0x03e8, 1000 milliseconds,
    // though only 1 was asked for; the second is 0, as the first change had ended the polling.
    for (const string& before : {"p2r\0\x03\xe8"s, "p2r\0\0\0"s}) {
        peer->write("p2R\0\0\0"s);  // none any more
        EXPECT_EQ(await(*peer, 6), before);
    }
}

TEST_P(Protocols, AddpKeepsQuietWhenAskedTo) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    const int64_t asked = g_clock64();
    peer->write("p2I\0\0\x32p2X\0\0\1"s);
    // Takes the answer to the opening packet; what is read next must be the poll.
    await(*peer, 6);
    EXPECT_EQ(await(*peer, 6), "p2P\0\0\1"s);
    // The peer asked for one second of silence. The test is content with 900 milliseconds, which
    // leaves room for coarse clocks.
    EXPECT_GE(g_clock64() - asked, 900);
}

TEST_P(Protocols, AddpWithoutAPeriodPollsOnceAfterTheSilenceItAskedFor) {
    const auto peer = peer_of_server(CONN_PROTO_ADDP);
    EXPECT_EQ(addp_xoff(number_of(accepted), 1), 0);
    // No period was set, so the poll comes from the silence alone, once its second is over.
    EXPECT_EQ(await(*peer, 12), "p2X\0\0\1p2P\0\0\1"s);
    for (int i = 0; i < 2; ++i) {
        peer->write("p2p\0\0\1p2V\0\0\0"s);  // the answer, and what has one
        // Had another poll been sent, it would stand before the version here. Two rounds show that
        // answers don't bring new polls either.
        EXPECT_EQ(await(*peer, 6), "p2v\0\2\0"s);
    }
}

TEST_P(Protocols, AnApplicationsOwnTableFramesToo) {
    living = 0;
    CONN_CREATE how = info(0, CONN_PROTO_EXT);
    how.proto = &lines;
    CONN_ADDRESS any;
    ConnInitPortAddress(&any, 0);
    ASSERT_EQ(ConnCreateServer(&how, on_event, &any, 0, &server), CONN_SUCCESS);
    int port = 0;
    ConnIoCtl(server, PORT_GET_SOCKPORT, &port, sizeof port);
    react = [&](CONN_EVENT& event) {
        // Acts on the first line alone. At that moment "two" has already been read and waits in
        // the layer.
        if (event.event != CONN_EVENT_INPUT || heard[accepted].input != "one") return;
        // What has come behind it in the clear would pass for protected.
        EXPECT_EQ(ConnUpgradeSecurity(accepted, nullptr, 1, nullptr, 0), CONN_ERROR_STATE);
    };
    const auto peer = Peer::connected(port);
    peer->write("one\ntwo\n");
    ASSERT_TRUE(poll_until([&] { return heard[accepted].input == "onetwo"; }));
    // A line without its end: it has to be kept until the rest comes, and nothing may go up
    // before.
    peer->write("thr");
    EXPECT_EQ(living, 2);  // the server's, and the connection's
    peer->write("ee\n");
    ASSERT_TRUE(poll_until([&] { return heard[accepted].input == "onetwothree"; }));
    ConnWrite(accepted, "answer", 6, nullptr);
    EXPECT_EQ(await(*peer, 7), "answer\n");
    // The table answers -1 to a "!", which must end the connection with a protocol error.
    peer->write("!\n");
    await_failure(CONN_ERROR_PROTOCOL);
    ConnClose(accepted, 0);

    CONN_HANDLE* client = nullptr;
    CONN_ADDRESS to;
    ConnInitHostPortAddress(&to, "127.0.0.1", port);
    accepted = nullptr;
    ASSERT_EQ(ConnConnect(&how, on_event, &to, &client), CONN_SUCCESS);
    ASSERT_TRUE(poll_until([&] { return accepted != nullptr; }));
    // The accepted connection was closed above, which left the server's. Now the new client and
    // its counterpart have joined it.
    EXPECT_EQ(living, 3) << "the client's too, which has heard of no event";
    for (CONN_HANDLE* each : {client, accepted, server}) ConnClose(each, 0);
    // Every init has been matched by a dispose, on the server, the client and both accepted
    // connections.
    EXPECT_EQ(living, 0);

    // Nothing of a datagram that was refused gets into the next.
    const int datagrams = serve(CONN_PROTO_UDP);
    protocol* table = &lines;
    // The table is set on a server that already exists, and for datagrams instead of a stream.
    ASSERT_EQ(ConnIoCtl(server, CONNLIB_SET_PROTOCOL, &table, sizeof table), CONN_SUCCESS);
    ASSERT_EQ(connect(datagrams, CONN_ASYNC, &client, CONN_PROTO_UDP), CONN_SUCCESS);
    // The table refuses the first datagram. The second must arrive as "good", without a rest of
    // the first before it.
    for (const string text : {"!bad\n", "good\n"}) ConnWrite(client, text.data(), text.size(), nullptr);
    EXPECT_TRUE(poll_until([&] { return heard[server].input == "good"; })) << heard[server].input;
    for (CONN_HANDLE* each : {client, server}) ConnClose(each, 0);
}

TEST_P(Protocols, ACallbackMayWaitForTheNextPacket) {
    const int port = serve();
    protocol* table = &lines;
    ASSERT_EQ(ConnIoCtl(server, CONNLIB_SET_PROTOCOL, &table, sizeof table), CONN_SUCCESS);
    react = [&](CONN_EVENT& event) {
        // The nested call sees "onetwo" and returns here, so the waiting goes one level deep.
        if (event.event != CONN_EVENT_INPUT || heard[accepted].input != "one") return;
        // The next packet is delivered while the call for the first hasn't returned, so the layer
        // must have finished with its own state before it calls up.
        EXPECT_TRUE(poll_until([&] { return heard[accepted].input == "onetwo"; }));
    };
    const auto peer = Peer::connected(port);
    peer->write("one\ntwo\n");
    EXPECT_TRUE(poll_until([&] { return heard[accepted].input == "onetwo"; }));
}

// The application closes it, and then again, at once: it hears no more, but what it has written leaves.
TEST_P(Protocols, APeerMayGoOnWhileTheLastOutputLeaves) {
    const int port = serve();
    protocol* table = &lines;
    ASSERT_EQ(ConnIoCtl(server, CONNLIB_SET_PROTOCOL, &table, sizeof table), CONN_SUCCESS);
    const string much(20'000'000, 'x');
    react = [&](CONN_EVENT& event) {
        if (event.event != CONN_EVENT_INPUT) return;
        EXPECT_EQ(ConnWrite(event.handle, much.data(), much.size(), nullptr), CONN_SUCCESS);
        // With output still queued the close is pending, and a second one is refused. The handle
        // is left to the library from here on.
        EXPECT_EQ(ConnClose(event.handle, 1), CONN_PENDING);
        EXPECT_EQ(ConnClose(event.handle, 0), CONN_ERROR_STATE);
    };
    const auto peer = Peer::connected(port);
    // The pieces don't end where the lines do: "four" is completed by "five". None of these may
    // reach the application, though they arrive while the output leaves.
    for (const char* each : {"one\ntwo\nthree\nfour", "five\n", "six\n", "seven\n"}) {
        peer->write(each);
        poll_until([] { return false; }, 5);
    }
    size_t got = 0;
    EXPECT_TRUE(poll_until([&] { return (got += peer->read(1'000'000)), peer->at_end(); }));
    // One byte more than was written, for the newline that the table adds.
    EXPECT_EQ(got, much.size() + 1);
    EXPECT_EQ(heard[accepted].input, "one");
}

TEST_P(Protocols, ALongPacketOfAnApplicationsOwnGrowsInPlace) {
    static constexpr int length = 2'000'000;
    static std::vector<const unsigned char*> places;
    places.clear();
    protocol long_packets = {};
    long_packets.proto_packet_length = [](connection*, unsigned char* data, int) {
        // Notes an address only when it differs from the last, so the list grows with each move of
        // the buffer and not with each call.
        if (places.empty() || places.back() != data) places.push_back(data);
        return length;
    };
    long_packets.proto_process_input = [](connection*, unsigned char* data, int size, unsigned char** out,
                                          int* out_size) {
        *out = data;
        *out_size = size;
        return 0;
    };
    CONN_CREATE how = info(0, CONN_PROTO_EXT);
    how.proto = &long_packets;
    CONN_ADDRESS any;
    ConnInitPortAddress(&any, 0);
    ASSERT_EQ(ConnCreateServer(&how, on_event, &any, 0, &server), CONN_SUCCESS);
    int port = 0;
    ConnIoCtl(server, PORT_GET_SOCKPORT, &port, sizeof port);
    const auto peer = Peer::connected(port);
    // 40 pieces of 50000 bytes, with a poll between them so that the packet arrives in many reads.
    for (int sent = 0; sent < length; sent += length / 40) {
        peer->write(string(length / 40, 'x'));
        poll_until([] { return false; }, 1);
    }
    ASSERT_TRUE(poll_until([&] { return heard[accepted].input.size() == length; }));
    // A buffer that moved with each piece would leave about 40 addresses.
    EXPECT_LT(places.size(), 20u);

    // It counts towards the limits like any other.
    for (const auto& [limits, error] : {std::pair(CONNLIB_LIMITS{.unfinished = 1'000}, ENOBUFS),
                                        std::pair(CONNLIB_LIMITS{.message = length - 1}, EMSGSIZE)}) {
        CONNLIB_LIMITS set = limits;
        ASSERT_EQ(ConnIoCtl(nullptr, CONNLIB_SET_LIMITS, &set, sizeof set), CONN_SUCCESS);
        // Cleared so that the wait below sees the new connection and not the one of the round
        // before.
        accepted = nullptr;
        const auto sender = Peer::connected(port);
        // 60000 bytes are enough for both limits: they exceed the 1000 unfinished ones, and the
        // table announces 2000000, one byte more than the longest message allowed.
        sender->write(string(60'000, 'x'));
        ASSERT_TRUE(poll_until([&] { return accepted != nullptr; }));
        await_failure(CONN_ERROR_MEMORY);
        EXPECT_EQ(heard[accepted].failure.err, error);
    }
}

// The lookups at their edges: an alias in other case, no name, a name that can't be selected, a
// table that isn't listed, and 12, the first number past the end.
TEST(ProtocolTables, HaveNames) {
    EXPECT_EQ(conn_get_protocol_by_name("STREAM"), &conn_tcp_protocol);
    EXPECT_EQ(conn_get_protocol_by_name(nullptr), &conn_simple_protocol);
    EXPECT_EQ(conn_get_protocol_by_name("setup"), nullptr);
    EXPECT_EQ(conn_get_proto_by_name("ADDP"), CONN_PROTO_ADDP);
    EXPECT_EQ(conn_is_default_protocol("ADDP"), 0);
    protocol own = {};
    EXPECT_EQ(conn_get_proto_by_ref(&own), CONN_PROTO_EXT);
    EXPECT_STREQ(ConnGetProtocolNameDebug(12), "invalid");
}
