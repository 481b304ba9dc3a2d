/*
 * Checks which hubs a client's connections lead to, with objects served from maps in place of
 * Kestrin's. The fixture builds them before each test, a test then drops or changes one, and
 * found() gives the result as one line of text that is compared whole. The record of events
 * outlives a test, so the fixture empties it first.
 */
#include "peers/named_hubs.h"

#include <gtest/gtest.h>

#include <map>

#include "foundation/containers/support_list.h"
#include "foundation/text/heap_strings.h"
#include "peers/testing.h"

namespace {

// A client with connections to a database and to one of two hubs, each on a machine of its own.
struct NamedHubs : testing::Test {
    NamedHubs() {
        logged_events.clear();
        add_application(100, CFGTarnwick, 201);
        add_application(101, CFGQuorvane, 201);
        add_application(111, CFGQuorvane, 202);
        applications[101]->serverInfo->backupServerDBID = 111;
        CfgPortInfo port{};
        port.id = const_cast<char*>("secure");
        port.port = const_cast<char*>("4143");
        // Only 101 has a port with this id. So the primary comes out at 4143, and the backup 111,
        // which has no such port, at its ordinary 4110.
        ListAddTail(applications[101]->portInfos, ConfCopyStruct(1045, &port));

        client = add_application(104, static_cast<CfgAppType>(1), 0);
        CfgConnInfo database{}, hub{};
        database.appServerDBID = 100;
        hub.appServerDBID = 101;
        hub.id = const_cast<char*>("secure");
        hub.transportParams = const_cast<char*>("tls=1;trusted-ca=hub.pem");
        // Copies go into the list, since both structures end with the constructor. The database
        // comes first, so a connection to something other than a hub has to be passed over; the
        // last test relies on the hub being at the tail.
        for (CfgConnInfo* each : {&database, &hub})
            ListAddTail(client->appServerDBIDs, ConfCopyStruct(1038, each));
        for (const int dbid : {201, 202}) {
            hosts[dbid].reset(static_cast<CfgHost*>(ConfAllocObject(CFGHost, 0)),
                              [](CfgHost* host) { ConfFreeObject(CFGHost, host, 0); });
            StringReplace(&hosts[dbid]->name, dbid == 201 ? "north" : "south");
        }
    }
    CfgApplication* add_application(int dbid, CfgAppType type, int host) {
        auto& made = applications[dbid];
        made.reset(static_cast<CfgApplication*>(ConfAllocObject(CFGApplication, 0)),
                   [](CfgApplication* application) { ConfFreeObject(CFGApplication, application, 0); });
        made->DBID = dbid;
        made->type = type;
        StringReplace(&made->name, ("App" + std::to_string(dbid)).c_str());
        made->serverInfo->hostDBID = host;
        StringReplace(&made->serverInfo->port, "4110");
        return made.get();
    }
    std::string found() {
        // A DBID that isn't in a map gets an empty pointer from operator[], which is how
        // KestrinObjects says that there is no such object.
        const KVListOwner hubs = quorvane::hubs_of(
            client, nullptr,
            {[&](auto dbid) { return applications[dbid]; }, [&](auto dbid) { return hosts[dbid]; }});
        const std::unique_ptr<char, decltype(&free)> text(TKVListToString(hubs.get()), free);
        return text.get();
    }

    std::map<unsigned long, std::shared_ptr<CfgApplication>> applications;
    std::map<unsigned long, std::shared_ptr<CfgHost>> hosts;
    CfgApplication* client;
};

// Ends with two parentheses: one closes the transport, the other the list of the hub around it.
const std::string transport = R"("transport"=("tls"="1","trusted-ca"="hub.pem")))";
const std::string north = R"("primary"=("host"="north","port"=4143,"name"="App101",)" + transport;
const std::string south = R"("backup"=("host"="south","port"=4110,"name"="App111",)" + transport;

TEST_F(NamedHubs, AreAPair) {
    EXPECT_EQ(found(), "(" + north + "," + south + ")");
    EXPECT_TRUE(logged_events.empty());
}

TEST_F(NamedHubs, MayBeLacking) {
    hosts[202] = nullptr;
    EXPECT_EQ(found(), "(" + north + ")");
    hosts[201] = nullptr;
    EXPECT_EQ(found(), "NULL");
    EXPECT_EQ(logged_events, (std::vector{4502, 4502})) << "each time";
    EXPECT_NE(logged_reason.find("VTRX_CFG_KEY"), std::string::npos) << logged_reason;
    client->type = CFGQuorvane;
    EXPECT_EQ(found(), "NULL");
    EXPECT_EQ(logged_events.size(), 2u) << "a hub needs no other";
}

TEST_F(NamedHubs, AreNotSpokenToInClearWhenTheParametersAreMalformed) {
    auto* const hub = static_cast<CfgConnInfo*>(client->appServerDBIDs->pNodeTail->pObject);
    StringReplace(&hub->transportParams, "=1");
    // Parameters that can't be read give no hub at all, not one without its TLS parameters.
    EXPECT_EQ(found(), "NULL");
    EXPECT_EQ(logged_events, std::vector{4502});
}

}  // namespace
