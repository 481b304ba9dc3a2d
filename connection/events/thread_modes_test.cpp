// Short programs that tell the same story in every thread mode, though what comes from the network waits for
// the application in some of them.
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include "connection/core/engine.h"
#include "connection/handles.h"
#include "connection/options.h"
#include "connection/resolver.h"
#include "connection/testing/application.h"
#include "connection/transport/fd_port.h"

using namespace quorvane;

namespace {

// Three zero bytes, one byte with the length, then the text: frame("x") is 0 0 0 1 'x', five bytes
// in all. One byte of length is enough for up to 255 characters.
std::string frame(const std::string& text) {
    return std::string(3, '\0') + static_cast<char>(text.size()) + text;
}

// An application whose callbacks write down what they hear: "who:event", where `who` is the event's cookie.
class Teller {
public:
    explicit Teller(ConnStartMode mode) : mode_(mode) {
        // Set before the library starts, as on_event is a static function and finds its Teller
        // only through this pointer. So there can be one Teller at a time.
        only = this;
        start();
    }
    ~Teller() { ConnCleanup(nullptr); }
    void start() const { EXPECT_EQ(ConnStartup(CONN_PROVIDER_SELECT, mode_, nullptr), CONN_SUCCESS); }

    // Writes the event down first and calls `react` last. A reaction that polls gets further
    // events through here while it still runs, and finds them in the story behind its own. The
    // cookie is read as a C string, so whatever is created with this callback needs one.
    static int on_event(CONN_EVENT* event) {
        const int number = event->event;
        // Such an event changes neither the story nor `last`, and `react` doesn't see it.
        if (number == CONN_EVENT_OUTPUT_EMPTY) return 0;  // also follows the answer to a keep-alive
        only->last = event->handle;
        only->tell(std::string(static_cast<const char*>(event->cookie)) + std::to_string(number));
        if (number == CONN_EVENT_INPUT)
            only->story += "=" + std::string(static_cast<const char*>(event->data), size_t(event->size));
        // Takes all that the queue holds. Two messages that are told by one event give "s4=x=y",
        // not two entries.
        if (number == CONN_EVENT_REQUEST)
            while (const RequestOwner message =
                       next_request(static_cast<conn_queue*>(const_cast<void*>(event->data))))
                only->story += "=" + std::string(reinterpret_cast<char*>(message->req_data),
                                                 size_t(message->req_length));
        if (only->react) only->react(*event);
        return 0;
    }
    void tell(const std::string& what) { story += (story.empty() ? "" : " ") + what; }
    void tell(int result) { tell(std::to_string(result)); }
    // Adds nothing when all is well, so a story that expects no such words proves that the thread
    // was the right one.
    void tell_thread(const std::string& what) {  // when it isn't the application's
        if (std::this_thread::get_id() != thread) tell(what + " on another thread");
    }

    // Port 0 lets the system choose a free one, which port_of asks for afterwards. What the
    // creation itself has told is dropped, so the story begins with the first client.
    CONN_HANDLE* serve(int protocol, const char* name) {
        CONN_CREATE info{};
        info.protoid = protocol;
        info.cookie = const_cast<char*>(name);
        CONN_ADDRESS any;
        ConnInitPortAddress(&any, 0);
        CONN_HANDLE* server = nullptr;
        EXPECT_EQ(ConnCreateServer(&info, on_event, &any, 100, &server), CONN_SUCCESS);
        story.clear();
        return server;
    }
    static int port_of(CONN_HANDLE* server) {
        int port = 0;
        EXPECT_EQ(ConnIoCtl(server, PORT_GET_SOCKPORT, &port, sizeof port), CONN_SUCCESS);
        return port;
    }
    static std::unique_ptr<Peer> come_to(CONN_HANDLE* server) { return Peer::connected(port_of(server)); }

