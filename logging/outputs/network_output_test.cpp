/*
 * Runs NetworkOutput, alone or inside a CGLogServer, against StandInHub on ports of this machine.
 * Records get consecutive ids and next_event reads them back one by one, so that a lost, repeated
 * or misplaced record shows as a wrong id. Destroying an output plays the end of a process, and
 * another one on the same spool folder plays the next run. A hub has to admit the output before it
 * can read, and what it hasn't confirmed with say_that_all_is_read may come again. Tests that set
 * program_log reset it before that log is destroyed.
 */
#include "logging/outputs/network_output.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "foundation/containers/spool_file.h"
#include "foundation/threads/process_end.h"
#include "logging/log_server.h"
#include "logging/testing.h"
#include "peers/hub_message.h"
#include "peers/testing.h"

using namespace quorvane;

namespace {

KVListOwner hub_at(int port) {
    return KVListOwner(logCreateClusterEx("127.0.0.1", port, 101, "hub", nullptr, 0, 0, nullptr));
}

// The next record that arrives at the hub, with its event id checked against the keys of its message; 0 for
// none.
int next_event(StandInHub& hub) {
    const std::string bytes = hub.read();
    const QVMessageOwner form = unpack_hub_message(bytes.data(), bytes.size());
    if (!form || form->msgType != QVMSG_LOG_RECORD || form->msgOrigin != 112 || form->msgKey.iFlags != 3 ||
        form->msgKey.iKeyValue != 112)
        return 0;
    TLogMessage record;
    if (logUnPackLogMessage(&record, form->pvData, static_cast<size_t>(form->lDataLength)) != 0) return 0;
    logNetFreeMessageData(&record);
    // Ids in the tests start at 1, since 0 means that nothing fitting came. A loss note, whose id
    // is 0, counts as nothing too.
    return form->msgKey.ulKeyValue == static_cast<unsigned long>(record.ID) ? record.ID : 0;
}

// With options, as text, and the hub to which it logs.
void configure(CGLogServer& log, const std::string& options, int hub_port) {
    auto* application = static_cast<CfgApplication*>(ConfAllocObject(CFGApplication, 0));
    application->DBID = 112;
    TKVListFree(application->options);
    application->options = TKVListFromString(options.c_str());
    log.open(application, nullptr, "CFGQuorvane.lms", "7.0.000", "7.0.000", program_events);
    log.configure(application, hub_at(hub_port).get());
    ConfFreeObject(CFGApplication, application, 0);
}

// Each test gets a new fixture, and so a spool folder of its own. output() reads `options` at each
// call, so that a changed options.spool holds for the outputs made later.
class NetworkRecords : public testing::Test {
protected:
    NetworkRecords() { options.spool = folder.path; }

    // Tries again after 20 ms and not after the usual 10,000, so that a hub that comes late is
    // found soon.
    std::unique_ptr<NetworkOutput> output(int port) const {
        return std::make_unique<NetworkOutput>("a/b", hub_at(port).get(), options, 20);
    }
    // Packs anew for each id, because the id is part of the packed bytes. With a text_size of
    // 1000, at most 1049 records are needed to pass WaitingRecords::many, 1,048,576 bytes.
    static void write(NetworkOutput& output, int first, int last, size_t text_size = 10) {
        TLogMessage record = log_record(std::string(text_size, 'a').c_str());
        record.appDBID = 112;
        for (record.ID = first; record.ID <= last; record.ID++) output.write(record, log_pack(record));
    }
    // ASSERT_EQ leaves only this function: after a wrong id the test itself goes on.
    static void expect(StandInHub& hub, int first, int last) {
        for (int id = first; id <= last; id++) ASSERT_EQ(next_event(hub), id);
    }

