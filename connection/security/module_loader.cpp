/*
 * Loads one security module for the whole process and passes calls on to it. The first library
 * that dlopen accepts is asked for its interface and its version, and becomes visible to other
 * threads once it has its log. A lock covers loading and unloading, while an atomic pointer lets
 * the other calls see without it whether a module is there. A failure undoes the load and leaves
 * its reason for the caller, so that a later attempt starts afresh.
 */
#include "connection/security/module_loader.h"

#include <dlfcn.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "connection/connlib.h"
#include "connection/failures.h"
#include "connection/trace.h"
#include "foundation/text/print_hook.h"
#include "foundation/text/uuid.h"
#include "foundation/threads/told_once.h"

using namespace quorvane;

namespace {

// In the order in which they are tried.
constexpr struct {
    SCPROVIDER provider;
    const char* file;
} providers[] = {
    {SCPROVIDER_OPENSSL_FIPS140, "libkrellis_openssl_fips140_64.so"},
    {SCPROVIDER_OPENSSL, "libkrellis_openssl_64.so"},
    {SCPROVIDER_RSA_FIPS140, "libkrellis_rsa_fips140_64.so"},
    {SCPROVIDER_RSA, "libkrellis_rsa_64.so"},
    {SCPROVIDER_OS, "libkrellis_os_64.so"},
};

// Through which the module writes to the common log.
class SchannelLog final : public IGLog {
public:
    GS_RESULT QueryInterface(const _G_UUID& id, void** object) override {
        // For any other interface the caller's pointer is left untouched.
        if (memcmp(&id, &IID_IGLog, sizeof id) != 0) return -1;
        AddRef();
        *object = static_cast<IGLog*>(this);
        return 0;
    }
    GS_REFCOUNT AddRef() override { return ++references_; }
    // Reaching zero deletes nothing, because the object is static.
    GS_REFCOUNT Release() override { return --references_; }

    int logMessage(int id, void* format, ...) override {
        va_list args;
        va_start(args, format);
        const int result = logMessageV(id, format, args);
        va_end(args);
        return result;
    }
    int logMessageV(int id, void* format, va_list args) override {
        return comlib_vprintf(id, static_cast<const char*>(format), args);
    }
    int printf(const char* format, ...) override {
        va_list args;
        va_start(args, format);
        const int result = vprintf(format, args);
        va_end(args);
        return result;
    }
    // When the connection fails next, this was the reason.
    int vprintf(const char* format, va_list args) override {
        constexpr std::string_view head = "Security module: ";
        char line[500];
        // The arguments are read twice, here and for the common log, and a va_list can't be used
        // again after the first reading.
        va_list again;
        va_copy(again, args);
        vsnprintf(line, sizeof line, format, again);
        va_end(again);
        std::string_view said = line;
        if (said.starts_with(head)) said.remove_prefix(head.size());
        // Just the first line becomes the reason: "Security module: bad key\n" is kept as "bad
        // key". Without a line break find() gives npos, and substr() takes all of it.
        conn_tell_failure(CONN_ERROR_SECURITY, std::string(said.substr(0, said.find('\n'))));
        return comlib_vprintf(0, format, args);
    }

private:
    std::atomic<int> references_ = 0;
};

SchannelLog module_log;  // lives as long as the process, whatever a module does with its count
std::mutex loader_lock;
void* module_file = nullptr;
std::atomic<ISecurityModule*> module = nullptr;

int cannot_load(const char* file, const char* why) {
    const std::string reason = std::string(file) + ": " + why;
    static auto& told = *new ToldOnce;  // whoever looks for a server tries until the process is gone
    if (told.is_new(reason))
        comlib_printf(2002, "Unable to load resource '%s', error code '%s'\n", file, why);
    conn_tell_failure(CONN_ERROR_NO_SECURITY_MODULE, reason);
    // Reached with a file open when the library was found but rejected; closing it lets the next
    // attempt start from the top of the list.
    if (module_file) dlclose(module_file);
    module_file = nullptr;
    return CONN_ERROR_NO_SECURITY_MODULE;
}

}  // namespace

const char* GetSecurityModuleName(SCPROVIDER provider) {
    for (const auto& each : providers)
        if (each.provider == provider) return each.file;
    return nullptr;
}

int ConnLoadSecurityModule() {
    // Once a module is there, no caller has to take the lock.
    if (module) return CONN_SUCCESS;
    std::lock_guard guard(loader_lock);
    // Another thread may have finished loading while this one waited for the lock.
    if (module) return CONN_SUCCESS;

    conn_trace_line("Attempt to load security modules in priority order\n");
    const char* file = nullptr;
    for (const auto& each : providers) {
        file = each.file;
        // RTLD_NOW resolves the functions at once, so a library that lacks one fails here and the
        // next file gets its turn, instead of failing in a later call. The first that loads ends
        // the search, even if it is rejected below.
        module_file = dlopen(file, RTLD_NOW | RTLD_GLOBAL);
        if (module_file) break;
        conn_trace_line("Unable to load security module %s, error code '%s'\n", file, dlerror());
    }
    // No single file is to blame, so the message names the plain OpenSSL one as an example.
    if (!module_file)
        return cannot_load(GetSecurityModuleName(SCPROVIDER_OPENSSL), "Unable to load any module file");
    conn_trace_line("Security module %s loaded\n", file);

    const auto query = reinterpret_cast<QueryInterfaceProc>(dlsym(module_file, "QueryInterface"));
    if (!query) return cannot_load(file, "entry point is not defined");
    void* found = nullptr;
    if (query(IID_ISecurityModule, &found) != 0 || !found) return cannot_load(file, "incompatible interface");

    const auto loaded = static_cast<ISecurityModule*>(found);
    const int version = loaded->GetVersion();
    // A newer module is accepted; just an older one is turned away.
    if (version < security_module_version) {
        char text[100];
        snprintf(text, sizeof text, "incompatible version %.2X, required %.2X\n", version,
                 security_module_version);
        return cannot_load(file, text);
    }
    loaded->SetLog(&module_log);
    // Stored after the log is set, as other threads may use the module from this moment without
    // the lock.
    module = loaded;
    // Has to follow the store, since without a module the call does nothing. It must not take
    // loader_lock either, which is held here and isn't recursive.
    ISChannel_SetVerboseLevel(GetSecurityVerboseLevel());
    comlib_printf(0, "Security module initialized, Version: %.x.  %s\n", version, loaded->GetVersionText());
    return CONN_SUCCESS;
}

int ISChannel_Create(ISecuredConnection* connection, const _CONN_SC_CONFIG* config, ISChannel** channel) {
    if (!config || !channel) return CONN_ERROR_SECURITY_PROVIDER;
    const int result = ConnLoadSecurityModule();
    return result == CONN_SUCCESS ? module.load()->CreateChannel(connection, config, channel) : result;
}

void ISChannel_SetVerboseLevel(int level) {
    if (!module) return;
    module.load()->SetVerboseLevel(level);
    comlib_printf(0, "Security module logging set to %d\n", level);
}

int ISChannel_Close() {
    std::lock_guard guard(loader_lock);
    if (!module) return 0;
    // The pointer is cleared first, so that later callers find no module, and the module is
    // released while its code is still mapped; dlclose may remove that code.
    module.exchange(nullptr)->Release();
    return dlclose(std::exchange(module_file, nullptr));
}

// Asking for the version loads nothing: before the first load and after ISChannel_Close the answer
// is null.
const char* commonlib_get_ossiran_version_info() {
    return module ? module.load()->GetVersionText() : nullptr;
}