    // Until this many events wait, where the network's work is done by a thread of the library.
    void let_wait(size_t events) const {
        // The network thread adds to these while the test looks, hence the lock. It is given up
        // between two looks, or that thread could never add what is waited for.
        const auto waiting = [] {
            const Locked hold(ConnLibInstance()->lock);
            return ConnLibInstance()->untold.size();
        };
        // In the other modes the condition is false at once and nothing is waited for, as no
        // thread collects events there. A client that has come counts for two, its events 0 and 1.
        // A failed ASSERT leaves only this function; the program of the story goes on.
        for (Patience patience(30'000); mode_ == CONN_NETWORK_THREAD && waiting() < events;) {
            ASSERT_FALSE(patience.is_over());
            ConnSleep(1);
        }
    }
    // Until no more is read of the last one, where a thread of the library does that.
    void let_input_wait() const {
        // Asks about the connection in `last`, so one of its events must have been told before.
        // UNTOLD is one of several reasons for a pause; the others don't count here.
        const auto waits = [&] {
            const Locked hold(ConnLibInstance()->lock);
            return ConnLibInstance()->find(last)->transport().is_paused(FDPort::UNTOLD);
        };
        for (Patience patience(30'000); mode_ == CONN_NETWORK_THREAD && !waits(); ConnSleep(1))
            ASSERT_FALSE(patience.is_over());
    }
    void let_library_work() const {  // without a poll, if it can
        // With a network thread a poll would also tell what waits, and the test could no longer
        // say that the library has worked by itself. In the other modes the poll is what does the
        // work.
        if (mode_ == CONN_NETWORK_THREAD)
            ConnSleep(1);
        else
            ConnPoll(CONN_POLL_ALL, 1, nullptr);
    }
    // Polls until the story ends so, and then a little on.
    void poll_to(const std::string& end) const {
        // An empty `end` fits every story, so poll_to("") is satisfied at once and leaves just the
        // three polls below. They give an event that must not come its chance to show up and spoil
        // the story.
        EXPECT_TRUE(poll_until([&] { return story.ends_with(end); })) << story;
        for (int i = 0; i < 3; ++i) ConnPoll(CONN_POLL_ALL, 2, nullptr);
    }

    static Teller* only;
    std::string story;
    CONN_HANDLE* last = nullptr;  // whose event came last
    // Called at the end of on_event, after the event has been written down. What it throws leaves
    // through on_event.
    std::function<void(CONN_EVENT&)> react;
    const std::thread::id thread = std::this_thread::get_id();

private:
    const ConnStartMode mode_;
};
Teller* Teller::only;

// One program and the exact story it must leave behind. The program is a plain function pointer,
// so the lambdas below capture nothing and get all they need from the Teller.
struct Story {
    const char* name;
    void (*program)(Teller&);
    const char* expected;
};
// GoogleTest finds this by its name and prints the story's name for a failed parameter in place of
// its bytes.
void PrintTo(const Story& story, std::ostream* out) {
    *out << story.name;
}

char* name(const char* text) {
    return const_cast<char*>(text);
}

// How to read the stories: a letter or name with a number is a cookie and its event, a number
// alone is the result of a call. The reactions below show which is which: 1 is
// CONN_EVENT_ACCEPTED, 2 CONN_EVENT_CONNECTED, 3 CONN_EVENT_INPUT, 4 CONN_EVENT_REQUEST, 8
// CONN_EVENT_EXCEPTION. So "s4=x 0" is a message "x" for cookie "s", and then a call that returned
// 0.
const Story stories[] = {
    {"LaterEventsCarryTheNewCookie",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_SIMPLE, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         peer->write(frame("x"));
         a.let_wait(1);
         // With a network thread the message already waits when the cookie changes. ConnLib::call
         // fills in the cookie only as it tells the event, hence "new4" and not "s4".
         ConnSetupConnection(a.last, 0, name("new"));
         a.poll_to("=x");
     },
     "s0 s1 new4=x"},

    {"AcceptedConnectionsTakeWhatTheirServerHasByNow",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         const auto peer = a.come_to(server);
         a.let_wait(2);
         // The client has come, but its events 0 and 1 haven't been told where a network thread
         // left them. Its settings are taken over at event 0, so it gets the cookie and the
         // protocol that the server has by then. That the frame arrives as event 4 proves the
         // protocol; plain TCP would give event 3 with the length bytes in it.
         ConnSetupConnection(server, 0, name("new"));
         protocol* table = &conn_simple_protocol;
         a.tell(ConnIoCtl(server, CONNLIB_SET_PROTOCOL, &table, sizeof table));
         peer->write(frame("x"));
         a.poll_to("=x");
     },
     "0 new0 new1 new4=x"},

    {"NobodyHearsOfAClosedServersClients",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         const auto peer = a.come_to(server);
         a.let_wait(2);
         // With a network thread the client's events 0 and 1 still wait here. They must go with
         // the server, or the application would hear of a client whose server it has closed. Hence
         // the empty story.
         ConnClose(server, 0);
         poll_until([&] { return peer->at_end() || recv(peer->fd(), nullptr, 0, MSG_DONTWAIT) < 0; });
         a.poll_to("");
     },
     ""},

    {"AProtocolMayBeChosenAtEvent1",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         // The choice is made inside event 1, while the frame may have arrived long before. Its
         // bytes must not be taken for plain TCP input until this callback has returned, or the
         // story would show event 3 instead of 4.
         a.react = [](CONN_EVENT& event) {
             if (event.event != CONN_EVENT_ACCEPTED) return;
             protocol* table = &conn_simple_protocol;
             EXPECT_EQ(ConnIoCtl(event.handle, CONNLIB_SET_PROTOCOL, &table, sizeof table), CONN_SUCCESS);
         };
         const auto peer = a.come_to(server);
         peer->write(frame("x"));
         a.let_wait(2);
         a.poll_to("=x");
     },
     "s0 s1 s4=x"},

