// Bursts of more than output may take, at a server that gives everything to all readers.
#include "connection/core/brake.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "connection/handles.h"
#include "connection/protocols.h"
#include "connection/testing/application.h"
#include "connection/testing/message_client.h"

namespace {

// Bursts are measured by this limit. Ten senders of half of it each, for instance, make five times
// as much for each reader as may wait altogether.
constexpr size_t output = 16'000'000;

// Server and clients share one thread: the tests alternate between sending, polling the server and
// reading, so no step may block. `react` passes each message on to all `readers`, and without
// readers it only counts them in `received`.
class Bursts : public testing::Test, protected Application {
protected:
    // A client with the framed bytes that it still has to send. Tests refill `unsent` once send()
    // has told that all of it is gone.
    struct Sender {
        std::unique_ptr<Peer> peer;
        std::string unsent;
        // As much as its system takes; true when that was all.
        bool send() {
            // A send that blocked would never end, as the thread that has to read at the other
            // side is this one.
            const ssize_t size = ::send(peer->fd(), unsent.data(), unsent.size(), MSG_DONTWAIT);
            // With a full system buffer send() gives -1. That becomes 0 here, so nothing is erased
            // and the next call tries the same bytes again.
            unsent.erase(0, static_cast<size_t>(std::max<ssize_t>(size, 0)));
            return unsent.empty();
        }
    };
    // `handle` is the server's end, to which messages are written and under which `heard` keeps
    // failures. `read` counts raw bytes at the client's end, frame heads included.
    struct Reader {
        std::unique_ptr<Peer> peer;
        CONN_HANDLE* handle;
        size_t read = 0;
    };

    Bursts() {
        // One thread is a condition of CONNLIB_MESSAGES_IN_PLACE, which a port refuses under a
        // multi-threaded lock.
        EXPECT_EQ(ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr), CONN_SUCCESS);
        set_brake(true);
        port = serve(CONN_PROTO_ADDP);
        react = [this](CONN_EVENT& event) {
            if (event.event == CONN_EVENT_ACCEPTED)
                ConnIoCtl(event.handle, CONNLIB_MESSAGES_IN_PLACE, nullptr, 0);
            if (event.event != CONN_EVENT_MESSAGES) return;
            auto& messages = *static_cast<ConnMessages*>(const_cast<void*>(event.data));
            for (ConnMessage message; messages.next(message);) {
                received += message.size;
                std::vector<CONN_HANDLE*> to;
                for (const Reader& reader : readers) to.push_back(reader.handle);
                if (to.empty()) continue;
                ConnWriteAll(to.data(), static_cast<int>(to.size()), message.data, message.size);
            }
            // Asked for after each batch, so a sender is held again whenever some of his input has
            // been taken.
            if (stores_slowly) ConnIoCtl(event.handle, CONNLIB_HOLD_SENDER, nullptr, 0);
        };
    }
    ~Bursts() override { EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS); }

    // Can be called in the middle of a burst, too. The limits that aren't named here are zero.
    static void set_brake(bool is_there) {
        CONNLIB_LIMITS limits{.output = output, .brake = is_there};
        EXPECT_EQ(ConnIoCtl(nullptr, CONNLIB_SET_LIMITS, &limits, sizeof limits), CONN_SUCCESS);
    }
    std::unique_ptr<Peer> join() {
        // Cleared first, so that the wait below ends with this peer's connection and not an
        // earlier one. Callers may therefore use `accepted` as its server end until the next
        // join().
        accepted = nullptr;
        auto peer = Peer::connected(port);
        EXPECT_TRUE(poll_until([&] { return accepted != nullptr; }));
        return peer;
    }
    Reader& join_as_reader() {
        auto peer = join();
        return readers.emplace_back(Reader{std::move(peer), accepted});
    }

    int port = 0;
    // A deque, because tests keep references to readers while more of them join. A vector would
    // move its elements when it grows.
    std::deque<Reader> readers;
    // Message contents only: a frame of 1004 bytes counts as 1000.
    size_t received = 0;
    bool stores_slowly = false;
};

