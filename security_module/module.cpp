// TLS for the connection library, through OpenSSL.
#include <cstring>

#include "connection/results.h"
#include "security_module/channel.h"
#include "security_module/log.h"

using namespace quorvane;

IGLog* quorvane::module_log = nullptr;
int quorvane::module_log_details = 0;

namespace {

class SecurityModule final : public ISecurityModule {
public:
    // OpenSSL's own end at exit() would take away what other threads and static objects still use.
    SecurityModule() { OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr); }

    // Qualified, or the method would call itself.
    int QueryInterface(const unsigned char* id, void** out) override { return ::QueryInterface(id, out); }
    int AddRef() override { return 1; }  // there is one, and it stays
    // Nothing is deleted. Log lines go nowhere from here until SetLog is called again.
    int Release() override {
        module_log = nullptr;
        return 0;
    }

    int CreateChannel(ISecuredConnection* connection, const _CONN_SC_CONFIG* config,
                      ISChannel** out) override {
        if (!connection || !config || !out) return CONN_ERROR_ARG;
        // A channel with a parent uses the parent's files, whatever else its configuration says.
        // The cast needs a parent that this module has made.
        const auto files = config->parent ? static_cast<Channel*>(config->parent)->files()
                                          : CredentialFiles::of(TlsWishes(*config));
        // Asked for each channel anew, which is how renewed files come to count. On failure *out
        // stays untouched.
        const auto credentials = files->current();
        if (!credentials) return CONN_ERROR_SECURITY;
        *out = new Channel(*connection, files, credentials);
        return CONN_SUCCESS;
    }

    int SetLog(IGLog* log) override {
        module_log = log;
        return CONN_SUCCESS;
    }
    int SetVerboseLevel(int level) override {
        module_log_details = level;
        return CONN_SUCCESS;
    }
    int GetVersion() override { return security_module_version; }
    const char* GetVersionText() override {
        // Static, because the caller gets a bare pointer into it.
        static const std::string text =
            std::string("Ossiran Version: 3.0.0, ") + OpenSSL_version(OPENSSL_VERSION);
        return text.c_str();
    }
};

SecurityModule module;

}  // namespace

// The entry point by which the module is found: C linkage keeps the name plain, and the attribute
// exports it even from a library built with hidden symbols. For another id the answer is -1, and
// *out stays as it was.
extern "C" __attribute__((visibility("default"))) int QueryInterface(const unsigned char id[16], void** out) {
    if (!id || !out || memcmp(id, IID_ISecurityModule, sizeof IID_ISecurityModule) != 0) return -1;
    *out = static_cast<ISecurityModule*>(&module);
    return 0;
}