    {"ACallbackMayWaitForTheFirstWordsOfWhoCame",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         a.react = [&](CONN_EVENT& event) {
             if (event.event != CONN_EVENT_ACCEPTED) return;
             // The poll runs inside the callback of the same connection, and its event 3 must be
             // told there all the same. It comes through on_event, which makes the story longer,
             // and that ends the loop. Patience keeps a failure from hanging the test.
             for (Patience patience(30'000); !a.story.ends_with("=x") && !patience.is_over();)
                 ConnPollConnection(event.handle, CONN_POLL_CONNECTION, 1000, nullptr);
             a.tell("heard");
         };
         const auto peer = a.come_to(server);
         peer->write("x");
         a.poll_to("heard");
     },
     "s0 s1 s3=x heard"},

    {"ACallbackMayWaitForTheFirstWordsOfItsServer",
     [](Teller& a) {
         const auto server = Peer::listening();
         // As above for a connection that the application has opened itself, and with a poll for
         // all instead of one for this connection.
         a.react = [&](CONN_EVENT& event) {
             if (event.event != CONN_EVENT_CONNECTED) return;
             for (Patience patience(30'000); !a.story.ends_with("=x") && !patience.is_over();)
                 ConnPoll(CONN_POLL_ALL, 1000, nullptr);
             a.tell("heard");
         };
         CONN_CREATE info{};
         info.protoid = CONN_PROTO_TCP;
         info.flags = CONN_ASYNC;
         info.cookie = name("c");
         CONN_ADDRESS address;
         ConnInitHostPortAddress(&address, "127.0.0.1", server->port());
         CONN_HANDLE* client = nullptr;
         // Whether a connection within the machine is ready at once isn't certain, so each result
         // up to CONN_PENDING will do.
         EXPECT_LE(ConnConnect(&info, Teller::on_event, &address, &client), CONN_PENDING);
         const auto peer = server->accepted();
         peer->write("x");
         a.poll_to("heard");
     },
     "c0 c2 c3=x heard"},

    {"ACallbackMayWaitForAnAnswerBehindMuch",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_SIMPLE, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         std::string much;
         // 20,000 frames of 5 bytes are 100,000 bytes, enough for a network thread to stop
         // reading. The answer is written behind them, so the poll inside the callback reaches it
         // only if reading goes on there.
         for (int i = 0; i < 20'000; ++i) much += frame("x");
         peer->write(much);
         a.let_input_wait();
         a.react = [&](CONN_EVENT& event) {
             a.react = nullptr;
             peer->write(frame("answer"));
             for (Patience patience(30'000); !a.story.ends_with("=answer") && !patience.is_over();)
                 ConnPollConnection(event.handle, CONN_POLL_CONNECTION, 1000, nullptr);
             // How many messages come before the answer, and in how many events, differs from run
             // to run. The story is replaced by the one word that matters.
             a.story = a.story.ends_with("=answer") ? "heard" : "waited in vain";
         };
         a.poll_to("heard");
     },
     "heard"},

    // It is closed once more, at once, and the peer reads only when it has said all.
    {"WhatWasWrittenLeavesAlsoWhenNobodyHearsTheInputThatWaits",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_SIMPLE, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         std::string much;
         // 4,000,000 frames of 5 bytes are 20,000,000 bytes, far more than the sockets take at
         // once. So most of what ConnWrite gets is still with the library when the connection is
         // closed.
         for (int i = 0; i < 4'000'000; ++i) much += frame("x");
         peer->write(much.substr(0, 100'000));
         a.let_input_wait();
         a.tell(ConnWrite(a.last, much.data(), much.size(), nullptr));
         a.tell(ConnClose(a.last, 1));
         a.tell(ConnClose(a.last, 0));
         size_t said = 0, got = 0;
         EXPECT_TRUE(poll_until([&] {
             // The peer reads nothing before it has sent all. If the library stopped taking input
             // that nobody will hear, the peer could never finish sending, and what was written to
             // it would never leave. A send that would block returns -1, which counts as 0 bytes.
             if (said < much.size())
                 said += size_t(std::max<ssize_t>(
                     send(peer->fd(), much.data() + said, much.size() - said, MSG_DONTWAIT), 0));
             else
                 got += peer->read(1'000'000);
             return got >= much.size();
         })) << said
             << " said, " << got << " got";
     },
     "s0 s1 0 2 1015"},

    {"KeepAlivesBeforeEvent1AreAnswered",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_SETUP, "s");
         const auto peer = a.come_to(server);
         a.let_wait(2);
         peer->write("p2P" + std::string("\0\0\1", 3));
         // Keep-alive and frame come in one piece, so the library has to answer the first part and
         // keep the second for later. The length 3 is given because the text begins with zero
         // bytes, at which a plain C string would end.
         peer->write("p2P" + std::string("\0\0\2", 3) + frame("x"));
         std::string answers;
         // Two answers of 6 bytes make 12. With a network thread nothing is polled here, so both
         // must leave before event 1 has been told.
         for (Patience patience(30'000); answers.size() < 12 && !patience.is_over();
              answers += peer->read_text())
             a.let_library_work();
         EXPECT_EQ(answers, "p2p" + std::string("\0\0\1", 3) + "p2p" + std::string("\0\0\2", 3));
         a.poll_to("=x");
     },
     "s0 s1 s4=x"},

    {"AResetBeforeEvent1IsNoOrderlyEnd",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_ADDP, "s");
         const auto peer = a.come_to(server);
         a.let_wait(2);
         peer->reset();
         const auto next = a.come_to(server);  // by then the reset has been seen
         // The events 0 and 1 of both clients make four.
         a.let_wait(4);
         a.react = [&](CONN_EVENT& event) {
             // Tells the two ways to end apart. The reset is seen before the application has heard
             // of the client, and ECONNRESET must be kept until event 8 is told at last.
             if (event.event == CONN_EVENT_EXCEPTION)
                 a.tell(static_cast<const PORT_ERROR_INFO*>(event.data)->err == ECONNRESET ? "reset" : "end");
         };
         a.poll_to("reset");
     },
     "s0 s1 s0 s1 s8 reset"},

    {"KeepAlivesAreAnsweredWhenOnePauseIsOverAndAnotherIsNot",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_ADDP, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         {
             // Pauses the input for two reasons and takes back one, so the connection stays paused
             // for UNTOLD. Resuming for one reason must neither lift the other nor stop
             // keep-alives from being answered. The braces give the lock back before the peer
             // writes, as a network thread needs it to read.
             const Locked hold(ConnLibInstance()->lock);
             FDPort& transport = ConnLibInstance()->find(a.last)->transport();
             transport.pause_input(FDPort::HELD_BACK);
             transport.pause_input(FDPort::UNTOLD);
             transport.resume_input(FDPort::HELD_BACK);
         }
         peer->write("p2P" + std::string("\0\0\1", 3));
         std::string answer;
         for (Patience patience(30'000); answer.empty() && !patience.is_over(); answer = peer->read_text())
             a.let_library_work();
         a.tell(answer.substr(0, 3));
     },
     "s0 s1 p2p"},

    {"KeepAlivesBehindUntakenMessagesAreAnswered",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_ADDP, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         a.story.clear();
         for (int i = 0; i < 30; ++i) {
             peer->write(frame("x"));
             a.let_wait(1);
         }
         // Stands behind 30 messages. With a network thread the application has taken none of
         // them, and the answer must come nevertheless.
         peer->write("p2P" + std::string("\0\0\1", 3));
         std::string answer;
         for (Patience patience(30'000); answer.empty() && !patience.is_over(); answer = peer->read_text())
             a.let_library_work();
         EXPECT_EQ(answer.size(), 6u);
         // Counts the messages rather than the events, as one event may bring several of them.
         poll_until([&] { return std::count(a.story.begin(), a.story.end(), 'x') == 30; });
         a.tell(static_cast<int>(std::count(a.story.begin(), a.story.end(), 'x')));
         // Leaves only what follows the last blank, the count: "s4=x s4=x 30" becomes "30". How
         // the messages were spread over events doesn't matter.
         a.story.erase(0, a.story.rfind(' ') + 1);
     },
     "30"},

    {"AClosedConnectionsNumberIsNobodysUntilThatIsTold",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         auto first = a.come_to(server);
         a.poll_to("s1");
         CONN_HANDLE* const gone = a.last;
         ConnSetupConnection(gone, 0, name("gone"));
         // So much can't leave at once. The close below has to wait for it, and the peer's reset
         // then ends the connection.
         const std::string much(20'000'000, 'x');
         ConnWrite(gone, much.data(), much.size(), nullptr);
         first->write("late");
         a.let_wait(1);
         a.tell(ConnClose(gone, 1));
         first->reset();
         a.let_wait(2);
         // The system gives a new socket the lowest free number. If the closed connection had
         // given its own back by now, the stranger could get it, and "late" would be told as his.
         const auto stranger = a.come_to(server);
         a.react = [&](CONN_EVENT& event) {
             // Would send "answer" to the stranger if the old input were told under his number.
             // That is why he must have read nothing at the end.
             if (event.event == CONN_EVENT_INPUT) ConnWrite(event.handle, "answer", 6, nullptr);
         };
         a.poll_to("s1");
         EXPECT_EQ(stranger->read_text(), "");
         // Whether "late" was still told before the end depends on the mode, so the story is
         // compared only from "gone10" on. If that is missing, nothing is left and the comparison
         // fails.
         a.story.erase(0, a.story.find("gone10"));
     },
     "gone10 s0 s1"},

    {"AnEventOfTheApplicationMayHaveNoData",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         peer->write("x");
         a.let_wait(1);
         CONN_EVENT event{};
         event.event = CONN_EVENT_EXCEPTION;
         // The application's own event is told within this call and doesn't queue up behind the
         // input that waits, so "s8" and the result 0 come before "s3=x". Its data is null, which
         // note_exception has to bear.
         a.tell(ConnDispatchEvent(a.last, &event));
         a.poll_to("=x");
     },
     "s0 s1 s8 0 s3=x"},

    {"NothingFollowsAClose",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         peer->write("x");
         a.let_wait(1);
         // The input that waits is dropped with the connection. Closed this way, it isn't told of
         // its end either, so the 0 of this call is the last word.
         a.tell(ConnClose(a.last, 0));
         a.poll_to("");
     },
     "s0 s1 0"},

    {"ASharedQueueHoldsNobodysMessagesBeforeHeIsAnnounced",
     [](Teller& a) {
         static conn_queue shared;
         // Static because the handlers are plain functions and can't capture it. Cleared because
         // the program runs once in each mode and would find what the last run left.
         shared = {};
         const int server = conn_create_server(
             0, 5,
             [](int) { Teller::only->tell(conn_queue_is_empty(&shared) ? "new" : "new with messages"); },
             [](int) {}, &shared);
         conn_set_request_handler(server, [](conn_queue* queue) {
             while (const RequestOwner message = next_request(queue)) Teller::only->tell("message");
         });
         const auto peer = a.come_to(handle_of(server));
         peer->write(frame("x"));
         // With a network thread the message has arrived before the client is announced. It may
         // enter the shared queue only afterwards, or the first handler would say "new with
         // messages".
         a.let_wait(2);
         a.poll_to("message");
     },
     "new message"},

    {"AHandlerHearsOfTheMessagesThatCameBeforeIt",
     [](Teller& a) {
         const auto listens = Peer::listening();
         const int client = conn_connect_to_server("127.0.0.1", listens->port(), nullptr, nullptr);
         const auto peer = listens->accepted();
         peer->write(frame("x"));
         ASSERT_TRUE(
             poll_until([&] { return !conn_queue_is_empty(conn_find_no_lock(client)->conn_input_queue); }));
         // Set only after the message lies in the queue, when nobody was there to be called for
         // it. The new handler must hear of it although nothing more arrives.
         conn_set_request_handler(client, [](conn_queue* queue) {
             while (const RequestOwner message = next_request(queue)) Teller::only->tell("message");
         });
         a.poll_to("message");
     },
     "message"},

    {"AServerWithoutHandlersHearsFromTheMainLoop",
     [](Teller& a) {
         conn_queue queue{};
         const int server = conn_create_server(0, 5, nullptr, nullptr, &queue);
         const auto peer = a.come_to(handle_of(server));
         peer->write(frame("x"));
         // There is no handler that could end this loop. It must return by itself once a message
         // lies in the queue.
         conn_main_loop();
         const RequestOwner message = next_request(&queue);
         ASSERT_TRUE(message);
         // Gets the bare text and its length. The peer expects a whole frame back, so the library
         // has to add the length bytes.
         conn_write(message->req_socket, message->req_data, message->req_length);
         std::string answer;
         poll_until([&] { return !(answer += peer->read_text()).empty(); });
         a.tell(answer == frame("x") ? "answered" : "not answered");
         conn_close(message->req_socket);
         conn_close(server);
     },
     "answered"},

    {"AnAnswerIsStillThereWhenItsPeerHasLeft",
     [](Teller& a) {
         // Far longer than any test may run. A poll that overlooks the message or the end doesn't
         // return late but hangs.
         constexpr int hour = 3'600'000;
         const auto listens = Peer::listening();
         conn_queue queue{};
         const auto failed = [](int fd) { return conn_close(fd); };
         // The two ways to wait: for this connection alone with a queue given by the caller, and
         // for all with the connection's own queue.
         const std::pair<conn_queue*, int> ways[] = {{&queue, CONN_POLL_CONNECTION},
                                                     {nullptr, CONN_POLL_ALL}};
         for (const auto& [given, mode] : ways) {
             const int client = conn_connect_to_server("127.0.0.1", listens->port(), failed, given);
             const auto peer = listens->accepted();
             peer->write(frame("x"));
             peer->leave();
             a.let_wait(2);
             a.tell(conn_scan_socket_msec(client, hour, mode));
             const connection* record = conn_find_no_lock(client);
             // The end has arrived behind the message, but the first poll must return with the
             // message alone. If it told the end as well, `failed` would close the connection, and
             // there would be no record to take it from. The end comes with the second poll, and
             // the third finds no connection.
             a.tell(record && next_request(record->conn_input_queue) ? "message" : "nothing");
             a.tell(conn_scan_socket_msec(client, hour, mode));
             a.tell(conn_scan_socket_msec(client, hour, mode));
         }
     },
     "1 message 0 -1 1 message 0 -1"},

    {"WhoHasClosedHisHalfGetsHisAnswer",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_SIMPLE, "s");
         for (const bool closes : {false, true}) {
             a.react = [&](CONN_EVENT& event) {
                 if (event.event == CONN_EVENT_EXCEPTION) ConnClose(event.handle, 0);
                 if (event.event != CONN_EVENT_REQUEST) return;
                 a.tell(ConnWrite(event.handle, "y", 1, nullptr));
                 // It may have left by now. Then nothing more is told.
                 if (closes && ConnClose(event.handle, 2) == CONN_SUCCESS) a.tell("s10");
             };
             const auto peer = a.come_to(server);
             a.poll_to("s1");
             peer->write(frame("x"));
             // The peer sends no more but can still read, which to the library looks like the end
             // of input. The answer has to reach him all the same.
             shutdown(peer->fd(), SHUT_WR);
             a.let_wait(2);
             a.poll_to(closes ? "s10" : "s8");
             EXPECT_EQ(peer->read_text(), frame("y"));
         }
     },
     "s0 s1 s4=x 0 s8 s0 s1 s4=x 0 s10"},

