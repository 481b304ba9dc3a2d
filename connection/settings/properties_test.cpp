#include "connection/properties.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "foundation/lists/xkvlist.h"

namespace {

struct Free {
    void operator()(void* memory) const { free(memory); }
    void operator()(XKVList* list) const { XKVListFree(list); }
};
using List = std::unique_ptr<XKVList, Free>;

std::string text(const List& list) {
    return std::unique_ptr<char, Free>(XKVListToString(list.get())).get();
}

class CommandLine {
public:
    CommandLine(std::initializer_list<const char*> words) : words_(words.begin(), words.end()) {
        for (std::string& word : words_) argv_.push_back(word.data());
    }
    int argc() const { return static_cast<int>(argv_.size()); }
    char** argv() { return argv_.data(); }

private:
    std::vector<std::string> words_;
    std::vector<char*> argv_;
};

}  // namespace

TEST(Properties, ReadsAPropertyText) {
    const std::string longest(254, 'v');
    const struct {
        std::string properties;
        int result;
        const char* list;
    } cases[] = {
        {" host = srv1 ; port=2020;;flag", 0, R"(("host"="srv1","port"="2020","flag"="1"))"},
        {"a=b=c; =skipped;  ;d", 0, R"(("a"="b=c","d"="1"))"},
        {"a=1;b=;c=3", -1, R"(("a"="1"))"},
        {"a=1;=2;c=3", -1, R"(("a"="1"))"},
        {"a=1;b=" + longest + "v", -1, R"(("a"="1"))"},
        {"", 0, "()"},
    };
    for (const auto& c : cases) {
        const List list(XKVListCreate());
        EXPECT_EQ(conn_cfg_parse_properties(c.properties.c_str(), list.get()), c.result) << c.properties;
        EXPECT_EQ(text(list), c.list);
    }
    const List list(XKVListCreate());
    EXPECT_EQ(conn_cfg_parse_properties(("a=" + longest).c_str(), list.get()), 0);
    EXPECT_EQ(conn_cfg_get_main_option(list.get(), "a", ""), longest);
}

TEST(Properties, ReadsACommandLine) {
    CommandLine line = {"program",
                        "-transport-tls",
                        "-transport-certificate",
                        "/etc/cert.pem",
                        "-transport-",
                        "-addp-timeout",
                        "5",
                        "-proxy-port",
                        "-application-x",
                        "y",
                        "-transport-timeout",
                        "-5",
                        "-host",
                        "srv1",
                        "-port",
                        "2020",
                        "-protocol",
                        "addp"};
    const List client(XKVListCreate());
    EXPECT_EQ(conn_cfg_configure_client(line.argc(), line.argv(), client.get()), 0);
    const auto transport = [&](const char* key) {
        return std::string(conn_cfg_get_transport_option(client.get(), key, "none"));
    };
    EXPECT_EQ(transport("tls"), "1");
    EXPECT_EQ(transport("certificate"), "/etc/cert.pem");
    EXPECT_EQ(transport("timeout"), "1");
    EXPECT_EQ(transport("address"), "none");
    EXPECT_STREQ(conn_cfg_get_proxy_option(client.get(), "port", nullptr), "1");
    EXPECT_STREQ(conn_cfg_get_application_option(client.get(), "x", nullptr), "y");
    for (auto [key, value] :
         {std::pair("host", "srv1"), {"port", "2020"}, {"protocol", "addp"}, {"addp-timeout", "5"}})
        EXPECT_STREQ(conn_cfg_get_main_option(client.get(), key, nullptr), value);

    const List server(XKVListCreate());
    XKVListAddString(server.get(), "protocol", "simple");
    EXPECT_EQ(conn_cfg_configure_server(line.argc(), line.argv(), 9, server.get()), 0);
    EXPECT_EQ(XKVListGetIntValue(server.get(), "backlog"), 9);
    EXPECT_STREQ(conn_cfg_get_main_option(server.get(), "protocol", nullptr), "simple");

    CommandLine hostless = {"program", "-port", "2020"}, portless = {"program", "-host", "srv1", "-port"};
    for (CommandLine* incomplete : {&hostless, &portless}) {
        const List list(XKVListCreate());
        EXPECT_EQ(conn_cfg_configure_client(incomplete->argc(), incomplete->argv(), list.get()), -1);
        EXPECT_EQ(text(list), "()");
    }
    EXPECT_EQ(conn_cfg_get_arg_option(portless.argc(), portless.argv(), "-port", "default"), nullptr);
}
