// Several threads use one instance: they poll it, connect, write, close, make and delete timers, all at once.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "connection/connlib.h"
#include "connection/core/engine.h"
#include "connection/options.h"
#include "connection/testing/application.h"
#include "connection/transport/fd_port.h"
#include "foundation/testing.h"

// The resolver below raises dns_was_asked as soon as it is entered and holds its answer back while
// dns_is_silent is set. A test can thus act while a lookup is under way. Whoever sets the flag
// must clear it again, else each later lookup waits until wait_until gives up.
static std::atomic<bool> dns_is_silent = false, dns_was_asked = false;

// In place of the system's. It also knows "both.test", which has an address of each kind.
int getaddrinfo(const char* host, const char* service, const addrinfo* wanted, addrinfo** found) {
    dns_was_asked = true;
    EXPECT_TRUE(wait_until([] { return !dns_is_silent; }));
    // RTLD_NEXT finds the definition that follows this one in the search order, which is the
    // system's. A call by name would come back here without end.
    const auto system = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (strcmp(host, "both.test") != 0) return system(host, service, wanted, found);
    const int result = system("::1", service, wanted, found);
    return result ? result : system("127.0.0.1", service, wanted, &(*found)->ai_next);
}

namespace {

// What every callback of a connection touches without a lock of its own: they must not overlap.
struct Conversation {
    int calls = 0;
    size_t next = 0;  // number of the message due
};

// What both fixtures share: an instance that the test's own thread starts, helper threads that
// join it, and servers on free ports. A test starts its helpers with threads, lets them poll, and
// joins them with join before the fixture calls end.
class SharedInstance {
protected:
    void start(int provider, int mode) {
        ASSERT_EQ(ConnStartup(provider, mode, nullptr), CONN_SUCCESS);
        ASSERT_EQ(ConnGetInstance(&instance), CONN_SUCCESS);
    }
    static void end() { EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS); }

    // Threads that have joined the instance, each with a number from 0 on.
    template <class Work>
    std::vector<std::thread> threads(int count, Work work) const {
        // Each thread has its own copy of work, but what work captures by reference has to live
        // until join. The instance is read in the new thread, so it must not be replaced by
        // another start before the threads have joined it.
        std::vector<std::thread> all;
        for (int i = 0; i < count; ++i)
            all.emplace_back([this, work, i] {
                EXPECT_EQ(ConnStartup(0, CONN_JOIN, instance), CONN_SUCCESS);
                work(i);
            });
        return all;
    }
    // Every test that starts threads has to come here: a std::thread that is destroyed while it
    // can still be joined ends the whole program.
    static void join(std::vector<std::thread>& all) {
        for (std::thread& each : all) each.join();
    }

    static CONN_HANDLE* serve(const CONN_CREATE& info, CONN_EVENT_PROC proc) {
        CONN_ADDRESS any;
        ConnInitPortAddress(&any, 0);
        CONN_HANDLE* server = nullptr;
        EXPECT_EQ(ConnCreateServer(&info, proc, &any, 100, &server), CONN_SUCCESS);
        return server;
    }
    static int port_of(CONN_HANDLE* server) {
        int port = 0;
        EXPECT_EQ(ConnIoCtl(server, PORT_GET_SOCKPORT, &port, sizeof port), CONN_SUCCESS);
        return port;
    }

    CONN_INSTANCE* instance = nullptr;
};

class Threads : public testing::TestWithParam<Way>, protected SharedInstance {
protected:
    void SetUp() override { start(GetParam().provider, GetParam().mode); }
    void TearDown() override { end(); }

    static constexpr int messages = 50;

    static int on_server_event(CONN_EVENT* event) {
        if (event->event == CONN_EVENT_REQUEST) {
            auto* queue = static_cast<conn_queue*>(const_cast<void*>(event->data));
            while (request* message = conn_get_request_from_queue(queue)) {
                ConnWriteAll(&event->handle, 1, message->req_data,
                             static_cast<unsigned long>(message->req_length));
                conn_free_request(message);
            }
        }
        if (event->event == CONN_EVENT_EXCEPTION) ConnClose(event->handle, 0);
        return 0;
    }

    // One side of a conversation with the echoing server. On connecting it sends the numbers 0 to
    // 49 as texts, then compares each echo with the number due, so a message lost, doubled or out
    // of order shows at once. After the last one it closes the connection.
    static int on_client_event(CONN_EVENT* event) {
        auto& talk = *static_cast<Conversation*>(event->cookie);
        ++talk.calls;
        if (event->event == CONN_EVENT_CONNECTED)
            for (int i = 0; i < messages; ++i) {
                const std::string text = std::to_string(i);
                ConnWrite(event->handle, text.data(), text.size(), nullptr);
            }
        if (event->event == CONN_EVENT_REQUEST) {
            auto* queue = static_cast<conn_queue*>(const_cast<void*>(event->data));
            while (request* message = conn_get_request_from_queue(queue)) {
                const std::string text(reinterpret_cast<char*>(message->req_data),
                                       size_t(message->req_length));
                EXPECT_EQ(text, std::to_string(talk.next++));
                conn_free_request(message);
            }
            if (talk.next == messages) {
                ConnClose(event->handle, 0);
                ++finished;
            }
        }
        return 0;
    }

    // Writes through the cookie, so a run after ConnDeleteTimer has returned would touch a counter
    // that use_timers has already freed.
    static int on_timer(CONN_EVENT* event) {
        ++*static_cast<int*>(event->cookie);
        return 0;
    }

    // A timer is deleted while others may run it; its counter goes away right after.
    static void use_timers() {
        for (int i = 0; i < 20; ++i) {
            auto counter = std::make_unique<int>(0);
            CONN_CREATE info{};
            info.cookie = counter.get();
            info.flags = i % 2 ? CONN_TIMER_FIXED_DELAY : 0;
            CONN_HTIMER* timer = nullptr;
            EXPECT_EQ(ConnCreateTimer(&info, on_timer, 1, &timer), CONN_SUCCESS);
            ConnPoll(CONN_POLL_ALL, 1, nullptr);
            ConnDeleteTimer(&timer);
        }
    }

    static std::atomic<int> finished;
};
std::atomic<int> Threads::finished;

// Starts at the fourth entry of ways, so the order of that table decides which ways these tests
// cover.
INSTANTIATE_TEST_SUITE_P(Ways, Threads, testing::ValuesIn(ways + 3, std::end(ways)), way_name);

