// For tests: a module of which nothing is known but the interface. It protects nothing. A handshake is one
// byte from each side, all input comes byte by byte, and the module fails when it is called with none, or
// again while it is at work on some.
#include <utility>

#include "connection/results.h"
#include "connection/security/security_module.h"

namespace {

class ForeignChannel final : public ISChannel {
public:
    explicit ForeignChannel(ISecuredConnection& connection) : connection_(connection) {}

    int AddRef() override { return ++references_; }
    int Release() override {
        const int left = --references_;
        if (!left) delete this;
        return left;
    }
    int HandleConnect(int, const char*) override { return connection_.Write("?", 1); }
    int HandleAccept(int, const char*) override { return connection_.Write("!", 1); }
    int Send(const void* bytes, int count) override { return connection_.Write(bytes, count); }
    int HandleInput(const void* bytes, int count, void* cookie) override {
        if (!count || std::exchange(is_at_work_, true)) {
            const SCHANNEL_ERROR_INFO error{};
            connection_.OnException(&error);
            return CONN_ERROR_SECURITY;
        }
        const auto* next = static_cast<const char*>(bytes);
        const auto* const end = next + count;
        if (!std::exchange(is_open_, true)) {
            const _CONN_SECURE_CONNECTION_INFO info{};
            connection_.OnConnected(&info);
            ++next;
        }
        for (; next < end; ++next) connection_.HandleInput(next, 1, cookie);
        is_at_work_ = false;
        return CONN_SUCCESS;
    }
    int Reserved6() override { return 0; }
    int Reserved7() override { return 0; }
    int Listen(int, const char*) override { return CONN_SUCCESS; }

private:
    ISecuredConnection& connection_;
    int references_ = 1;
    bool is_open_ = false, is_at_work_ = false;
};

class ForeignModule final : public ISecurityModule {
public:
    int QueryInterface(const unsigned char*, void**) override { return -1; }
    int AddRef() override { return 1; }
    int Release() override { return 0; }
    int CreateChannel(ISecuredConnection* connection, const _CONN_SC_CONFIG*, ISChannel** out) override {
        *out = new ForeignChannel(*connection);
        return CONN_SUCCESS;
    }
    int SetLog(IGLog*) override { return CONN_SUCCESS; }
    int SetVerboseLevel(int) override { return CONN_SUCCESS; }
    int GetVersion() override { return security_module_version; }
    const char* GetVersionText() override { return "foreign"; }
} module;

}  // namespace

extern "C" int QueryInterface(const unsigned char*, void** out) {
    *out = static_cast<ISecurityModule*>(&module);
    return 0;
}
