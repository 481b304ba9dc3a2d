// For tests: an application, and worker programs that the test plays itself, knowing only the wire. The
// program that the server starts only notes its command line.
#pragma once

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <chrono>
#include <filesystem>
#include <fstream>

#include "connection/framing/frame_parser.h"
#include "connection/loop.h"
#include "connection/testing/application.h"
#include "database/database.h"
#include "database/protocol/packet.h"
#include "foundation/testing.h"
#include "foundation/text/heap_strings.h"
#include "foundation/text/print_hook.h"

using namespace quorvane;

// A message that came over the wire.
struct Received {
    // packet() is made from a pointer into these bytes, so keep this object unchanged while a
    // Packet from it is in use. text() returns a string of its own.
    std::string bytes;
    Packet packet() const { return {bytes.data(), bytes.size()}; }
    int id() const { return packet().id(); }
    int request() const { return packet().request(); }
    std::string text(unsigned attribute) const { return std::string(packet().text(attribute)); }
};

// A message from the worker, built by chained calls of with(). Defaults are left off the wire: a
// request of -1 and a status of 1 add no attribute, so Reply(MSG_ERROR, 1, -1) carries both, and
// Reply(MSG_STARTDB) neither.
struct Reply : GCMessage {
    explicit Reply(int message, int request = -1, int status = 1) : GCMessage(unsigned(message), nullptr, 0) {
        if (request != -1) add_int_attrib(IATR_REQUESTID, request);
        if (status != 1) add_int_attrib(IATR_ERRORCODE, status);
    }
    Reply& with(unsigned attribute, int value) { return add_int_attrib(attribute, value), *this; }
    Reply& with(unsigned attribute, const char* text) { return add_string_attrib(attribute, text), *this; }
    // Keeps zero bytes within the value, as rows and headers need them; the overload for const
    // char* would stop at the first one.
    Reply& with(unsigned attribute, const std::string& bytes) {
        return add_binary_attrib(attribute, bytes.data(), int(bytes.size())), *this;
    }
};

// Lets the loop work until this is so.
template <class Condition>
bool becomes_true(Condition condition) {
    // The condition is checked before the first poll, so one that already holds costs no wait.
    // Otherwise it is checked again after each poll, until 60 seconds are over.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) return false;
        // Polls the loop of the calling thread, so this also works within an AnsweringWorker or
        // another loop. What a callback throws during the poll may come out here.
        if (Loop* const loop = Loop::current())
            loop->poll(5);
        else
            ConnPoll(CONN_POLL_ALL, 5, nullptr);
    }
    return true;
}

// The worker's end of one connection to the server. A test calls enter() first, then takes
// requests and sends replies in whatever order it wants to try. It can be moved but not copied, as
// it owns its peer and parser.
class ScriptedWorker {
public:
    explicit ScriptedWorker(int port) : ScriptedWorker(Peer::connected(port)) {}
    explicit ScriptedWorker(std::unique_ptr<Peer> peer) : peer_(std::move(peer)) {}

    void send(const GCMessage& message) { send({message.get_buffer(), message.get_size()}); }
    void send(const std::string& message) {
        // The length goes first, as four bytes in network order, and doesn't count itself: "?" is
        // sent as 0, 0, 0, 1 and then the character. The content isn't checked, so a test can send
        // nonsense in a valid frame.
        const uint32_t length = htonl(uint32_t(message.size()));
        peer_->write(std::string(reinterpret_cast<const char*>(&length), sizeof length) + message);
    }
    // The number tells the server which of the programs it started is calling. A test can pass
    // another version or protocol to see how the server takes it.
    void enter(int number, int version = database_protocol_version,
               const char* protocol = database_protocol_name) {
        send(Reply(MSG_REGISTER)
                 .with(SATR_PROTOCOL, protocol)
                 .with(IATR_PROTOCOL_VERSION, version)
                 .with(IATR_NCLIENT, number));
        send(Reply(MSG_STARTDB));
    }
    // Takes the next request as a worker does.
    Received take() {
        // MSG_SETLIMIT goes out before the caller can answer. Use next() to read a message without
        // sending it.
        Received request = next();
        send(Reply(MSG_SETLIMIT));
        return request;
    }
    Received next() {
        // If nothing comes in time, the test is marked as failed but goes on with an empty
        // message.
        Received message;
        EXPECT_TRUE(becomes_true([&] { return read_message(message.bytes); })) << "nothing came";
        return message;
    }
    bool has_next(Received& message) { return read_message(message.bytes); }  // without waiting
    bool was_left() {
        return becomes_true([&] { return peer_->at_end(); });
    }
    void leave() { peer_->leave(); }

private:
    bool read_message(std::string& message) {
        // Gives at most one frame per call. If two arrive together, the first call returns one and
        // leaves the other in input_ for the next.
        input_ += peer_->read_text();
        ByteReader input(input_.data(), input_.size());
        const auto frame = parser_->next(input);
        if (frame) message.assign(frame->bytes.begin(), frame->bytes.end());
        // Erased only after the copy above, since the frame may refer to input_. What the parser
        // has consumed goes even when the frame isn't complete, so the same parser has to be used
        // for the whole connection.
        input_.erase(0, input.offset());
        return frame.has_value();
    }

