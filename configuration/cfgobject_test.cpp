/*
 * Checks the property getters against a filled application, and the port and parameter functions
 * against a small server named "Hub" on host "srv1". The fixture starts with a port in the server
 * information only, so each test decides when a port list takes over. Prepared lists are compared
 * as whole texts, which fixes the order of the parameters as well as their values.
 */
#include "configuration/cfgobject.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "configuration/items/testing.h"
#include "foundation/lists/xkvlist.h"

using namespace quorvane;

namespace {

TEST(Properties, AreListedByTypeAndReadByNumber) {
    void* at = nullptr;
    int property = 0, count = 0;
    std::string names;
    // The bound of 100 ends the loop even if the iterator never came to an end.
    while (ConfEnumObjectProps(CFGHost, &property, &at) == 1 && ++count < 100)
        names += std::string(ConfGetPropertyName(property)) + ' ';
    EXPECT_EQ(count, type_of<CfgHost>.record->fields.size());
    EXPECT_EQ(names.substr(0, 20), "DBID name HWID IPadd");
    // The iterator still stands on the last property, and asking again must not start over.
    EXPECT_EQ(ConfEnumObjectProps(CFGHost, &property, &at), -1);
    at = nullptr;
    EXPECT_EQ(ConfEnumObjectProps(45, &property, &at), -1);
    // The style is a set of bits; an unknown number has none of them.
    EXPECT_EQ(ConfGetPropertyStyle(34), 0x201);
    EXPECT_EQ(ConfGetPropertyStyle(999), 0);
    EXPECT_STREQ(ConfGetPropertyName(999), "Unknown attribute");

    Owned<CfgApplication> application(ConfAllocObject(CFGApplication, 0));
    // All 32 low bits set: read through an int this would turn into -1, so the check below shows
    // that the long getter keeps the full width.
    application->DBID = 0xFFFFFFFF;
    application->type = CFGQuorvane;
    application->startupTimeout = 90;
    application->name = StringCreate("Hub");
    application->serverInfo->port = StringCreate("4100");
    application->serverInfo->hostDBID = 201;
    void* const item = application.get();
    constexpr int objects = 2, structures = 4;
    EXPECT_EQ(ConfGetLongProperty(objects, CFGApplication, 34, item), static_cast<long>(0xFFFFFFFF));
    EXPECT_EQ(ConfGetIntProperty(objects, CFGApplication, 19, item), 42);
    EXPECT_EQ(ConfGetIntProperty(objects, CFGApplication, 284, item), 90);
    EXPECT_STREQ(ConfGetStringProperty(objects, CFGApplication, 89, item), "Hub");
    // The application has no port field at its own level; the search goes down into serverInfo.
    EXPECT_STREQ(ConfGetStringProperty(objects, CFGApplication, 104, item),
                 "4100");  // of its server information
    // The same record can be read directly as a structure, with its own type number instead of the
    // application's.
    EXPECT_EQ(ConfGetLongProperty(structures, 1026, 71, application->serverInfo), 201);
    // A text is no number, a list neither; and what isn't there is absent.
    EXPECT_EQ(ConfGetIntProperty(objects, CFGApplication, 89, item), -1);
    EXPECT_EQ(ConfGetIntProperty(objects, CFGApplication, 17, item), -1);
    EXPECT_EQ(ConfGetStringProperty(objects, CFGApplication, 19, item), nullptr);
    EXPECT_EQ(ConfGetIntProperty(objects, CFGApplication, 74, item), -1);
    EXPECT_EQ(ConfGetLongProperty(objects, CFGApplication, 34, nullptr), 0);
    // Kind 9 names no family of records, so the getter falls back to its value for absence.
    EXPECT_EQ(ConfGetLongProperty(9, CFGApplication, 34, item), 0);
}

// An application with a port in its server information but none in its list, a host, and an empty
// parameter list. Each test gets fresh ones, so changes to them don't carry over.
struct Parameters : testing::Test {
    Owned<CfgApplication> application{ConfAllocObject(CFGApplication, 0)};
    Owned<CfgHost> host{ConfAllocObject(CFGHost, 0)};
    XKVListOwner list{XKVListCreate()};