    static constexpr int nobody = 1;  // a port on which no hub listens
    const TestFolder folder;
    TLogOptions options;
};

TEST_F(NetworkRecords, WaitForTheHubAndKeepTheirOrder) {
    auto hub = std::make_unique<StandInHub>();
    const int port = hub->port();
    const auto log = output(port);
    ASSERT_TRUE(hub->admit());
    write(*log, 1, 1);
    expect(*hub, 1, 1);
    // Otherwise record 1 could be sent again after the loss and arrive in front of 2.
    hub->say_that_all_is_read();

    hub = nullptr;
    hub = std::make_unique<StandInHub>(port);
    ASSERT_TRUE(wait_until([&] { return hub->has_visitor(); })) << "the loss was noticed";
    write(*log, 2, 3000, 1000);
    // A running output has a .lock in the folder as well, so that one file alone wouldn't show
    // that records were stored.
    ASSERT_TRUE(wait_until([&] { return folder.files().size() > 1; })) << "memory has no room for all";
    for (const std::string& name : folder.files()) {
        const auto rights = std::filesystem::status(folder.path + name).permissions();
        EXPECT_EQ(static_cast<int>(rights), 0600) << "a log isn't for everybody";
    }
    ASSERT_TRUE(hub->admit());
    expect(*hub, 2, 3000);
    write(*log, 3001, 3001);
    // This only asks for the end: the output still sends what it has, and waits for the hub to say
    // that it was read.
    log->end();
    expect(*hub, 3001, 3001);
    hub->say_that_all_is_read();
    EXPECT_TRUE(wait_until([&] { return log->has_ended(); }));
    EXPECT_EQ(folder.files().size(), 0u);
}

TEST_F(NetworkRecords, LeaveTimeToSubscribersWhoHaveLostTheHubToo) {
    StandInHub hub;
    const auto log = output(hub.port());
    ASSERT_TRUE(hub.admit());
    hub.drop();
    write(*log, 1, 1);
    for (int i = 0; i < 5; i++) {  // it isn't the primary yet
        hub.accept();
        hub.drop();
    }
    // The clock starts before the admission, so that a slow one can lengthen the measured time but
    // not shorten it.
    const int64_t back = g_clock64();
    ASSERT_TRUE(hub.admit());
    expect(hub, 1, 1);
    EXPECT_GE(g_clock64() - back, 1000);
}

// The first two outputs are temporaries, destroyed at the end of their statements with their
// records put on disk, like two earlier runs. Ids 1 to 60 come in order only if the older file
// goes first, and both go before what the third output was given.
TEST_F(NetworkRecords, OfAnEarlierRunAreSentFirst) {
    StandInHub hub;
    // The hub is gone after this statement, so that nobody answers at its port.
    int closed_port = StandInHub().port();
    write(*output(closed_port), 1, 20);
    EXPECT_EQ(folder.files().size(), 1u);
    write(*output(closed_port), 21, 40);
    const auto log = output(hub.port());
    write(*log, 41, 60);
    ASSERT_TRUE(hub.admit());
    expect(hub, 1, 60);
}

TEST_F(NetworkRecords, ThatComeWhileOthersAreWrittenToDiskShareFiles) {
    // 20,000 texts of 1,000 bytes are more than the 8,388,608 bytes that WaitingRecords holds at
    // once, so that some may be lost; only the sizes of the files matter here. The output is
    // destroyed before they are listed, so that its .lock can't pass for a small one.
    write(*output(nobody), 1, 20000, 1000);
    const std::vector<std::string> files = folder.files();
    EXPECT_GT(files.size(), 1u);
    int small_ones = 0;
    for (const std::string& name : files)
        small_ones += std::filesystem::file_size(folder.path + name) < WaitingRecords::many;
    EXPECT_LE(small_ones, 1) << "of " << files.size();  // the last
}

TEST_F(NetworkRecords, OfAShortJobReachTheHubAndNotTheDisk) {
    const TestFolder told;
    CGLogServer events;
    configure(events, "(\"log\"=(\"standard\"=\"" + told.path + "a\"))", nobody);
    program_log = &events;
    for (const bool is_back : {false, true}) {  // only just: the next try would come much later
        auto hub = std::make_unique<StandInHub>();
        const int port = hub->port();
        if (is_back) hub = nullptr;
        // Without a retry time the next try after a failure is 10,000 ms away, so that end() has
        // to bring it forward.
        NetworkOutput log("a/b", hub_at(port).get(), options);
        write(log, 1, 1);
        if (is_back) {
            EXPECT_TRUE(wait_until([&] { return told.text().find(" 04502 ") != std::string::npos; }));
            hub = std::make_unique<StandInHub>(port);
        }
        put_off_end(std::chrono::steady_clock::now() + std::chrono::hours(1));  // the machine may be slow
        log.end();
        EXPECT_TRUE(hub->admit());
        expect(*hub, 1, 1);
        hub->say_that_all_is_read();
        EXPECT_TRUE(wait_until([&] { return log.has_ended(); }));
        EXPECT_EQ(folder.files().size(), 0u);
        put_off_end({});
    }
    program_log = nullptr;
}

// The first output holds the name of the files, and the other two have to do without it. What they
// leave on disk when they are destroyed is found by the first, which sends it after its own
// records.
TEST_F(NetworkRecords, OfSeveralProcessesAreSentByTheOneThatStays) {
    const auto log = output(nobody);
    ASSERT_TRUE(wait_until([&] { return !folder.files().empty(); })) << "it has the name of the files";
    write(*log, 1, 20);
    {
        const auto second = output(nobody), third = output(nobody);
        // Both write the same ids, so that the test holds whichever of the two is sent first.
        write(*second, 21, 40);
        write(*third, 21, 40);
    }
    StandInHub hub;
    log->configure(options, hub_at(hub.port()).get());
    ASSERT_TRUE(hub.admit());
    expect(hub, 1, 20);
    expect(hub, 21, 40);
    expect(hub, 21, 40);
}

TEST_F(NetworkRecords, WaitAlsoWhenTheirFolderWasRemoved) {
    {
        const auto log = output(nobody);
        ASSERT_TRUE(wait_until([&] { return !folder.files().empty(); }));
        // The folder goes while it is in use: the output has to make it anew, or the next run
        // would find nothing.
        std::filesystem::remove_all(folder.path);
        write(*log, 1, 20);
    }
    StandInHub hub;
    const auto log = output(hub.port());
    ASSERT_TRUE(hub.admit());
    expect(hub, 1, 20);
}

TEST_F(NetworkRecords, ThatASilentHubDoesNotReadGoToTheNext) {
    constexpr int records = 7000;  // more than the system has room for
    for (const bool of_an_earlier_run : {false, true}) {
        StandInHub silent, next;
        // This StandInHub lives to the end of the statement, longer than the output that was given
        // its port, but never admits it.
        if (of_an_earlier_run) write(*output(StandInHub().port()), 1, records, 1000);
        auto log = output(silent.port());
        ASSERT_TRUE(silent.admit());
        if (!of_an_earlier_run) write(*log, 1, records, 1000);
        // The silent hub has confirmed nothing, so that even records already given to its
        // connection have to be kept for the next hub, from 1 on.
        log.reset();
        log = output(next.port());
        ASSERT_TRUE(next.admit());
        expect(next, 1, records);
        // Lets the output forget them. Left in the folder, they could pass in the second round for
        // its own, which have the same ids.
        next.say_that_all_is_read();
    }
}

TEST_F(NetworkRecords, GoToAnotherHubWhenTheLogIsToldSo) {
    StandInHub first, second;
    const auto log = output(first.port());
    ASSERT_TRUE(first.admit());
    write(*log, 1, 1);
    expect(first, 1, 1);
    first.say_that_all_is_read();
    log->configure(options, hub_at(second.port()).get());
    ASSERT_TRUE(second.admit());
    write(*log, 2, 2);
    expect(second, 2, 2);
}

TEST_F(NetworkRecords, FollowTheLogToAnotherFolder) {
    write(*output(StandInHub().port()), 1, 20);
    const TestFolder next;
    {
        const auto log = output(StandInHub().port());
        options.spool = next.path;
        log->configure(options, hub_at(1).get());
        // Empty means that the file of the earlier run was moved, and the .lock given up too.
        EXPECT_TRUE(wait_until([&] { return folder.files().empty(); }));
        write(*log, 21, 40);
    }
    // One file was moved and has 1 to 20, the other has 21 to 40.
    EXPECT_EQ(next.files().size(), 2u);
    StandInHub hub;
    const auto log = output(hub.port());
    ASSERT_TRUE(hub.admit());
    expect(hub, 1, 40);
}

TEST_F(NetworkRecords, ThatCannotBeReadNowAreToldOnceAndSentByALaterRun) {
    write(*output(StandInHub().port()), 1, 20);
    const std::string fault = folder.files().front() + " can't be read";
    // The stored file of 20 records is larger than 100 bytes, and so can't be read until the usual
    // limit is back.
    const uint64_t usual = std::exchange(largest_spool_file, 100);
    {
        StandInHub hub;
        testing::internal::CaptureStderr();
        const auto log = output(hub.port());
        ASSERT_TRUE(hub.admit());
        write(*log, 21, 40);
        expect(hub, 21, 40);
        hub.say_that_all_is_read();
        const auto has_name = [&] { return folder.files().size() == 2; };  // and so its .lock
        // The old file and the .lock make two. The output gives up the name for a moment and takes
        // it again, and so meets the unreadable file a second time, which it may not tell.
        ASSERT_TRUE(wait_until([&] { return !has_name(); }) && wait_until(has_name)) << "it looks again";
        write(*log, 41, 60);
        expect(hub, 41, 60);
        hub.say_that_all_is_read();
        const std::string told = testing::internal::GetCapturedStderr();
        EXPECT_NE(told.find(fault), std::string::npos) << told;
        EXPECT_EQ(told.find(fault), told.rfind(fault)) << told;
    }
    largest_spool_file = usual;
    StandInHub hub;
    const auto log = output(hub.port());
    ASSERT_TRUE(hub.admit());
    expect(hub, 1, 20);
}

TEST_F(NetworkRecords, StayInMemoryWhenTheDiskRefusesThem) {
    // With a plain file in the path, no folder can be made below it.
    std::ofstream(folder.path + "file");
    options.spool = folder.path + "file/folder";
    StandInHub hub;
    testing::internal::CaptureStderr();
    const auto log = output(hub.port());
    write(*log, 1, 3000, 1000);
    ASSERT_TRUE(hub.admit());
    expect(hub, 1, 3000);
    hub.say_that_all_is_read();
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("can't be used: Not a directory"));
}