    std::unique_ptr<Peer> peer_;
    std::unique_ptr<FrameParser> parser_ = std::make_unique<FrameParser>(false);
    std::string input_;
};

// Answers by itself, on a thread of its own.
class AnsweringWorker {
public:
    using Answer = std::function<void(ScriptedWorker& worker, const Received& request)>;

    AnsweringWorker(ScriptedWorker worker, Answer answer)
        : worker_(std::move(worker)), answer_(std::move(answer)) {
        // The timer is set on the loop's own thread, because Loop::every works on the loop of the
        // calling thread. The worker is then used on that thread only.
        loop_.call([this] {
            timer_ = Loop::every(1, [this] {
                Received request;
                // Takes all the requests that are there at one tick. MSG_DISCONNECTED ends the
                // round without an answer.
                while (worker_.has_next(request) && request.id() != MSG_DISCONNECTED) {
                    worker_.send(Reply(MSG_SETLIMIT));
                    answer_(worker_, request);
                }
            });
        });
    }
    ~AnsweringWorker() {
        // Stopped on the thread that runs the callback, so the two can't overlap.
        loop_.call([this] { timer_.stop(); });
    }

private:
    ScriptedWorker worker_;
    const Answer answer_;
    Timer timer_;
    // Declared last, so it is made after the members that its callback uses, and destroyed before
    // them.
    Loop loop_{"worker"};
};

// An event, as the callback saw it.
struct Event {
    int id;
    int status;
    int request;
    std::string record;  // in its text form
};
inline bool operator==(const Event& a, const Event& b) {
    return a.id == b.id && a.status == b.status && a.request == b.request && a.record == b.record;
}
// Lets a failed comparison print the message by name instead of raw bytes.
inline std::ostream& operator<<(std::ostream& out, const Event& event) {
    return out << DGetMessageName(event.id) << " status " << event.status << " of " << event.request << ' '
               << event.record;
}

class DatabaseTest : public testing::Test {
protected:
    DatabaseTest() {
        // The script writes its arguments, one per line, and then renames the file to its twelfth
        // argument, the worker's number. Because of the rename, was_started() never finds a file
        // that is half written. The sleep keeps the process alive, as a worker would be.
        std::ofstream(program()) << "#!/bin/sh\nfor word; do echo \"$word\"; done > " << folder_
                                 << "/new$$\nmv " << folder_ << "/new$$ " << folder_
                                 << "/${12}\nexec sleep 100\n";
        chmod(program().c_str(), 0700);
        comlib_set_print_func(nullptr, nullptr);
        DSetVerbose(0);
        // Drops errors that an earlier test left in the queue.
        while (DPopErrorMessage(nullptr, nullptr, nullptr)) {
        }
        // Has to come before set_option(), which fails while no thread serves. The loop that it
        // needs is there already, as members are made before this body runs.
        EXPECT_EQ(DInitTarnwickThread(nullptr, nullptr), 1);
        set_option("postgre_name", program());
        StringReplace(&application_->name, "Quorvane");
        TKVListFree(access_point_->userProperties);
        access_point_->userProperties = TKVListFromString(
            "(\"default\"=(\"dbengine\"=\"postgre\",\"tarnwick\"=\"server\",\"dbname\"=\"log\","
            "\"username\"=\"me\",\"password\"=\"secret\"))");
    }
    ~DatabaseTest() override {
        // Abandons the handles, so no loss is reported to a test that is ending. The handles are
        // closed next, and the objects they were opened with are freed last.
        DStopTarnwickThread(1);
        for (int handle = 0; handle < 1024; ++handle)
            if (DGetSocket(handle) != -1) DCloseServer(handle);
        ConfFreeObject(CFGApplication, application_, 0);
        ConfFreeObject(CFGApplication, access_point_, 0);
    }