    Parameters() {
        application->name = StringCreate("Hub");
        application->type = CFGQuorvane;
        application->serverInfo->port = StringCreate("4100");
        host->name = StringCreate("srv1");
    }
    // The application's list takes the new port, so the tests don't free it.
    void add_port(const char* id, const char* number, const char* transport = nullptr) {
        auto* port = static_cast<CfgPortInfo*>(ConfAllocStruct(1045, 0));
        port->id = StringCreate(id);
        port->port = StringCreate(number);
        port->transportParams = StringCreate(transport);
        ListAddTail(application->portInfos, port);
    }
    std::string text() const {
        char* text = XKVListToString(list.get());
        // Copied before the buffer, which belongs to the caller, is freed.
        const std::string result = text;
        free(text);
        return result;
    }
    // Uses the port up: its text is built first, then it is freed, so no test keeps a copy.
    static std::string taken(CfgPortInfo* port) {
        const std::string text = port ? std::string(port->id) + ' ' + port->port : "none";
        ConfFreeServerPortInfo(port);
        return text;
    }
};

TEST_F(Parameters, FindThePortsOfAServer) {
    void* at = nullptr;
    EXPECT_EQ(taken(ConfGetFirstServerPortInfo(&*application, &at)), "default 4100");
    EXPECT_EQ(taken(ConfGetNextServerPortInfo(&*application, &at)), "none");
    EXPECT_EQ(taken(ConfGetServerPortInfo("any", &*application)), "default 4100");
    // From here on the list counts, not port 4100 of the server information. It has no "default"
    // yet, so an unknown id finds nothing.
    add_port("secure", "4101");
    EXPECT_EQ(taken(ConfGetServerPortInfo("any", &*application)), "none");
    add_port("default", "4102");
    EXPECT_EQ(taken(ConfGetFirstServerPortInfo(&*application, &at)), "secure 4101");
    EXPECT_EQ(taken(ConfGetNextServerPortInfo(&*application, &at)), "default 4102");
    EXPECT_EQ(taken(ConfGetNextServerPortInfo(&*application, &at)), "none");
    EXPECT_EQ(taken(ConfGetServerPortInfo("any", &*application)), "default 4102");
    EXPECT_EQ(taken(ConfGetServerPortInfo("secure", &*application)), "secure 4101");
}

// The port asks for TLS without a certificate, and the application has no security section, so the
// host's is used. "certificate" is added from it, while the port's own "strong" outlives "weak".
TEST_F(Parameters, OpenAPort) {
    add_port("default", "4100", "tls=1;cipher-list=strong");
    TKVList* security = TKVListCreate();
    TKVListAddString(security, "certificate", "hub.pem");
    TKVListAddString(security, "cipher-list", "weak");
    // Written with a capital, though the code asks for "security": the lookup must not depend on
    // case.
    TKVListInsertList(host->userProperties, "Security", security);
    auto* port = static_cast<CfgPortInfo*>(application->portInfos->pNodeHead->pObject);
    const auto prepare = [&] {
        // Needed because ConfPrepareServer adds to the list without clearing it.
        XKVListDeleteAll(list.get());
        return ConfPrepareServer(&*application, &*host, port, 50, 0, nullptr, list.get());
    };
    EXPECT_EQ(prepare(), 0);
    EXPECT_EQ(text(), R"(("name"="Hub","protocol"="default","server-type"=42,"backlog"=50,"port"=4100,)"
                      R"("transport"=("tls"="1","cipher-list"="strong","certificate"="hub.pem")))");
    // A value without a key makes the text malformed.
    StringReplace(&port->appParams, "=x");
    EXPECT_EQ(prepare(), CFGValueOutOfRange);
    // The malformed "=x" is still in place, so these results also show that the port number is
    // checked before the sections.
    for (const char* number : {"", "x", "41 00", "70000", "-1"}) {
        StringReplace(&port->port, number);
        EXPECT_EQ(prepare(), CFGIncompleteObjectData) << number;
    }
    EXPECT_EQ(ConfPrepareServer(&*application, nullptr, port, 5, 0, nullptr, list.get()),
              CFGWrongAPIParameters);
}

// One application plays both client and server. Its only port is "secure", which the connection
// must name to reach 4101.
TEST_F(Parameters, ConnectAClient) {
    add_port("secure", "4101");
    Owned<CfgConnInfo> connection(ConfAllocStruct(1038, 0));
    connection->id = StringCreate("secure");
    connection->connProtocol = StringCreate("addp");
    connection->timoutLocal = 5;
    connection->timoutRemote = 7;
    connection->mode = static_cast<CfgTraceMode>(4);
    connection->proxyParams = StringCreate("address=10.0.0.1");
    // Must be gone from the result, as ConfPrepareClient empties the list first.
    XKVListAddString(list.get(), "old", "value");
    int mask = 0;
    const auto prepare = [&] {
        return ConfPrepareClient(&*application, &*host, &*connection, &*application, &*host, 0, &mask,
                                 list.get());
    };
    EXPECT_EQ(prepare(), 0);
    EXPECT_EQ(text(),
              R"(("host"="srv1","port"=4101,"protocol"="addp","addp-timeout"="5","addp-remote-timeout"="7",)"
              R"("addp-trace"="both","proxy"=("address"="10.0.0.1")))");
    // Neither this id nor a "default" is in the list, so there is no port number to connect to.
    StringReplace(&connection->id, "none");
    EXPECT_EQ(prepare(), CFGIncompleteObjectData);
}

}  // namespace