TEST(NetworkOutput, DoesNotSendWhatBecomesOfItsConnection) {
    const TestFolder folder;
    StandInHub hub;
    CGLogServer log;
    program_log = &log;
    configure(log,
              "(\"log\"=(\"standard\"=\"network," + folder.path + "a\",\"spool\"=\"" + folder.path + "\"))",
              hub.port());
    ASSERT_TRUE(hub.admit());
    // Event 4503 is logged before 5060: if it went to the hub too, next_event would return it
    // first.
    EXPECT_TRUE(wait_until([&] {
        return folder.text().find("04503 Connected to hub 'hub' at host '127.0.0.1'") != std::string::npos;
    }));
    log.message(5060);
    EXPECT_EQ(next_event(hub), 5060);
    program_log = nullptr;
}

TEST(NetworkOutput, LeavesStandardOutputToTheJobThatEnds) {
    const TestFolder folder;
    CGLogServer log;
    program_log = &log;
    configure(log, "(\"log\"=(\"standard\"=\"network\",\"spool\"=\"" + folder.path + "\"))", 1);
    log.message(5060);
    testing::internal::CaptureStdout();
    log.disconnect();  // while the hub is away
    program_log = nullptr;
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
}

TEST(NetworkOutput, ThatIsNamedAgainLeavesItsRecordsToTheNextRun) {
    const TestFolder folder;
    const std::string to_network = "(\"log\"=(\"standard\"=\"network\",\"spool\"=\"" + folder.path + "\"))";
    {
        StandInHub silent;
        CGLogServer log;
        configure(log, to_network, silent.port());
        ASSERT_TRUE(silent.admit());
        for (int i = 0; i < 7000; i++) log.message(4003, std::string(1000, 'a').c_str());
        for (const std::string& output : {folder.path + "a", std::string("network")}) {
            auto* delta = static_cast<CfgDeltaApplication*>(ConfAllocObject(CFGApplication, 1));
            // The spool isn't named here, and has to stay the one of to_network, where the next
            // run looks.
            delta->changedOptions =
                TKVListFromString(("(\"log\"=(\"standard\"=\"" + output + "\"))").c_str());
            log.reconfigure(delta);
            ConfFreeObject(CFGApplication, delta, 1);
        }
        log.message(5060);
    }
    StandInHub next;
    CGLogServer log;
    configure(log, to_network, next.port());
    ASSERT_TRUE(next.admit());
    int event = 0;
    // Stops at the first other id; a loss note or silence gives 0 and fails the test.
    do event = next_event(next);
    while (event == 4003);
    EXPECT_EQ(event, 5060);
}