    std::string program() const { return folder_ + "/program"; }
    static void set_option(const char* name, const std::string& value) {
        EXPECT_EQ(DSetThreadOption("tarnwick", name, value.c_str()), 1);
    }

    // The handle gets pointers to objects of the fixture, and app_data leads on_event() back to
    // this test, so neither may outlive it.
    DOPENSERVERPARAM parameters(int mode = DB_ASYNC, int flags = DB_CONFIGURE) {
        DOPENSERVERPARAM how{};
        how.size = sizeof how;
        how.mode = mode;
        how.flags = flags;
        how.nclients = 1;
        how.application = application_;
        how.db_access_point = access_point_;
        how.fnDispatch = on_event;
        how.app_data = this;
        return how;
    }
    int open(int flags = DB_CONFIGURE) {
        const DOPENSERVERPARAM how = parameters(DB_ASYNC, flags);
        return DOpenServerX(&how);
    }

    bool was_started(int number) const {
        return std::filesystem::exists(folder_ + '/' + std::to_string(number));
    }
    // What the server told the worker with this number when it started it.
    std::vector<std::string> command_line(int number) {
        EXPECT_TRUE(becomes_true([&] { return was_started(number); })) << "no worker was started";
        std::vector<std::string> words;
        std::ifstream in(folder_ + '/' + std::to_string(number));
        for (std::string word; std::getline(in, word);) words.push_back(word);
        return words;
    }
    // The third word of the command line is the port to connect to.
    ScriptedWorker worker(int number = 0) { return ScriptedWorker(std::stoi(command_line(number).at(2))); }
    // A worker whose database is open, and ready.
    ScriptedWorker open_worker(int number = 0, int version = database_protocol_version) {
        ScriptedWorker opened = worker(number);
        opened.enter(number, version);
        // The reply needs the id of the open request, so that request is taken first, which also
        // sends MSG_SETLIMIT.
        opened.send(Reply(MSG_DBOPENED, opened.take().request()));
        return opened;
    }

    // It enters while a synchronous call waits for it. Such calls all have the id 1.
    static void answer(ScriptedWorker& worker, const Received& request) {
        worker.send(Reply(request.id() == MSG_OPENDB ? MSG_DBOPENED : MSG_SQLEXECUTED, 1));
    }
    void start_answering(int number = 0, AnsweringWorker::Answer answer = DatabaseTest::answer) {
        // Returns at once; the worker enters when the loop is next polled, usually within
        // DOpenServerX. Number and answer are captured by value because this function has ended by
        // then.
        entering_ = loop.after(1, [this, number, answer] {
            ScriptedWorker entering = worker(number);
            entering.enter(number);
            answering_ = std::make_unique<AnsweringWorker>(std::move(entering), answer);
        });
    }

    Event next_event() {
        EXPECT_TRUE(becomes_true([&] { return !events.empty(); })) << "no event";
        // After a timeout the test has failed already; an empty event keeps front() from being
        // called on an empty vector.
        if (events.empty()) return {};
        const Event next = events.front();
        events.erase(events.begin());
        return next;
    }
    static long on_event(DEvent* event) {
        auto& test = *static_cast<DatabaseTest*>(event->app_data);
        std::string record;
        if (event->pRecord) {
            // The text is allocated for the caller, so it is freed once record holds a copy.
            char* text = TKVListToString(event->pRecord);
            record = text;
            free(text);
        }
        // Stored before react runs, so react finds the event at the end of events.
        test.events.push_back({event->nMsgID, event->nStatus, event->nRequestID, record});
        if (test.react) test.react(*event);
        return 0;
    }

    // Declared first, so it is there before the timer and the worker below and is destroyed after
    // them.
    Loop loop;
    std::vector<Event> events;
    std::function<void(const DEvent&)> react;

private:
    Timer entering_;
    std::unique_ptr<AnsweringWorker> answering_;
    // Has to stand before folder_, which refers to its path.
    const TempFolder own_folder_;
    const std::string& folder_ = own_folder_.path();
    CfgApplication* application_ = static_cast<CfgApplication*>(ConfAllocObjectEx(CFGApplication));
    CfgApplication* access_point_ = static_cast<CfgApplication*>(ConfAllocObjectEx(CFGApplication));
};