    {"WhoHasClosedHisHalfGetsALongAnswer",
     [](Teller& a) {
         const std::string answer(30'000'000, 'y');
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         a.react = [&](CONN_EVENT& event) {
             if (event.event == CONN_EVENT_INPUT)
                 ConnWrite(event.handle, answer.data(), answer.size(), nullptr);
             // Runs while most of the 30,000,000 bytes haven't left, as the peer has read nothing
             // yet. Closing with 1 must not lose the rest; the loop below counts every byte, and
             // event 10 comes only when they are through.
             if (event.event == CONN_EVENT_EXCEPTION) a.tell(ConnClose(event.handle, 1));
         };
         const auto peer = a.come_to(server);
         peer->write("x");
         shutdown(peer->fd(), SHUT_WR);
         a.poll_to("2");
         size_t got = 0;
         poll_until([&] { return (got += peer->read(1'000'000)) == answer.size(); });
         EXPECT_EQ(got, answer.size());
         a.poll_to("10");
     },
     "s0 s1 s3=x s8 2 s10"},

    {"APollOfAServerTellsWhoHasCome",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         const auto first = a.come_to(server);
         // Nothing happens to the server's own connection, only a client comes. That must end the
         // poll with 0, or the test would hang for an hour.
         a.tell(ConnPollConnection(server, CONN_POLL_CONNECTION, 3'600'000, nullptr));
         const auto second = a.come_to(server);
         fd_set set{};
         FD_SET(number_of(server), &set);
         // The same through a set of numbers. Afterwards the set must still hold the server's
         // number, as that is how the caller learns who had news.
         a.tell(_ConnPoll(&set, CONN_POLL_ALL, 3'600'000, nullptr));
         a.tell(FD_ISSET(number_of(server), &set) ? "in the set" : "not in the set");
     },
     "s0 s1 0 s0 s1 0 in the set"},

    {"AClosedServersPortIsFreeAtOnce",
     [](Teller& a) {
         int taken = 0;
         for (const int protocol : {CONN_PROTO_TCP, CONN_PROTO_UDP}) {
             CONN_HANDLE* server = a.serve(protocol, "s");
             CONN_CREATE info{};
             info.protoid = protocol;
             CONN_ADDRESS same;
             ConnInitPortAddress(&same, Teller::port_of(server));
             for (int round = 0; round < 50; ++round) {
                 ConnClose(server, 0);
                 // Takes the address that the line above has just given up, and overwrites
                 // `server` with the new handle. Fifty rounds for each protocol, and each failure
                 // adds to `taken`, so the story must end with 0. The callback isn't on_event,
                 // which would want a cookie.
                 taken += ConnCreateServer(&info, ConnDefaultEventProc, &same, 100, &server) != CONN_SUCCESS;
                 int state = 0;
                 ConnIoCtl(server, PORT_GET_STATE, &state, sizeof state);
                 taken += protocol == CONN_PROTO_TCP && state != PORT_STATE_LISTEN;
             }
         }
         a.tell(taken);
     },
     "0"},

    {"TimersHaveTheirTurnWhileMessagesKeepComing",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_SIMPLE, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         // Each of the first three messages brings the next one, so while the poll tells one,
         // another is already there.
         int more = 3;
         a.react = [&](CONN_EVENT& event) {
             if (event.event != CONN_EVENT_REQUEST || !more--) return;
             peer->write(frame("y"));
             a.let_wait(1);
         };
         peer->write(frame("x"));
         a.let_wait(1);
         CONN_CREATE info{};
         info.cookie = name("timer");
         CONN_HTIMER* timer = nullptr;
         // Due at once. The single poll below must get to it after the first message, though a
         // second waits by then: "s4=x timer12", with no "s4=y" between or behind.
         ConnCreateTimer(&info, Teller::on_event, 0, &timer);
         ConnPoll(CONN_POLL_ALL, 1000, nullptr);
     },
     "s0 s1 s4=x timer12"},

    {"ABackgroundTasksHandleDeletesNone",
     [](Teller& a) {
         CONN_CREATE info{};
         info.flags = CONN_TIMER_BACKGROUND;
         CONN_HTIMER* timer = nullptr;
         a.tell(ConnCreateTimer(&info, nullptr, 0, &timer));
         for (const char* each : {"first", "second"}) {
             info.cookie = name(each);
             ConnCreateTimer(&info, Teller::on_event, 0, &timer);
         }
         // `timer` was passed to three creations, of which the first failed for want of a
         // callback. Background timers give no handle that deletes them, so this call fails and
         // both still fire, in the order of their creation.
         a.tell(ConnDeleteTimer(&timer));
         a.poll_to("second12");
     },
     "1014 1019 first12 second12"},

    {"ADeletedTimerIsSilent",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         CONN_HTIMER *of_connection = nullptr, *plain = nullptr;
         CONN_CREATE info{};
         info.cookie = name("plain");
         ConnCreateConnectionTimer(server, 0, 0, &of_connection);
         ConnCreateTimer(&info, Teller::on_event, 0, &plain);
         // Both timers are due well before they are deleted, but no poll has told them yet.
         // Deleting has to take back an event that is due, too.
         ConnSleep(5);
         a.tell(ConnDeleteTimer(&of_connection));
         a.tell(ConnDeleteTimer(&plain));
         a.poll_to("");
     },
     "0 0"},

    {"AFixedRateCatchesUp",
     [](Teller& a) {
         static int beats;
         beats = 0;
         CONN_CREATE info{};
         info.flags = CONN_TIMER_FIXED_RATE;
         CONN_HTIMER* timer = nullptr;
         const auto beat = [](CONN_EVENT*) { return ++beats, 0; };
         ConnCreateTimer(&info, beat, 10, &timer);
         // With a period of 10 ms, beats are due at 10, 20 and so on up to 100, which makes ten.
         // The one call below must make up for all of them. The sleep may last longer, so more
         // than ten is right, too.
         ConnSleep(105);
         conn_process_timers(nullptr);
         a.tell(beats >= 10 ? "all" : "some");
         ConnDeleteTimer(&timer);
     },
     "all"},

    {"AFixedDelayDoesNot",
     [](Teller& a) {
         static int beats;
         beats = 0;
         CONN_CREATE info{};
         info.flags = CONN_TIMER_FIXED_DELAY;
         CONN_HTIMER* timer = nullptr;
         const auto beat = [](CONN_EVENT*) { return ++beats, 0; };
         ConnCreateTimer(&info, beat, 10, &timer);
         ConnSleep(105);
         conn_process_timers(nullptr);
         // Here the next beat is counted from the last one, not from the start. After the same 105
         // ms the beats that were missed aren't made up for, and fewer than ten come.
         a.tell(beats < 10 ? "some" : "all");
         ConnDeleteTimer(&timer);
     },
     "some"},

    {"ATimerThatTakesLongerThanItsPeriodLeavesTimeToOthers",
     [](Teller& a) {
         static int beats;
         beats = 0;
         CONN_CREATE info{};
         info.flags = CONN_TIMER_FIXED_RATE;
         CONN_HTIMER* timer = nullptr;
         // Each beat takes 5 ms while the period is 1 ms, so a timer that catches up is always
         // behind and gets further behind with every beat.
         const auto beat = [](CONN_EVENT*) { return ++beats, ConnSleep(5); };
         ConnCreateTimer(&info, beat, 1, &timer);
         ConnPoll(CONN_POLL_ALL, 1000, nullptr);
         // A hundred beats would take at least 500 ms. Fewer show that the poll has returned
         // although the timer still had beats to make up for.
         a.tell(beats > 0 && beats < 100 ? "some" : "none or all");
         ConnDeleteTimer(&timer);
     },
     "some"},

    {"APollOfASetLeavesTheOthers",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         const auto first = a.come_to(server);
         a.poll_to("s1");
         ConnSetupConnection(a.last, 0, name("a"));
         const auto second = a.come_to(server);
         a.poll_to("s0 s1");
         ConnSetupConnection(a.last, 0, name("b"));
         first->write("x");
         second->write("y");
         a.let_wait(2);
         fd_set set{};
         // `last` is the second client, "b". Input waits for both, but only b's may be told by the
         // poll of this set. The input of "a" comes with the next poll for all and isn't lost.
         FD_SET(number_of(a.last), &set);
         a.tell(_ConnPoll(&set, CONN_POLL_ALL, 1000, nullptr));
         a.poll_to("a3=x");
     },
     "s0 s1 s0 s1 b3=y 0 a3=x"},

    {"APollOfOneTellsItsEnd",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         CONN_HANDLE* const closing = a.last;
         const std::string much(20'000'000, 'x');
         ConnWrite(closing, much.data(), much.size(), nullptr);
         a.tell(ConnClose(closing, 1));
         peer->reset();
         a.let_wait(1);
         // Polls nothing but the closing connection, so event 10 has to come from this poll. Once
         // it is told the handle is no longer good, and the error of the next poll ends the loop.
         while (ConnPollConnection(closing, CONN_POLL_CONNECTION, 1000, nullptr) < CONN_ERROR_INIT) {
         }
     },
     "s0 s1 2 s10"},

    {"AFailedOneCanNotBePolled",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         peer->leave();
         a.poll_to("s8");
         // Nothing more can come from this connection, so the poll must fail at once and not wait
         // its hour.
         a.tell(ConnPollConnection(a.last, CONN_POLL_CONNECTION, 3'600'000, nullptr));
     },
     "s0 s1 s8 1015"},

    {"OneWhoseAddressIsStillAskedForCanBePolled",
     [](Teller& a) {
         gdns_set_gdns_server("127.0.0.9");  // where nobody answers
         conn_gdns_enabled = 1;
         CONN_CREATE info{};
         info.protoid = CONN_PROTO_TCP;
         info.flags = CONN_ASYNC;
         info.cookie = name("c");
         CONN_ADDRESS address;
         ConnInitHostPortAddress(&address, "somewhere.test", 1);
         CONN_HANDLE* client = nullptr;
         a.tell(ConnConnect(&info, Teller::on_event, &address, &client));
         a.tell(ConnPollConnection(client, CONN_POLL_CONNECTION, 1, nullptr));
         // Both settings hold for the whole process and would disturb the lookups of later
         // programs.
         conn_gdns_enabled = 0;
         gdns_set_gdns_server(nullptr);
     },
     "c0 0 5"},

    {"ALookLeavesAllAsItIs",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         constexpr int look = CONN_POLL_CONNECTION | CONN_POLL_LOOK;
         // Nothing has come yet, so the millisecond passes and the result is 5. The two looks
         // further down find input and give 0.
         a.tell(ConnPollConnection(a.last, look, 1, nullptr));
         ConnWrite(a.last, "?", 1, nullptr);
         std::thread answers([&] {
             char question;
             EXPECT_EQ(recv(peer->fd(), &question, 1, 0), 1);
             peer->write("x");
         });
         a.tell(ConnPollConnection(a.last, look, 30'000, nullptr));
         // The same look again. It gives 0 once more because the first has neither told the input
         // nor taken it. "s3=x" comes only with the real poll, and just once.
         a.tell(ConnPollConnection(a.last, look, 30'000, nullptr));
         a.poll_to("=x");
         answers.join();
     },
     "s0 s1 5 0 0 s3=x"},

    {"WhatACallbackThrowsComesOutOfThePoll",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_SIMPLE, "s");
         a.react = [](CONN_EVENT& event) {
             // on_event has taken the message and written it down by now, so "s4=x" stands in the
             // story before "thrown".
             if (event.event == CONN_EVENT_REQUEST) throw event.event;
         };
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         for (const std::string text : {"x", "y"}) {
             peer->write(frame(text));
             // The story never ends with "nothing", so only the exception ends this poll. The
             // second round shows that the connection still works after the first throw.
             EXPECT_THROW(a.poll_to("nothing"), int);
             a.tell("thrown");
         }
         peer->leave();
         a.poll_to("s8");
     },
     "s0 s1 s4=x thrown s4=y thrown s8"},

    {"APollForAnAnswerIsNotEndedByTheQuestionThatLeaves",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         for (const int mode : {CONN_POLL_CONNECTION, CONN_POLL_ALL}) {
             ConnWrite(a.last, "?", 1, nullptr);
             std::thread answers([&] {
                 char question;
                 EXPECT_EQ(recv(peer->fd(), &question, 1, 0), 1);
                 // Gives the question time to leave long before the answer comes. A poll that
                 // ended with the question would put its 0 before "s3=x".
                 ConnSleep(20);
                 peer->write("x");
             });
             a.tell(ConnPollConnection(a.last, mode, 30'000, nullptr));
             answers.join();
         }
     },
     "s0 s1 s3=x 0 s3=x 0"},

    {"AnAnswerLeavesBeforeAllOthersAreWorkedOut",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         const std::unique_ptr<Peer> peers[] = {a.come_to(server), a.come_to(server)};
         // The longer ending makes sure that both clients are there. "s0 s1" would fit after the
         // first one.
         a.poll_to("s1 s0 s1");
         int questions = 0;
         a.react = [&](CONN_EVENT& event) {
             if (event.event != CONN_EVENT_INPUT) return;
             ConnWrite(event.handle, "!", 1, nullptr);
             // The first question is answered, and then the application is busy for a while
             // without a poll.
             if (++questions == 1) return static_cast<void>(ConnSleep(250));
             const auto has_answer = [](const auto& each) { return each->read(1) == 1; };
             // Which client is told first isn't certain, so a byte at either will do. The loop
             // sleeps and doesn't poll, so the answer must have left without the application
             // returning to its poll.
             for (Patience patience(10'000); std::none_of(std::begin(peers), std::end(peers), has_answer);) {
                 if (patience.is_over()) return;
                 ConnSleep(1);
             }
             a.tell("answered");
         };
         for (const auto& each : peers) each->write("?");
         a.poll_to("answered");
     },
     "s0 s1 s0 s1 s3=? s3=? answered"},

    {"ALibraryEndsWhileAQueryHoldsAConnection",
     [](Teller& a) {
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         ConnSetupConnection(server, 7, name("s"));
         void* cookie = nullptr;
         // Holds on to the connection and is never given back. ConnCleanup must succeed
         // nevertheless.
         a.tell(ConnQueryConnection(server, 7, &cookie));
         a.tell(ConnCleanup(nullptr));
         // Started again because the destructor cleans up once more.
         a.start();
     },
     "0 0"},

    {"AllIsCalledOnTheApplicationsThread",
     [](Teller& a) {
         static bool holds;  // what the hooks give up and take back
         holds = true;
         ConnSetLockHook(
             [] {
                 Teller::only->tell_thread("pre-wait hook");
                 // The hooks must come in pairs: give up, take back, give up. Two of the same kind
                 // in a row find `holds` with the wrong value.
                 EXPECT_TRUE(std::exchange(holds, false));
             },
             [] {
                 Teller::only->tell_thread("post-wait hook");
                 EXPECT_FALSE(std::exchange(holds, true));
             });
         const auto before = conn_set_closed_callback([](connection*) {
             Teller::only->tell_thread("closed");
             Teller::only->tell("closed");
             return 0;
         });
         CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
         const auto peer = a.come_to(server);
         a.poll_to("s1");
         const std::string much(20'000'000, 'x');
         ConnWrite(a.last, much.data(), much.size(), nullptr);
         // The close can't finish before the reset. The callback for closed connections is then
         // called before the connection's own event, hence "closed s10".
         a.tell(ConnClose(a.last, 1));
         peer->reset();
         a.poll_to("s10");
         // The server is closed at once and gets no event 10, but the process-wide callback hears
         // of it: the last "closed".
         ConnClose(server, 0);
         ConnSetLockHook(nullptr, nullptr);
         // Hook and callback outlive this program, so they are put back before the next one runs.
         conn_set_closed_callback(before);
     },
     "s0 s1 2 closed s10 closed"},
};

class ThreadModes : public testing::TestWithParam<std::tuple<ConnStartMode, Story>> {};

TEST_P(ThreadModes, TellTheSame) {
    const auto& [mode, story] = GetParam();
    Teller application(mode);
    // A failed ASSERT in a program leaves only the program. The story is compared even then.
    story.program(application);
    EXPECT_EQ(application.story, story.expected);
}

// The application still uses the handle of a connection that has ended.
TEST(NetworkThread, NobodyIsHeardOfBeforeHeIsAnnounced) {
    Teller a(CONN_NETWORK_THREAD);
    CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
    const auto first = a.come_to(server);
    a.poll_to("s1");
    CONN_HANDLE* const stale = a.last;
    // Opened while the first connection still has its number. A socket made after the close would
    // take that number itself, and the accepted connection would get another.
    const Peer second(socket(AF_INET, SOCK_STREAM, 0));
    ConnClose(stale, 0);
    second.connect_to(a.port_of(server));
    a.let_wait(2);
    CONN_EVENT event{};
    event.event = CONN_EVENT_EXCEPTION;
    // The stale handle now means the new client, whose events 0 and 1 still wait. An event of the
    // application normally passes what waits, but not before the connection is announced, so "s8"
    // must come third.
    ASSERT_EQ(ConnDispatchEvent(stale, &event), CONN_SUCCESS) << "its number is the next one's";
    a.poll_to("s8");
    EXPECT_EQ(a.story, "s0 s1 s0 s1 s8");
}

// Else an application that also works between its polls would fall ever further behind.
TEST(NetworkThread, OnePollTellsAllThatWaitsWhileNoTimerIsDue) {
    Teller a(CONN_NETWORK_THREAD);
    CONN_HANDLE* const server = a.serve(CONN_PROTO_TCP, "s");
    const auto one = a.come_to(server), other = a.come_to(server);
    a.let_wait(4);
    // Four events of 25 ms take 100 ms. One poll must tell them all, as the limit on its time
    // counts only when a timer is due, and there is none.
    a.react = [](CONN_EVENT&) { ConnSleep(25); };
    EXPECT_EQ(ConnPoll(CONN_POLL_ALL, 1000, nullptr), CONN_SUCCESS);
    EXPECT_EQ(a.story, "s0 s1 s0 s1");
}

// Runs each story in each mode. The story's name becomes part of the test's name, where GoogleTest
// allows only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(
    Stories, ThreadModes, testing::Combine(every_mode, testing::ValuesIn(stories)), [](const auto& of) {
        return std::string(std::get<1>(of.param).name) + "_" + mode_name({std::get<0>(of.param), 0});
    });

}  // namespace