// A hub that is another's log server, and logs what a server does when messages arrive.
struct LoggingHub {
    StandInHub server;
    CGLogServer log;
    std::atomic<int> received = 0;

    // Each record that arrives makes three new ones. If even one of them were sent on, the other
    // hub would answer with its own three, and so on without end.
    void serve() {
        server.admit();
        while (next_event(server)) {
            received++;
            log.message(23000, 1ul, 1101, 7);
            log.message(13001, 1ul, 1101, 7);
            log.printf("Message received\n");
        }
    }
};

TEST(NetworkOutput, TwoHubsThatLogToEachOtherFallSilent) {
    LoggingHub first, second;
    const TestFolder folders[2];
    const auto all_to_the_network = [](const TestFolder& spool) {
        return "(\"log\"=(\"verbose\"=\"debug\",\"debug\"=\"network\",\"spool\"=\"" + spool.path + "\"))";
    };
    configure(first.log, all_to_the_network(folders[0]), second.server.port());
    configure(second.log, all_to_the_network(folders[1]), first.server.port());
    std::thread one([&] { first.serve(); }), two([&] { second.serve(); });
    first.log.message(5060);
    second.log.message(5060);
    EXPECT_TRUE(wait_until([&] { return first.received && second.received; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // for more
    first.log.disconnect();
    second.log.disconnect();
    one.join();
    two.join();
    // This is the 5060 of the other hub; 2 would mean that an echo came back.
    EXPECT_EQ(first.received, 1);
    EXPECT_EQ(second.received, 1);
}

}  // namespace
