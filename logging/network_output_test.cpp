#include "logging/network_output.h"

#include <gtest/gtest.h>

#include "logging/log_server.h"
#include "logging/testing.h"
#include "peers/hub_message.h"
#include "peers/testing.h"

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
    // Unpacking allocated data for the record; the id read next is a plain number in it and
    // outlives this.
    logNetFreeMessageData(&record);
    return form->msgKey.ulKeyValue == static_cast<unsigned long>(record.ID) ? record.ID : 0;
}

// With options, as text, and the hub to which it logs.
void configure(CGLogServer& log, const std::string& options, int hub_port) {
    auto* application = static_cast<CfgApplication*>(ConfAllocObject(CFGApplication, 0));
    application->DBID = 112;
    TKVListFree(application->options);
    application->options = TKVListFromString(options.c_str());
    log.open(application, nullptr, "CFGQuorvane.lms", "7.0.000", "7.0.000");
    log.configure(application, hub_at(hub_port).get());
    ConfFreeObject(CFGApplication, application, 0);
}

TEST(NetworkOutput, RecordsWaitForTheHubAndKeepTheirOrder) {
    const TestFolder folder;
    TLogOptions options;
    options.spool = folder.path;
    auto hub = std::make_unique<StandInHub>();
    const int port = hub->port();
    TLogMessage record = log_record();
    record.appDBID = 112;
    {
        // Retries come every 20 milliseconds here; with the default of 10 seconds the hub's return
        // would be noticed late.
        NetworkOutput output("a/b", hub_at(port).get(), options, 20);
        ASSERT_TRUE(hub->admit());
        output.write(record);
        EXPECT_EQ(next_event(*hub), record.ID);

        hub.reset();
        // Records written before the output notices the loss could go to the broken connection and
        // be missing below.
        std::this_thread::sleep_for(std::chrono::seconds(1));
        // Memory holds 1000 records, so 3000 need the disk. The loop leaves 3001 in record.ID,
        // which the last write uses.
        for (record.ID = 1; record.ID <= 3000; record.ID++) output.write(record);
        ASSERT_FALSE(folder.files().empty()) << "memory has no room for all";
        const auto rights = std::filesystem::status(folder.path + folder.files()[0]).permissions();
        EXPECT_EQ(static_cast<int>(rights), 0600) << "a log isn't for everybody";
        hub = std::make_unique<StandInHub>(port);
        ASSERT_TRUE(hub->admit());
        for (int id = 1; id <= 3000; id++) ASSERT_EQ(next_event(*hub), id);
        EXPECT_TRUE(folder.files().empty());
        output.write(record);
    }
    EXPECT_EQ(next_event(*hub), record.ID) << "the end of the log waits for it";
}

TEST(NetworkOutput, DoesNotSendWhatBecomesOfItsConnection) {
    const TestFolder folder;
    StandInHub hub;
    CGLogServer log;
    program_log = &log;
    configure(log, "(\"log\"=(\"standard\"=\"network," + folder.path + "a\"))", hub.port());
    ASSERT_TRUE(hub.admit());
    for (int i = 0; i < 50 && folder.text().empty(); i++)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_NE(folder.text().find("04503 Connected to hub 'hub' at host '127.0.0.1'"), std::string::npos);
    log.message(5060);
    // Had the connection's own record been sent too, it would be read here instead of 5060.
    EXPECT_EQ(next_event(hub), 5060);
    // The log is destroyed at the end of the test, so the global pointer mustn't keep its address.
    program_log = nullptr;
}

// A hub that is another's log server, and logs what a server does when messages arrive.
struct LoggingHub {
    StandInHub server;
    CGLogServer log;
    int received = 0;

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
    const char all[] = "(\"log\"=(\"verbose\"=\"debug\",\"debug\"=\"network\"))";
    configure(first.log, all, second.server.port());
    configure(second.log, all, first.server.port());
    std::thread one([&] { first.serve(); }), two([&] { second.serve(); });
    first.log.message(5060);
    second.log.message(5060);
    // If an arrival's records were sent on, each would cause more at the other hub, and the counts
    // would rise in this time.
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    // serve() returns when next_event() gives 0, so the joins need the connections ended first.
    first.log.disconnect();
    second.log.disconnect();
    one.join();
    two.join();
    EXPECT_EQ(first.received, 1);
    EXPECT_EQ(second.received, 1);
}

}  // namespace