class OneInstance : public testing::Test, protected SharedInstance {
protected:
    OneInstance() { raw.protoid = CONN_PROTO_TCP; }
    void SetUp() override { start(CONN_PROVIDER_DEFAULT, CONN_MULTI_THREADED); }
    void TearDown() override { end(); }

    // A connection's callback, again and again until it is closed. With data, which have to be told at once:
    // else events would pile up while another thread is inside the callback.
    static void call(CONN_HANDLE* handle) {
        // A zero stands for nothing to tell: a callback that reads the data can tell these calls
        // from those that carry a real number.
        const int nothing = 0;
        CONN_EVENT event{};
        event.event = CONN_EVENT_TIMER;
        event.data = &nothing;
        while (ConnDispatchEvent(handle, &event) == CONN_SUCCESS) {
        }
    }
    CONN_CREATE raw{};
};

// Four threads with ten clients each make 40 conversations of 50 messages, all in one instance. A
// thread may run callbacks of clients that another one made, so the counts in Conversation come
// out right only if the library lets one callback of a connection run at a time.
TEST_P(Threads, ShareAnInstance) {
    constexpr int workers = 4, clients = 10;  // of each
    finished = 0;
    CONN_CREATE info{};
    info.protoid = CONN_PROTO_SIMPLE;
    CONN_ADDRESS address;
    ConnInitHostPortAddress(&address, "127.0.0.1", port_of(serve(info, on_server_event)));

    // Has its full size from the start, since the cookies point into it and growing would move the
    // elements. Worker 2 gives its client 3 the element 2 * 10 + 3 = 23.
    std::vector<Conversation> talks(workers * clients);
    auto all = threads(workers, [&](int worker) {
        for (int i = 0; i < clients; ++i) {
            CONN_CREATE how{};
            how.protoid = CONN_PROTO_SIMPLE;
            how.flags = CONN_ASYNC;
            how.cookie = &talks[static_cast<size_t>(worker * clients + i)];
            CONN_HANDLE* client = nullptr;
            EXPECT_EQ(ConnConnect(&how, on_client_event, &address, &client), CONN_SUCCESS);
        }
        use_timers();
        Patience patience(60'000);
        while (finished < workers * clients && !patience.is_over()) ConnPoll(CONN_POLL_ALL, 10, nullptr);
    });
    join(all);
    EXPECT_EQ(finished, workers * clients);
}

// One waits for everything, the others for a single connection: all hear of it when there is more to watch.
TEST_P(Threads, NoneSleepsThroughWhatIsNew) {
    // Static, as in the tests below, because a callback is a plain function pointer and its lambda
    // can't capture anything. A static outlives the test and the next way runs the same code, so
    // it is set anew each time.
    static std::atomic<int> accepted;
    accepted = 0;
    const auto on_event = [](CONN_EVENT* event) {
        accepted += event->event == CONN_EVENT_ACCEPTED;
        return 0;
    };
    constexpr int long_wait = 20'000;
    CONN_CREATE info{};
    info.protoid = CONN_PROTO_TCP;
    CONN_HANDLE* const idle = serve(info, on_event);
    auto all = threads(4, [&](int number) {
        // The first thread polls for everything, the other three for the idle server only. Results
        // from CONN_ERROR_INIT on end the loop, which is how ConnShutDown gets the threads out; a
        // timeout doesn't.
        while ((number ? ConnPollConnection(idle, CONN_POLL_CONNECTION, long_wait, nullptr)
                       : ConnPoll(CONN_POLL_ALL, long_wait, nullptr)) < CONN_ERROR_INIT) {
        }
    });
    const int64_t begin = g_clock64();
    // Each round opens another server, which the threads don't know when they fall asleep, and
    // connects to it. All rounds together get half of long_wait, 10 seconds: a thread that noticed
    // only when its poll of 20 seconds ran out would be too late.
    for (int i = 0; i < 20 && accepted == i; ++i) {
        ConnSleep(1);
        const auto peer = Peer::connected(port_of(serve(info, on_event)));
        while (accepted == i && g_clock64() - begin < long_wait / 2) ConnSleep(1);
    }
    EXPECT_EQ(accepted, 20);
    ConnShutDown();
    join(all);
}

// In polls that watch only a part of what there is, and would last for an hour.
TEST_P(Threads, ALongPollDoesWhatOthersAskFor) {
    static std::atomic<CONN_HANDLE*> accepted;
    accepted = nullptr;
    CONN_CREATE info{};
    info.protoid = CONN_PROTO_TCP;
    const auto peer = Peer::connected(port_of(serve(info, [](CONN_EVENT* event) {
        if (event->event == CONN_EVENT_ACCEPTED) accepted = event->handle;
        return 0;
    })));
    ASSERT_TRUE(poll_until([] { return accepted != nullptr; }));
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    const Peer one(ends[0]), other(ends[1]);
    info.protoid = CONN_PROTO_FD;
    CONN_HANDLE* wrapped = nullptr;
    ASSERT_EQ(ConnCreateConnection(&info, ConnDefaultEventProc, one.fd(), 1, 0, &wrapped), CONN_SUCCESS);

    constexpr int hour = 3'600'000;
    auto all = threads(2, [&](int number) {
        if (number == 0) {
            // Nothing ever arrives on the wrapped descriptor, so only the close by the main thread
            // can end this poll. It has to say that the handle is gone, rather than sleep for the
            // hour.
            EXPECT_EQ(ConnPollConnection(wrapped, CONN_POLL_CONNECTION, hour, nullptr), CONN_ERROR_HANDLE);
            return;
        }
        fd_set set{};
        FD_SET(static_cast<int>(reinterpret_cast<intptr_t>(accepted.load())), &set);
        int result = _ConnPoll(&set, CONN_POLL_ALL, hour, nullptr);
        // A way that takes no set answers CONN_ERROR_FILTER, and the thread goes on with a poll
        // for everything. Where the set is taken, the poll watches the accepted connection alone.
        while (result == CONN_ERROR_FILTER || result < CONN_ERROR_INIT)
            result = ConnPoll(CONN_POLL_ALL, hour, nullptr);
    });
    ConnSleep(20);
    ConnClose(wrapped, 0);
    all[0].join();
    ConnWrite(accepted, "x", 1, nullptr);
    for (Patience patience(30'000); !peer->read(1);) {
        ASSERT_FALSE(patience.is_over());
        ConnSleep(1);
    }
    ConnShutDown();
    all[1].join();
}

// Whichever of them reads the answer, and when.
TEST_P(Threads, WaitForAnAnswerWhileAnotherPollsEverything) {
    constexpr int hour = 3'600'000;
    const bool takes_sets =
        GetParam().provider == CONN_PROVIDER_SELECT || GetParam().mode == CONN_NETWORK_THREAD;
    const auto server = Peer::listening();
    auto all = threads(1, [](int) {
        while (ConnPoll(CONN_POLL_ALL, 10, nullptr) < CONN_ERROR_INIT) {
        }
    });
    for (int round = 0; round < 40; ++round) {
        conn_queue answers{};
        const int client = conn_connect_to_server("127.0.0.1", server->port(), nullptr, &answers);
        const auto peer = server->accepted();
        // Four bytes of length, high byte first, and then one byte of message. The 5 is needed
        // because the text begins with zeros, at which a plain C string would end.
        peer->write(std::string("\0\0\0\1a", 5));
        // In odd rounds the answer is in the queue before this thread asks for it, in even ones
        // both threads race. Together with round % 4 each way of waiting meets both cases: rounds
        // 2 and 3 use a set, if that is possible, 0 and 1 the single descriptor.
        for (Patience patience(30'000); round % 2 && conn_queue_is_empty(&answers) && !patience.is_over();)
            ConnSleep(1);  // the other thread has it first
        fd_set set{};
        FD_SET(client, &set);
        EXPECT_EQ(takes_sets && round % 4 > 1 ? conn_multi_scan(&set, hour, CONN_POLL_CONNECTION)
                                              : conn_scan_socket_msec(client, hour, CONN_POLL_CONNECTION),
                  1);
        conn_close(client);
    }
    ConnShutDown();
    join(all);
}

// However long one of them took, and whichever thread polls.
TEST_P(Threads, LoseNoRunOfATimerAtAFixedRate) {
    static std::atomic<int> runs;
    runs = 0;
    constexpr int period = 50;
    CONN_CREATE info{};
    info.flags = CONN_TIMER_FIXED_RATE;
    const int64_t begin = g_clock64();
    CONN_HTIMER* timer = nullptr;
    // The first run sleeps for 600 ms, in which 12 more fall due. They have to be made up for.
    const auto run = [](CONN_EVENT*) { return ++runs == 1 ? ConnSleep(600) : 0; };
    ASSERT_EQ(ConnCreateTimer(&info, run, period, &timer), CONN_SUCCESS);
    auto all = threads(1, [](int) {
        while (ConnPoll(CONN_POLL_ALL, 10, nullptr) < CONN_ERROR_INIT) {
        }
    });
    // One second after the start 1000 / 50 - 2 = 18 runs are asked for, the 2 being tolerance. The
    // check for a second run keeps the test from ending while the first one still sleeps.
    EXPECT_TRUE(poll_until([&] { return runs > 1 && runs >= (g_clock64() - begin) / period - 2; }, 5000));
    ConnShutDown();
    join(all);
}

// Though another one may tell of it just before the poll begins.
TEST_P(Threads, NoneSleepsThroughAnAnswer) {
    static std::atomic<int> answers;
    answers = 0;
    const auto server = Peer::listening();
    CONN_CREATE info{};
    info.protoid = CONN_PROTO_TCP;
    CONN_ADDRESS address;
    ConnInitHostPortAddress(&address, "127.0.0.1", server->port());
    CONN_HANDLE* client = nullptr;
    const auto on_event = [](CONN_EVENT* event) {
        answers += event->event == CONN_EVENT_INPUT;
        return 0;
    };
    ASSERT_EQ(ConnConnect(&info, on_event, &address, &client), CONN_SUCCESS);
    const auto peer = server->accepted();
    auto all = threads(2, [](int) {
        while (ConnPoll(CONN_POLL_ALL, 10, nullptr) < CONN_ERROR_INIT) {
        }
    });
    // Between the look at answers and the start of the poll another thread may tell of the input.
    // The poll must then return with success all the same; if it waited for something newer, it
    // would sleep for 30 seconds, as nothing more is sent in this round.
    for (int i = 0; i < 300; ++i) {
        peer->write("x");
        while (answers == i)
            ASSERT_EQ(ConnPollConnection(client, CONN_POLL_CONNECTION, 30'000, nullptr), CONN_SUCCESS);
    }
    ConnShutDown();
    join(all);
}

// Also when that one has polled for the connection, too.
TEST_P(Threads, AllHearOfWhatOneHasTold) {
    static std::atomic<int> last;
    last = -1;
    const auto server = Peer::listening();
    CONN_CREATE info{};
    info.protoid = CONN_PROTO_TCP;
    info.flags = CONN_ASYNC;
    CONN_ADDRESS address;
    ConnInitHostPortAddress(&address, "127.0.0.1", server->port());
    CONN_HANDLE* client = nullptr;
    const auto on_event = [](CONN_EVENT* event) { return last = event->event, 0; };
    ASSERT_EQ(ConnConnect(&info, on_event, &address, &client), CONN_SUCCESS);
    const auto peer = server->accepted();
    for (const int event : {CONN_EVENT_CONNECTED, CONN_EVENT_INPUT}) {
        if (event == CONN_EVENT_INPUT) peer->write("x");
        // The other thread hears of the event first and is gone before this one polls. The event
        // is no longer news to the connection, but it is to this thread, so its poll has to
        // succeed within 5 seconds without another byte sent.
        auto other = threads(1, [&](int) {
            while (last != event) ConnPollConnection(client, CONN_POLL_CONNECTION, 30'000, nullptr);
        });
        join(other);
        EXPECT_EQ(ConnPollConnection(client, CONN_POLL_CONNECTION, 5000, nullptr), CONN_SUCCESS);
    }
}

// Three helpers and the test's own thread call ConnCleanup as nearly at once as possible. Each
// must succeed, whoever is the last to leave. The instance is started again after each round, for
// the next one and finally for TearDown, which cleans up once more.
TEST_P(Threads, MayAllCleanUp) {
    for (int round = 0; round < 20; ++round) {
        std::atomic<int> ready = 0;
        const auto clean_up = [&](int) {
            for (++ready; ready < 4;) std::this_thread::yield();
            EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS);
        };
        auto all = threads(3, clean_up);
        clean_up(3);
        join(all);
        start(GetParam().provider, GetParam().mode);
    }
}

// Whoever is inside a callback for the first packet still has the others of the same input in hand.
TEST_F(OneInstance, KeepsTheOrderOfItsInput) {
    static constexpr unsigned packets = 30'000;
    static std::atomic<unsigned> next;
    static std::atomic<int> astray;
    next = 0;
    astray = 0;
    protocol numbers{};
    // Fewer than 4 bytes are no packet yet, and 0 asks for more. So each number is a packet of its
    // own, and one read can bring many.
    numbers.proto_packet_length = [](connection*, unsigned char*, int size) { return size < 4 ? 0 : 4; };
    numbers.proto_process_input = [](connection*, unsigned char* data, int, unsigned char** out, int* size) {
        *out = data;
        *size = 4;
        return 0;
    };
    const auto on_event = [](CONN_EVENT* event) {
        if (event->event != CONN_EVENT_INPUT) return 0;
        unsigned number;
        memcpy(&number, event->data, sizeof number);
        astray += number != next++;
        std::this_thread::yield();
        return 0;
    };
    CONN_CREATE info{};
    info.protoid = CONN_PROTO_EXT;
    info.proto = &numbers;
    const int port = port_of(serve(info, on_event));
    auto all = threads(3, [&](int) {
        for (Patience patience(30'000); next < packets && !patience.is_over();)
            ConnPoll(CONN_POLL_ALL, 10, nullptr);
    });
    const auto peer = Peer::connected(port);
    std::string bytes;
    for (unsigned i = 0; i < packets; ++i) bytes.append(reinterpret_cast<const char*>(&i), sizeof i);
    peer->write(bytes);
    join(all);
    EXPECT_EQ(next, packets);
    EXPECT_EQ(astray, 0);
}

// A callback that polls may read what follows the input that another thread has left for it.
TEST_F(OneInstance, KeepsTheOrderWhenACallbackPolls) {
    static std::function<void()> at_first_input;
    static std::string heard;
    heard.clear();
    const auto on_event = [](CONN_EVENT* event) {
        if (event->event != CONN_EVENT_INPUT) return 0;
        heard.append(static_cast<const char*>(event->data), size_t(event->size));
        if (heard == "a") at_first_input();
        return 0;
    };
    const auto peer = Peer::connected(port_of(serve(raw, on_event)));
    at_first_input = [&] {
        ConnPoll(CONN_POLL_TIMERS, 0, nullptr);  // from now on, others may read
        peer->write("b");
        auto other = threads(1, [](int) {
            const auto has_left_it = [] {
                // The other thread has read "b" but can't tell of it while this callback runs, so
                // the connection waits in untold. The instance's lock is held for the look, since
                // other threads change that list.
                const quorvane::Locked hold(quorvane::ConnLibInstance()->lock);
                return quorvane::ConnLibInstance()->untold.size() == 1;
            };
            EXPECT_TRUE(poll_until(has_left_it));
        });
        join(other);
        peer->write("c");
        ConnPoll(CONN_POLL_TIMERS, 1000, nullptr);
    };
    peer->write("a");
    EXPECT_TRUE(poll_until([] { return heard.size() == 3; }));
    EXPECT_EQ(heard, "abc");
}

// While other threads poll everything, too, and may be the ones to read it.
TEST_F(OneInstance, LetsACallbackWaitForTheNextMessage) {
    static const Peer* peer;
    static std::atomic<int> answered;
    answered = 0;
    const auto ask_again = [](CONN_EVENT* event) {
        if (event->event != CONN_EVENT_REQUEST) return 0;
        auto* queue = static_cast<conn_queue*>(const_cast<void*>(event->data));
        conn_free_queue(queue);
        // The first call finds 0 and goes on to wait. A call for the answer, nested in it, finds
        // 1, makes it 2 and returns, which has_come sees. The 10 added at the end let the other
        // threads stop.
        if (answered++) return 0;
        peer->write(std::string("\0\0\0\1b", 5));
        // It comes with a call of its own if this thread reads it, else it waits in the queue.
        const auto has_come = [&] { return answered > 1 || !conn_queue_is_empty(queue); };
        for (Patience patience(30'000); !has_come() && !patience.is_over();)
            ConnPollConnection(event->handle, CONN_POLL_CONNECTION, 10, nullptr);
        EXPECT_TRUE(has_come());
        answered += 10;
        return 0;
    };
    CONN_CREATE info{};
    info.protoid = CONN_PROTO_SIMPLE;
    const int port = port_of(serve(info, ask_again));
    for (int round = 0; round < 10; ++round) {
        answered = 0;
        const auto connected = Peer::connected(port);
        peer = connected.get();
        auto all = threads(3, [](int) {
            for (Patience patience(60'000); answered < 10 && !patience.is_over();)
                ConnPoll(CONN_POLL_ALL, 10, nullptr);
        });
        connected->write(std::string("\0\0\0\1a", 5));
        join(all);
        ASSERT_GE(answered, 10);
    }
}

// All that wait are woken up for what is new. Who is early must not keep the processor busy until the last
// has noticed.
TEST_F(OneInstance, SparesTheProcessorWhileOthersWakeUp) {
    static thread_local bool is_late = false;
    static std::atomic<bool> is_waiting, may_notice;
    is_waiting = may_notice = false;
    // The first hook notes that the late thread has come by, the second keeps it there until
    // may_notice is set. Both let all other threads pass, as is_late is thread_local and true in
    // that one alone.
    ConnSetLockHook([] { is_waiting = is_waiting || is_late; },
                    [] { EXPECT_TRUE(!is_late || wait_until([] { return may_notice.load(); })); });
    auto late = threads(1, [](int) {
        is_late = true;
        ConnPoll(CONN_POLL_EVENTS, 10'000, nullptr);
    });
    EXPECT_TRUE(wait_until([] { return is_waiting.load(); }));
    int due = 0;
    CONN_CREATE info{};
    info.cookie = &due;
    CONN_HTIMER* timer = nullptr;
    ASSERT_EQ(ConnCreateTimer(
                  &info, [](CONN_EVENT* event) { return ++*static_cast<int*>(event->cookie); }, 50, &timer),
              CONN_SUCCESS);
    const int64_t begin = g_clock64();
    int polls = 0;
    for (; !due; ++polls) ConnPoll(CONN_POLL_ALL, 1000, nullptr);
    // Allows ten polls a millisecond and some to spare: 520 if the timer needed 50 ms. A thread
    // that came back from each poll at once, since another hasn't woken up yet, would soon exceed
    // that.
    EXPECT_LE(polls, 10 * (g_clock64() - begin + 2));
    may_notice = true;
    join(late);
    ConnSetLockHook(nullptr, nullptr);
}

// The peer never reads, so 20 MB can't leave and the write blocks. The close from the main thread
// has to succeed meanwhile and make the write return an error instead of leaving it waiting.
TEST_F(OneInstance, EndsABlockedWriteWhenAnotherThreadClosesTheConnection) {
    const auto peer = Peer::listening();
    CONN_CREATE info{};
    info.protoid = CONN_PROTO_TCP;
    CONN_ADDRESS address;
    ConnInitHostPortAddress(&address, "127.0.0.1", peer->port());
    CONN_HANDLE* client = nullptr;
    ASSERT_EQ(ConnConnect(&info, ConnDefaultEventProc, &address, &client), CONN_SUCCESS);
    const std::string more_than_fits(20'000'000, 'x');
    auto writer = threads(1, [&](int) {
        EXPECT_GE(ConnWrite(client, more_than_fits.data(), more_than_fits.size(), nullptr), CONN_ERROR_INIT);
    });
    ConnSleep(50);
    EXPECT_EQ(ConnClose(client, 0), CONN_SUCCESS);
    join(writer);
}

// So that what the callback uses may be freed next.
TEST_F(OneInstance, ClosesAConnectionWhenNobodyIsInItsCallback) {
    static std::atomic<int> round, calls, late;
    static std::atomic<bool> is_open;
    late = 0;
    const auto on_event = [](CONN_EVENT* event) {
        if (event->event != CONN_EVENT_TIMER) return 0;
        ++calls;
        ConnSleep(round % 2);
        // is_open falls only after ConnClose has returned, so a callback that still runs then is
        // counted as late.
        late += !is_open;
        return 0;
    };
    for (round = 0; round < 200; ++round) {
        calls = 0;
        is_open = true;
        CONN_HANDLE* const handle = serve(raw, on_event);
        auto other = threads(1, [&](int) { call(handle); });
        while (!calls) std::this_thread::yield();
        EXPECT_EQ(ConnClose(handle, round % 3), CONN_SUCCESS);
        is_open = false;
        join(other);
    }
    EXPECT_EQ(late, 0);
}

// ConnCleanup comes while another thread is inside a callback for 20 ms. It may return only after
// that has ended, which has_left shows; the three cases differ in whose callback it is.
TEST_F(OneInstance, EndsWhenNobodyIsInACallback) {
    static std::atomic<bool> is_inside, has_left;
    const auto on_event = [](CONN_EVENT* event) {
        if (event->event != CONN_EVENT_TIMER) return 0;
        is_inside = true;
        ConnSleep(20);
        has_left = true;
        return 0;
    };
    CONN_CREATE background{};
    background.flags = CONN_TIMER_BACKGROUND;
    CONN_HTIMER* timer = nullptr;
    const std::pair<const char*, std::function<void()>> callbacks[] = {
        {"a connection's", [&] { ConnCreateConnectionTimer(serve(raw, on_event), 0, 0, &timer); }},
        {"a timer's", [&] { ConnCreateTimer(nullptr, on_event, 0, &timer); }},
        {"a background task's", [&] { ConnCreateTimer(&background, on_event, 0, &timer); }}};
    for (const auto& [whose, create] : callbacks) {
        is_inside = has_left = false;
        create();
        auto other = threads(1, [&](int) {
            while (!is_inside) ConnPoll(CONN_POLL_ALL, 10, nullptr);
        });
        while (!is_inside) std::this_thread::yield();
        end();
        EXPECT_TRUE(has_left) << whose;
        join(other);
        start(CONN_PROVIDER_DEFAULT, CONN_MULTI_THREADED);
    }
}

// Each callback waits until the other has begun, then closes the connection that the other one was
// called for. Should both closes wait for the other's callback to end, neither would return.
TEST_F(OneInstance, TwoCallbacksMayCloseEachOthersConnection) {
    static CONN_HANDLE* open[2];
    static std::atomic<int> inside;
    inside = 0;
    const auto on_event = [](CONN_EVENT* event) {
        if (event->event != CONN_EVENT_TIMER) return 0;
        ++inside;
        while (inside < 2) std::this_thread::yield();
        // The comparison is the index: for open[0] it is true, which picks open[1], else it picks
        // open[0].
        EXPECT_EQ(ConnClose(open[event->handle == open[0]], 0), CONN_SUCCESS);
        return 0;
    };
    for (CONN_HANDLE*& each : open) each = serve(raw, on_event);
    auto both = threads(2, [&](int number) { call(open[number]); });
    join(both);
    CONNLIB_STATISTICS statistics;
    ConnIoCtl(nullptr, CONNLIB_GET_STATISTICS, &statistics, sizeof statistics);
    EXPECT_EQ(statistics.errors, 0) << "none waited in vain";
}

// The main thread holds the lock while it ends the connection or the timer, and the callback in
// the other thread waits for just this lock. An end that waited for the callback without limit
// would never return, so it has to go on before the callback has ended.
TEST_F(OneInstance, WhoEndsAConnectionOrATimerMayHoldALockThatItsCallbackWants) {
    static std::mutex lock;
    static std::atomic<bool> is_called;
    const auto on_event = [](CONN_EVENT* event) {
        if (event->event != CONN_EVENT_TIMER) return 0;
        is_called = true;
        const std::lock_guard hold(lock);
        return 0;
    };
    CONN_HANDLE* const handle = serve(raw, on_event);
    CONN_HTIMER* timer = nullptr;
    const std::pair<std::function<void()>, std::function<int()>> ends[] = {
        {[&] { ConnCreateConnectionTimer(handle, 0, 0, &timer); }, [&] { return ConnClose(handle, 0); }},
        {[&] { ConnCreateTimer(nullptr, on_event, 0, &timer); }, [&] { return ConnDeleteTimer(&timer); }}};
    for (const auto& [create, end] : ends) {
        is_called = false;
        std::unique_lock hold(lock);
        create();
        auto other = threads(1, [&](int) {
            while (!is_called) ConnPoll(CONN_POLL_ALL, 10, nullptr);
        });
        while (!is_called) std::this_thread::yield();
        end();
        hold.unlock();
        join(other);
    }
}

// It may be on the caller's stack.
TEST_F(OneInstance, TellsWhatOnlyTheApplicationUnderstandsBeforeItReturns) {
    static std::atomic<int> calls, told;
    static std::atomic<bool> is_called;
    calls = told = 0;
    CONN_HANDLE* const handle = serve(raw, [](CONN_EVENT* event) {
        if (event->event != CONN_EVENT_TIMER) return 0;
        if (const int number = *static_cast<const int*>(event->data)) told = number;
        is_called = true;
        ConnSleep(1);
        ++calls;
        return 0;
    });
    auto other = threads(1, [&](int) { call(handle); });
    for (int number = 1; number < 20; ++number) {
        // Waits for a fresh call, which then sleeps for 1 ms, so the event most likely finds the
        // callback busy. It must be told before ConnDispatchEvent returns, because data points to
        // the loop's own variable, which changes next.
        for (is_called = false; !is_called;) std::this_thread::yield();
        CONN_EVENT event{};
        event.event = CONN_EVENT_TIMER;
        event.data = &number;
        EXPECT_EQ(ConnDispatchEvent(handle, &event), CONN_SUCCESS);
        EXPECT_EQ(told, number);
    }
    ConnClose(handle, 0);
    join(other);
}

// Another thread ends the connection while its callback runs, so the last event has to wait.
TEST_F(OneInstance, SaysHowMuchAConnectionGaveUpAlsoWhenThatHasToWait) {
    static std::atomic<int> status, given_up;
    static std::function<void()> work;
    status = -1;
    const auto on_event = [](CONN_EVENT* event) {
        if (event->event == CONN_EVENT_CLOSED) {
            given_up = event->size;
            status = *static_cast<const int*>(event->data);
        }
        if (event->event == CONN_EVENT_TIMER) work();
        return 0;
    };
    const auto peer = Peer::listening();
    CONN_ADDRESS address;
    ConnInitHostPortAddress(&address, "127.0.0.1", peer->port());
    CONN_HANDLE* client = nullptr;
    raw.flags = CONN_ASYNC;
    conn_set_max_timeout(0);
    ASSERT_LE(ConnConnect(&raw, on_event, &address, &client), CONN_PENDING);
    conn_set_max_timeout(60);
    const std::string more_than_fits(20'000'000, 'x');
    ASSERT_TRUE(poll_until([&] {
        return ConnWrite(client, more_than_fits.data(), more_than_fits.size(), nullptr) == CONN_SUCCESS;
    }));
    ASSERT_EQ(ConnClose(client, 1), CONN_PENDING);

    work = [&] {
        auto other = threads(1, [&](int) {
            Patience patience(30'000);
            // Goes on until the connection is no longer valid, which happens while the callback
            // that runs work hasn't returned. The closing event may not be told yet: status must
            // still be -1, and turns to 0 only after work has returned.
            while (ConnIsValidConnection(client) == CONN_SUCCESS && !patience.is_over())
                ConnIoCtl(client, PORT_CHECK_EXPIRATION, nullptr, 0);
        });
        join(other);
        EXPECT_EQ(status, -1) << "it overtook the callback";
    };
    CONN_EVENT event{};
    event.event = CONN_EVENT_TIMER;
    EXPECT_EQ(ConnDispatchEvent(client, &event), CONN_SUCCESS);
    EXPECT_TRUE(poll_until([&] { return status == 0; }));
    // The system has taken some of the 20,000,000 bytes, how many varies; more than half must be
    // reported as given up.
    EXPECT_GT(given_up, 10'000'000);
}

TEST_F(OneInstance, ABlockingClientThatLetsItsOutputLeaveWaitsForThat) {
    static std::atomic<int> heard;
    heard = 0;
    // Every event but CONN_EVENT_OPENED counts, so a call for the input "more" or for the end
    // would show.
    const auto on_event = [](CONN_EVENT* event) { return event->event == CONN_EVENT_OPENED ? 0 : ++heard; };
    const auto server = Peer::listening();
    CONN_ADDRESS address;
    ConnInitHostPortAddress(&address, "127.0.0.1", server->port());
    CONN_HANDLE* client = nullptr;
    ASSERT_EQ(ConnConnect(&raw, on_event, &address, &client), CONN_SUCCESS);
    const auto peer = server->accepted();
    const std::string text(500'000, 'x');
    ASSERT_EQ(ConnWrite(client, text.data(), text.size(), nullptr), CONN_SUCCESS);
    size_t arrived = 0;
    auto other = threads(1, [&](int) {
        int state = 0;
        // Waits until the close has begun, which shows in the state or in a handle that is no
        // longer valid, and only then sends. The input thus comes while the main thread is in
        // ConnClose, which must not tell of it.
        EXPECT_TRUE(wait_until([&] {
            return ConnIoCtl(client, PORT_GET_STATE, &state, sizeof state) != CONN_SUCCESS ||
                   state != PORT_STATE_CONNECTED;
        }));
        peer->write("more");
        EXPECT_TRUE(wait_until([&] {
            arrived += peer->read(1'000'000);
            return peer->at_end();
        }));
    });
    EXPECT_EQ(ConnClose(client, 2), CONN_SUCCESS);
    join(other);
    EXPECT_EQ(arrived, text.size());
    EXPECT_EQ(heard, 0) << "after a close that has succeeded, the callback may be gone";
}

// Which may close it, too, and must not meet who came next.
TEST_F(OneInstance, GivesTheNumberOfAClosedConnectionToNobodyWhileItsCallbackRuns) {
    static std::function<void()> work;
    static std::atomic<CONN_HANDLE*> accepted;
    accepted = nullptr;
    const int port = port_of(serve(raw, [](CONN_EVENT* event) {
        if (event->event == CONN_EVENT_ACCEPTED) accepted = event->handle;
        if (event->event == CONN_EVENT_TIMER) work();
        return 0;
    }));
    const auto first = Peer::connected(port);
    ASSERT_TRUE(poll_until([] { return accepted != nullptr; }));
    CONN_HANDLE* const closed = accepted;
    // Runs within the callback of closed. The other thread closes that connection and accepts
    // another, for which the system would offer the lowest free descriptor number, likely the one
    // just closed if it were free. The handles have to differ, so that the late ConnClose below
    // gets an error and doesn't end the newcomer.
    work = [&] {
        auto other = threads(1, [&](int) {
            const auto next = Peer::connected(port);
            accepted = nullptr;
            EXPECT_EQ(ConnClose(closed, 2), CONN_SUCCESS);
            EXPECT_TRUE(poll_until([] { return accepted != nullptr; }));
        });
        join(other);
        EXPECT_NE(accepted, closed);
        EXPECT_EQ(ConnClose(closed, 0), CONN_ERROR_HANDLE);
    };
    CONN_EVENT event{};
    event.event = CONN_EVENT_TIMER;
    EXPECT_EQ(ConnDispatchEvent(closed, &event), CONN_SUCCESS);
}

// The port has to be free as soon as ConnClose returns, even though the callback of the closed
// connection is still running. A datagram server on the same number can be opened only then, which
// ConnCreateServer in the other thread tries at once.
TEST_F(OneInstance, OpensADatagramPortAgainWhileTheCallbackOfTheLastOneRuns) {
    static std::function<void()> work;
    CONN_CREATE datagrams = raw;
    datagrams.protoid = CONN_PROTO_UDP;
    const CONN_EVENT_PROC on_event = [](CONN_EVENT* event) {
        if (event->event == CONN_EVENT_TIMER) work();
        return 0;
    };
    CONN_HANDLE* const closed = serve(datagrams, on_event);
    CONN_ADDRESS address;
    ConnInitPortAddress(&address, port_of(closed));
    work = [&] {
        auto other = threads(1, [&](int) {
            EXPECT_EQ(ConnClose(closed, 2), CONN_SUCCESS);
            CONN_HANDLE* next = nullptr;
            EXPECT_EQ(ConnCreateServer(&datagrams, on_event, &address, 0, &next), CONN_SUCCESS);
        });
        join(other);
    };
    CONN_EVENT event{};
    event.event = CONN_EVENT_TIMER;
    EXPECT_EQ(ConnDispatchEvent(closed, &event), CONN_SUCCESS);
}

// What another thread does while the connection's callback runs waits for its end.
TEST_F(OneInstance, TellsItsOwnAndTheApplicationsEventsApart) {
    static std::function<void()> work;
    static std::string story;
    static CONN_HANDLE* accepted;
    accepted = nullptr;
    story.clear();
    CONN_CREATE info{};
    info.protoid = CONN_PROTO_SIMPLE;
    const auto peer = Peer::connected(port_of(serve(info, [](CONN_EVENT* event) {
        if (event->event == CONN_EVENT_ACCEPTED) accepted = event->handle;
        if (event->event == CONN_EVENT_TIMER) work();
        // The library's own event has size 0 and a queue as its data, the application's has a size
        // and a text. Both carry the same number, so size is all that tells them apart here.
        if (event->event == CONN_EVENT_REQUEST && event->size) story += static_cast<const char*>(event->data);
        if (event->event == CONN_EVENT_REQUEST && !event->size)
            while (next_request(static_cast<conn_queue*>(const_cast<void*>(event->data))))
                story += "message ";
        return 0;
    })));
    ASSERT_TRUE(poll_until([] { return accepted != nullptr; }));
    work = [&] {
        auto other = threads(1, [&](int) {
            CONN_EVENT own{};
            own.event = CONN_EVENT_REQUEST;
            own.data = "own ";
            own.size = 5;
            ConnDispatchEvent(accepted, &own);
            peer->write(std::string("\0\0\0\1a", 5));
            int is_read = 0;
            // Makes sure that the message has been read before the second event of the application
            // follows. The order own, message, own is thereby fixed, and has to be kept though all
            // three wait for the callback's end.
            EXPECT_TRUE(poll_until([&] {
                ConnIoCtl(accepted, GET_NREAD, &is_read, sizeof is_read);
                return is_read != 0;
            }));
            ConnDispatchEvent(accepted, &own);
        });
        join(other);
    };
    CONN_EVENT event{};
    event.event = CONN_EVENT_TIMER;
    EXPECT_EQ(ConnDispatchEvent(accepted, &event), CONN_SUCCESS);
    EXPECT_EQ(story, "own message own ");
}

// The peer sends a byte and closes its sending half while the callback runs, and the other thread
// sees both. When the callback ends, the byte is still to be told of, and the connection must be
// able to answer: the end of input may not close it before that.
TEST_F(OneInstance, AnswersWhoClosesHisHalfWhileACallbackRuns) {
    static std::function<void()> work;
    static CONN_HANDLE* accepted;
    static int answered;
    accepted = nullptr;
    answered = -1;
    const auto peer = Peer::connected(port_of(serve(raw, [](CONN_EVENT* event) {
        if (event->event == CONN_EVENT_ACCEPTED) accepted = event->handle;
        if (event->event == CONN_EVENT_TIMER) work();
        if (event->event == CONN_EVENT_INPUT) answered = ConnWrite(event->handle, "y", 1, nullptr);
        return 0;
    })));
    ASSERT_TRUE(poll_until([] { return accepted != nullptr; }));
    work = [&] {
        auto other = threads(1, [&](int) {
            peer->write("x");
            shutdown(peer->fd(), SHUT_WR);
            EXPECT_TRUE(poll_until([] {  // all of that has been seen
                const quorvane::Locked hold(quorvane::ConnLibInstance()->lock);
                const auto& transport = quorvane::ConnLibInstance()->find(accepted)->transport();
                return transport.is_paused(quorvane::FDPort::UNTOLD) ||
                       transport.GetState() == PORT_STATE_ERROR;
            }));
        });
        join(other);
    };
    CONN_EVENT event{};
    event.event = CONN_EVENT_TIMER;
    EXPECT_EQ(ConnDispatchEvent(accepted, &event), CONN_SUCCESS);
    EXPECT_EQ(answered, CONN_SUCCESS);
}

// Which another thread may read before the callback for event 2 has chosen.
TEST_F(OneInstance, LetsAClientChooseTheProtocolOfTheFirstBytes) {
    static std::atomic<int> heard;
    heard = 0;
    const auto on_event = [](CONN_EVENT* event) {
        if (event->event == CONN_EVENT_CONNECTED) {
            // Time enough for the other threads to read the bytes while the protocol is still
            // undecided. They have to wait until the callback returns and then count as a message,
            // since raw bytes would come as CONN_EVENT_INPUT.
            ConnSleep(20);
            protocol* table = &conn_simple_protocol;
            EXPECT_EQ(ConnIoCtl(event->handle, CONNLIB_SET_PROTOCOL, &table, sizeof table), CONN_SUCCESS);
        } else if (event->event != CONN_EVENT_OPENED) {
            heard = event->event;
        }
        return 0;
    };
    const auto server = Peer::listening();
    CONN_ADDRESS address;
    ConnInitHostPortAddress(&address, "127.0.0.1", server->port());
    raw.flags = CONN_ASYNC;
    CONN_HANDLE* client = nullptr;
    ASSERT_LE(ConnConnect(&raw, on_event, &address, &client), CONN_PENDING);
    const auto peer = server->accepted();
    peer->write(std::string("\0\0\0\1a", 5));
    auto all = threads(2, [](int) { poll_until([] { return heard != 0; }); });
    join(all);
    EXPECT_EQ(heard, CONN_EVENT_REQUEST);
}

// Every input event holds the sender again, so the 20,000 bytes arrive in full only if the library
// itself takes up reading after each hold. The other thread does this within a poll of an hour,
// and the main thread only sleeps.
TEST_F(OneInstance, ReadsAHeldSenderAgainWhileAnotherThreadWaits) {
    static std::atomic<CONN_HANDLE*> accepted;
    static std::atomic<size_t> heard;
    accepted = nullptr;
    heard = 0;
    const std::string input(20'000, 'x');
    CONNLIB_LIMITS limits;
    limits.brake = true;
    ConnIoCtl(nullptr, CONNLIB_SET_LIMITS, &limits, sizeof limits);
    const auto peer = Peer::connected(port_of(serve(raw, [](CONN_EVENT* event) {
        if (event->event == CONN_EVENT_ACCEPTED) accepted = event->handle;
        if (event->event != CONN_EVENT_INPUT) return 0;
        heard += event->size;
        return ConnIoCtl(event->handle, CONNLIB_HOLD_SENDER, nullptr, 0);
    })));
    auto all = threads(1, [](int) {
        while (ConnPoll(CONN_POLL_ALL, 3'600'000, nullptr) < CONN_ERROR_INIT) {
        }
    });
    while (!accepted) ConnSleep(1);
    ConnSleep(20);
    EXPECT_EQ(ConnIoCtl(accepted, CONNLIB_HOLD_SENDER, nullptr, 0), CONN_SUCCESS);
    peer->write(input);
    for (Patience patience(30'000); heard < input.size() && !patience.is_over();) ConnSleep(1);
    EXPECT_EQ(heard, input.size());
    ConnShutDown();
    join(all);
}

// A lookup can take long, so it must not keep the instance locked. The writer is stuck in
// getaddrinfo while the main thread closes the port, which has to succeed. When the answer comes,
// the port is gone and the write has to notice that, instead of using it.
TEST_F(OneInstance, GoesOnWhileTheHostOfADatagramIsLookedUp) {
    raw.protoid = CONN_PROTO_UDP;
    CONN_HANDLE* const port = serve(raw, ConnDefaultEventProc);
    CONN_ADDRESS host;
    ConnInitHostPortAddress(&host, "localhost", port_of(port));
    EXPECT_EQ(ConnWrite(port, "x", 1, &host), CONN_SUCCESS);
    dns_is_silent = true;
    dns_was_asked = false;
    auto writer = threads(1, [&](int) { EXPECT_EQ(ConnWrite(port, "x", 1, &host), CONN_ERROR_STATE); });
    EXPECT_TRUE(wait_until([] { return dns_was_asked.load(); }));
    EXPECT_EQ(ConnClose(port, 0), CONN_SUCCESS);
    dns_is_silent = false;
    join(writer);
}

// A query belongs to the thread that made it: another one may not release it, even while the
// callback of the connection runs. After that failure the query is still in force, and its maker
// can release it.
TEST_F(OneInstance, LeavesAQueryToWhoMadeIt) {
    static std::function<void()> work;
    raw.arg = 7;
    CONN_HANDLE* const server = serve(raw, [](CONN_EVENT* event) {
        if (event->event == CONN_EVENT_TIMER) work();
        return 0;
    });
    void* cookie = nullptr;
    EXPECT_EQ(ConnQueryConnection(server, 7, &cookie), CONN_SUCCESS);
    work = [&] {
        auto other = threads(1, [&](int) { EXPECT_EQ(ConnReleaseConnection(server), CONN_ERROR_STATE); });
        join(other);
    };
    CONN_EVENT event{};
    event.event = CONN_EVENT_TIMER;
    EXPECT_EQ(ConnDispatchEvent(server, &event), CONN_SUCCESS);
    EXPECT_EQ(ConnReleaseConnection(server), CONN_SUCCESS);
}

// A query for the wrong arg finds nothing and leaves nothing to release. The right one yields the
// cookie and lasts beyond the close, so its release still succeeds. After that another thread must
// get an answer instead of waiting for the query's end.
TEST_F(OneInstance, IsOpenToOthersAfterAQueryWhoseConnectionWasClosed) {
    CONN_CREATE info{};
    info.protoid = CONN_PROTO_TCP;
    info.arg = 7;
    info.cookie = &info;
    CONN_HANDLE* const server = serve(info, ConnDefaultEventProc);
    void* cookie = nullptr;
    EXPECT_EQ(ConnQueryConnection(server, 8, &cookie), CONN_ERROR_HANDLE);
    EXPECT_EQ(ConnReleaseConnection(server), CONN_ERROR_STATE);
    EXPECT_EQ(ConnQueryConnection(server, 7, &cookie), CONN_SUCCESS);
    EXPECT_EQ(cookie, &info);
    EXPECT_EQ(ConnClose(server, 0), CONN_SUCCESS);
    EXPECT_EQ(ConnReleaseConnection(server), CONN_SUCCESS);
    auto other = threads(1, [&](int) { EXPECT_EQ(ConnIsValidConnection(server), CONN_ERROR_HANDLE); });
    join(other);
}

}  // namespace
