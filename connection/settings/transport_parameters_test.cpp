#include "connection/settings/transport_parameters.h"

#include <gmock/gmock.h>

#include "connection/testing/application.h"
#include "foundation/lists/xkvlist.h"

using namespace quorvane;
using testing::HasSubstr;

namespace {

class TransportParameters : public testing::Test, protected Application {
protected:
    ~TransportParameters() override { XKVListFree(properties); }

    void use(const std::string& transport) {
        XKVListFree(properties);
        properties = XKVListCreate();
        conn_cfg_parse_properties(transport.c_str(), XKVListCreateList(properties, "transport"));
    }
    static std::string told_by(const std::function<void()>& work) {
        testing::internal::CaptureStderr();
        work();
        return testing::internal::GetCapturedStderr();
    }
};

TEST_F(TransportParameters, AreToldWhenTheirNameIsNearlyRight) {
    const std::pair<const char*, const char*> cases[] = {
        {"TLS-Mutual", "tls-mutual"}, {"trusted_ca", "trusted-ca"}, {"adress", "address"}, {"tsl", "tls"},
        {"tls-mutual", ""},           {"url", ""},                  {"tos", ""},           {"host", ""},
    };
    for (const auto& [name, meant] : cases) {
        use(name);
        const auto look = [&] { tell_unread_parameters(properties); };
        const std::string told = told_by(look);
        EXPECT_EQ(told.empty(), !*meant) << told;
        EXPECT_THAT(told, HasSubstr(*meant ? "'" + std::string(meant) + "' may be meant" : "")) << name;
        EXPECT_EQ(told_by(look), "") << "once";
    }
}

TEST_F(TransportParameters, AreToldWhereASwitchDoesNotDoWhatItSays) {
    const struct {
        const TransportSwitch& which;
        std::string value;
        bool is_on, is_told;
    } cases[] = {
        {tls, "1", true, false},          {tls, "on", false, true},
        {tls, "off", false, false},       {client_auth, "0", false, false},
        {client_auth, "off", true, true}, {client_auth, "on", true, false},
        {tls_mutual, "1", true, false},   {tls_mutual, "True", true, false},
        {tls_mutual, "no", false, false}, {tls_mutual, "maybe", false, true},
    };
    for (const auto& [which, value, is_on, is_told] : cases) {
        use(std::string(which.name) + '=' + value);
        const std::string told = told_by([&] { EXPECT_EQ(which.is_on(properties), is_on); });
        EXPECT_EQ(!told.empty(), is_told) << which.name << '=' << value << ": " << told;
    }
    XKVListAddInt(XKVListGetListValue(properties, "transport"), "tls", 1);
    EXPECT_TRUE(tls.is_on(properties));
    XKVListAddUnicode(XKVListGetListValue(properties, "transport"), "client-auth", L"1");
    EXPECT_TRUE(client_auth.is_on(properties));
}

// Each has a misspelling of its own, as one is told once.
TEST_F(TransportParameters, AreLookedAtWhereverTheyAreGiven) {
    ASSERT_EQ(ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr), CONN_SUCCESS);
    use("cipher_list=any");
    int port = 0;
    EXPECT_THAT(told_by([&] { port = serve(); }), HasSubstr("'cipher_list' is unknown"));
    use("cipherlist=any");
    CONN_HANDLE* client = nullptr;
    EXPECT_THAT(told_by([&] { EXPECT_EQ(connect(port, 0, &client), CONN_SUCCESS); }),
                HasSubstr("'cipherlist' is unknown"));
    use("Cipher-List=any");
    EXPECT_THAT(told_by([&] { ConnUpgradeSecurity(client, properties, 0, nullptr, 0); }),
                HasSubstr("'Cipher-List' is unknown"));
    EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS);
}

}  // namespace