// Counts who may go on in 1000 passes, one for each millisecond. Nobody is held again after his
// turn, hence the 10'000 at the start: a queue that ran empty could level the counts which are
// compared.
size_t turns_in_a_second(size_t used) {
    const quorvane::Room room{output, used};
    quorvane::Brake brake;
    for (int fd = 0; fd < 10'000; ++fd) brake.hold({fd, 0});
    size_t turns = 0;
    for (int64_t now = 0; now < 1000; ++now) turns += brake.begin_pass(now, room, true).size();
    return turns;
}

// The three cases leave 1'600'000 bytes, 320'000 bytes and none. Even the last has to give turns,
// or those who are held would wait for ever.
TEST(Brake, GivesFewerTurnsTheLessRoomThereIsButNeverNone) {
    const size_t most = turns_in_a_second(output * 9 / 10), few = turns_in_a_second(output * 98 / 100);
    EXPECT_GT(most, few);
    EXPECT_GT(few, turns_in_a_second(output));
    EXPECT_GT(turns_in_a_second(output), 0u);
}

TEST(Brake, HoldsWhoSendsMuchAtOnceOrInManyPieces) {
    quorvane::Brake brake;
    // With nine tenths used the brake is on, which has_to_wait() is asked under.
    brake.begin_pass(0, {output, output * 9 / 10}, true);
    quorvane::Pace little, much;
    little.add(300, 0);
    // 300'000 bytes at the same moment, though no single piece is large. So he has to wait even
    // when his last read wasn't full.
    for (int i = 0; i < 1000; ++i) much.add(300, 0);
    EXPECT_FALSE(brake.has_to_wait(little, false));
    EXPECT_TRUE(brake.has_to_wait(little, true));
    EXPECT_TRUE(brake.has_to_wait(much, false));
}

// Each of them sends 12 KB a second, and a reader takes 10 MB of all that.
TEST(Brake, LeavesRoomWhenThousandsSendLittle) {
    // 72 MB are left. The 5000 bring 1.5 MB in a pass of 25 ms and the reader takes 0.25 MB, so
    // without any waiting the room would be gone after 58 passes, less than 1.5 of the 20 seconds.
    quorvane::Room room{512'000'000, 440'000'000};
    quorvane::Brake brake;
    std::vector<quorvane::Pace> sent(5000);
    std::vector<bool> waits(sent.size());
    for (int64_t now = 0; now < 20'000 && room.left(); now += 25) {
        // The descriptor is the index of the sender, as hold() below is given it.
        for (const quorvane::DescriptorId next : brake.begin_pass(now, room, true))
            waits[static_cast<size_t>(next.fd)] = false;
        for (size_t i = 0; i < sent.size(); ++i) {
            if (waits[i]) continue;
            // The brake's own clock and not `now`, because has_to_wait() judges the pace by that
            // clock.
            sent[i].add(300, brake.clock());
            room.used += 300;
            waits[i] = brake.has_to_wait(sent[i], false);
            if (waits[i]) brake.hold({static_cast<int>(i), 0});
        }
        // Can't fall below zero: 800 passes take 200 MB at most from the 440 MB at the start.
        room.used -= 250'000;
    }
    EXPECT_GT(room.left(), 0u);
}

TEST_F(Bursts, DontWaitForTheRestOfLongMessages) {
    CONNLIB_LIMITS limits{.unfinished = output / 2, .output = output, .brake = true};
    ASSERT_EQ(ConnIoCtl(nullptr, CONNLIB_SET_LIMITS, &limits, sizeof limits), CONN_SUCCESS);
    // Each is 727'272 bytes long, so ten take 7.3 of the 8 MB for unfinished messages. Without
    // their last byte they never become whole and hold that memory to the end.
    std::string begun = frame(std::string(output / 22, 'x'));  // ten fill nearly all that is theirs
    begun.pop_back();
    std::vector<Sender> unfinished;
    for (int i = 0; i < 10; ++i) {
        unfinished.push_back({join(), begun});
        EXPECT_TRUE(poll_until([&] { return unfinished.back().send(); }));
    }
    Sender sender{join(), ""};
    while (sender.unsent.size() < 1'000'000) sender.unsent += frame(std::string(1000, 'x'));
    // Heads don't count in `received`: 997 frames of 1004 bytes give 997'000. The unfinished
    // messages add nothing, as they never reach the application.
    const size_t all = sender.unsent.size() / 1004 * 1000;
    int passes = 0;
    // The limit is a number of passes and not a time, since each poll returns at once.
    for (; received < all && passes < 1000; ++passes) {
        sender.send();
        ConnPoll(CONN_POLL_ALL, 0, nullptr);
    }
    EXPECT_EQ(received, all) << "after " << passes << " passes";
}

TEST_F(Bursts, ReachWhoeverReadsAndDropWhoDoesNot) {
    Reader &first = join_as_reader(), &second = join_as_reader(), &slow = join_as_reader();
    const Reader& stuck = join_as_reader();
    std::string burst;
    while (burst.size() < output / 2) burst += frame(std::string(1000, 'x'));
    std::vector<Sender> senders;
    for (int i = 0; i < 10; ++i) senders.push_back({join(), burst});
    // Heads are included, as the server frames each message anew for its readers and `read` counts
    // raw bytes.
    const size_t all = burst.size() * senders.size();
    EXPECT_TRUE(poll_until([&] {
        for (Sender& sender : senders) sender.send();
        for (Reader* reader : {&first, &second}) reader->read += reader->peer->read(1 << 20);
        slow.read += slow.peer->read(1000);
        // Only the two that read decide when it ends. By then the others must have been dropped,
        // because 80 MB can't wait for them within a limit of 16 MB.
        return first.read == all && second.read == all;
    }));
    EXPECT_EQ(heard[first.handle].failure.perr, 0);
    EXPECT_EQ(heard[second.handle].failure.perr, 0);
    EXPECT_EQ(heard[slow.handle].failure.perr, CONN_ERROR_TOO_SLOW);
    EXPECT_EQ(heard[stuck.handle].failure.perr, CONN_ERROR_TOO_SLOW);
}

// He has next to nothing to give back when he goes.
TEST_F(Bursts, ReachWhoReadsBesideOneWhoHangsAndGetsLittle) {
    const auto peer = join();
    CONN_HANDLE* const hung = accepted;
    const std::string little(15'000, 'x');
    // Writes until something stays behind in the library, which means that the system's buffers
    // are full. He isn't in `readers`, so the burst adds nothing to what waits for him.
    EXPECT_TRUE(poll_until([&] {
        int waits = 0;
        ConnIoCtl(hung, PORT_GET_OUTPUT_SIZE, &waits, sizeof waits);
        if (!waits) ConnWrite(hung, little.data(), little.size(), nullptr);
        return waits > 0;
    }));
    Reader& reader = join_as_reader();
    Sender sender{join(), ""};
    while (sender.unsent.size() < 2 * output) sender.unsent += frame(little);
    const size_t all = sender.unsent.size();
    EXPECT_TRUE(poll_until([&] {
        sender.send();
        const bool is_hung_gone = heard[hung].failure.perr;
        // The reader pauses after 4 MB until the other one has been dropped. He must survive this,
        // though far more of the output waits for him.
        if (reader.read < 4'000'000 || is_hung_gone) reader.read += reader.peer->read(1 << 20);
        return reader.read == all || heard[reader.handle].failure.perr;
    }));
    EXPECT_EQ(heard[reader.handle].failure.perr, 0);
    EXPECT_EQ(heard[hung].failure.perr, CONN_ERROR_TOO_SLOW);
}

TEST_F(Bursts, OfSmallPiecesReachWhoReads) {
    Reader& reader = join_as_reader();
    const std::string message = frame(std::string(3000, 'x'));
    std::vector<Sender> senders;
    for (int i = 0; i < 100; ++i) senders.push_back({join(), ""});
    // Rounded down to whole messages, 15'978 of 3004 bytes, so that `sent` meets it exactly and
    // the comparison below stops the senders.
    const size_t all = 3 * output / message.size() * message.size();
    size_t sent = 0;
    EXPECT_TRUE(poll_until([&] {
        for (Sender& sender : senders) {
            if (!sender.send() || sent == all) continue;
            sender.unsent = message;
            sent += message.size();
        }
        // A round takes 100'000 bytes at most while the senders can offer 300'400, so output piles
        // up although each of them sends little.
        reader.read += reader.peer->read(100'000);
        return reader.read == all || heard[reader.handle].failure.perr;
    }));
    EXPECT_EQ(heard[reader.handle].failure.perr, 0);
}

TEST_F(Bursts, WaitForWhoPausesSoonAfterTheyBegin) {
    Reader &first = join_as_reader(), &second = join_as_reader();
    std::string burst;
    while (burst.size() < 3 * output) burst += frame(std::string(1000, 'x'));
    Sender sender{join(), burst};
    const int64_t pause_end = g_clock64() + 2000;
    EXPECT_TRUE(poll_until([&] {
        sender.send();
        first.read += first.peer->read(1 << 20);
        // Stops after 4 MB until two seconds from the start are over. The burst is three times the
        // limit, so it can't simply be stored for him meanwhile.
        if (second.read < 4'000'000 || g_clock64() > pause_end) second.read += second.peer->read(1 << 20);
        return (first.read == burst.size() && second.read == burst.size()) ||
               heard[second.handle].failure.perr;
    }));
    EXPECT_EQ(heard[second.handle].failure.perr, 0);
}

// He seems as fast as the others, as these get no more than he takes.
TEST_F(Bursts, DontWaitForWhoHasBecomeFarSlower) {
    const Reader &fast = join_as_reader(), &slow = join_as_reader();
    std::string block;
    while (block.size() < 1'000'000) block += frame(std::string(1000, 'x'));
    Sender sender{join(), block};
    const int64_t begin = g_clock64(), fast_time = 1500;
    size_t before = 0, since = 0;
    EXPECT_TRUE(poll_until([&] {
        // The block starts again whenever it has left, so the burst has no end of its own: only
        // the drop of the slow reader ends the loop.
        if (sender.send()) sender.unsent = block;
        fast.peer->read(1 << 20);
        const int64_t time = g_clock64() - begin;
        // First he reads as fast as he can, then at a thirtieth of that pace. With 60 MB in the
        // first 1500 ms he may take 2 MB in the next 1500, so 1 MB after 750.
        if (time < fast_time)
            before += slow.peer->read(1 << 20);
        else if (since < before / 30 * static_cast<size_t>(time - fast_time) / fast_time)
            since += slow.peer->read(1 << 16);
        return heard[slow.handle].failure.perr == CONN_ERROR_TOO_SLOW;
    }));
    EXPECT_EQ(heard[fast.handle].failure.perr, 0);
}

TEST_F(Bursts, WhoSendsMuchGetsHisTurnAndSignsOfLifeAndWhoSendsLittleDoesNotWait) {
    stores_slowly = true;
    // The length is given because the text contains a zero byte, at which a plain literal would
    // end.
    const std::string message = frame(std::string(1000, 'x')), each_second("p2I\0\x03\xE8", 6);
    std::string block;
    for (int i = 0; i < 100; ++i) block += message;
    Sender small{join(), std::string("p2I\0\0\0", 6) + message};
    std::vector<Sender> senders;
    for (int i = 0; i < 20; ++i) senders.push_back({join(), each_second + block});
    // Contents only, without heads and control packets: 1000 bytes of the small sender and 100'000
    // for each block handed out, so 2'001'000 at first.
    size_t sent = 1000 + 100'000 * senders.size();
    std::vector<std::string> answers(senders.size());
    EXPECT_TRUE(poll_until([&] {
        small.send();
        bool all_hear = true;
        for (size_t i = 0; i < senders.size(); ++i) {
            answers[i] += senders[i].peer->read_text();
            // Each sender needs both packets, and `answers` collects them over the rounds. Whoever
            // has them sends no more until the brake is off.
            if (answers[i].find("p2i") != std::string::npos && answers[i].find("p2P") != std::string::npos)
                continue;
            all_hear = false;
            if (!senders[i].send()) continue;
            senders[i].unsent = block;
            sent += 100'000;
        }
        return all_hear;
    }));
    set_brake(false);
    EXPECT_TRUE(poll_until([&] {
        for (Sender& each : senders) each.send();
        return received == sent;
    }));
    // Read only now, so it covers the whole time: exactly one answer of six bytes and nothing
    // after it.
    const std::string answer = small.peer->read_text();
    EXPECT_EQ(answer.size(), 6u);
    EXPECT_EQ(answer.substr(0, 3), "p2i");
}

TEST_F(Bursts, ArriveWholeWhenTheSenderLeavesMeanwhile) {
    stores_slowly = true;
    const std::string each_minute("p2I\0\xEA\x60", 6);
    std::vector<Sender> senders;
    for (int i = 0; i < 10; ++i) {
        senders.push_back({join(), each_minute});
        EXPECT_TRUE(senders.back().send());
        EXPECT_TRUE(poll_until([&] { return senders.back().peer->read_text().starts_with("p2i"); }));
        for (int k = 0; k < 300; ++k) senders.back().unsent += frame(std::string(1000, 'x'));
    }
    // Taken before the loop, which removes senders and so changes their number.
    const size_t all = 300'000 * senders.size();
    EXPECT_TRUE(poll_until([&] {
        // A sender goes as soon as his system has taken everything, while the server may still
        // hold him and have most of it to read.
        std::erase_if(senders, [](Sender& each) { return each.send(); });
        return received == all;
    }));
}

// Sixteen of them have a turn in a pass, of 4 KB each.
TEST_F(Bursts, KeepNobodyFromHisNextMarkWhenTheServerLeaves) {
    stores_slowly = true;
    const std::string mark("p2P\x80\0\1", 6);
    std::string input;
    while (input.size() < 40'000) input += frame(std::string(1000, 'x'));
    // Holds the server's descriptor number with each peer, since `accepted` names only the latest
    // one.
    std::vector<std::pair<std::unique_ptr<Peer>, int>> senders;
    for (int i = 0; i < 200; ++i) {
        auto peer = join();
        peer->write(mark);
        EXPECT_TRUE(poll_until([&] { return !peer->read_text().empty(); }));
        senders.emplace_back(std::move(peer), quorvane::number_of(accepted));
    }
    // Ordinary turns would be too slow: 40'166 bytes are ten turns of 4 KB, and 200 senders with
    // sixteen turns in a pass would need 125 passes. The limit below is 50.
    for (auto& [peer, fd] : senders) peer->write(input + mark);
    const auto is_at_mark = [](auto& sender) { return addp_read_to_mark(sender.second, true); };
    int passes = 0;
    // count_if() asks for every sender in each round, so all of them are read on and not only the
    // first that isn't there yet.
    while (std::ranges::count_if(senders, is_at_mark) < std::ssize(senders) && passes++ < 100)
        ConnPoll(CONN_POLL_ALL, 0, nullptr);
    EXPECT_LT(passes, 50);
}

TEST_F(Bursts, NobodyWaitsOnceThereIsNoBrake) {
    stores_slowly = true;
    std::string burst;
    while (burst.size() < 2'000'000) burst += frame(std::string(1000, 'x'));
    std::vector<Sender> senders;
    for (int i = 0; i < 5; ++i) senders.push_back({join(), burst});
    const auto is_received = [&](size_t part) {
        // `part` is captured by value, as the parameter is gone by the time poll_until() calls the
        // inner function.
        return [&, part] {
            for (Sender& sender : senders) sender.send();
            return received >= part;
        };
    };
    EXPECT_TRUE(poll_until(is_received(100'000)));
    // Comes while senders are held. They have to be let go, though nothing will put them in turn
    // again.
    set_brake(false);
    const size_t all = burst.size() / 1004 * 1000 * senders.size();
    EXPECT_TRUE(poll_until(is_received(all)));
    EXPECT_EQ(received, all);
}

}  // namespace
