#include "workers/oracle/oci.h"

#include <dlfcn.h>

#include <cerrno>
#include <cstdlib>

#include "workers/framework/log.h"

namespace {

constexpr char library_name[] = "libclntsh.so";
int oci_initialized = 0;  // 1 when every function is there, -1 after a failure
std::string missing;

template <class Function>
bool look_up(void* library, Function& entry) {
    entry.function = reinterpret_cast<decltype(entry.function)>(dlsym(library, entry.name));
    if (entry.function) return true;
    dblog("Cannot get function %s %d\n", entry.name, errno);
    missing = std::string(library_name) + " has no function " + entry.name;
    return false;
}

bool load() {
    if (const char* const home = getenv("ORACLE_HOME")) {
        dblog("ORACLE_HOME is '%s'.\n", home);
    } else {
        dblog("Warning: ORACLE_HOME environment variable is not defined.\n");
    }
    void* const library = dlopen(library_name, RTLD_NOW | RTLD_GLOBAL);
    if (!library) {
        missing = dlerror();
        dblog("Cannot load libary %s, \"%s\"\n", library_name, missing.c_str());
        return false;
    }
#define OCI_LOOK_UP(name, ...) &&look_up(library, g_##name)
    return true OCI_FUNCTIONS(OCI_LOOK_UP);
#undef OCI_LOOK_UP
}

}  // namespace

#define OCI_DEFINITION(name, ...) OciFunction<int(__VA_ARGS__)> g_##name = {#name};
OCI_FUNCTIONS(OCI_DEFINITION)
#undef OCI_DEFINITION

int init_oci() {
    if (oci_initialized == 0) oci_initialized = load() ? 1 : -1;
    return oci_initialized;
}

const std::string& missing_oci() {
    return missing;
}

bool oci_available(const char* function) {
    if (oci_initialized > 0) return true;
    dblog(oci_initialized == 0 ? "OCI function %s invoked before initialization\n"
                               : "OCI function %s not invoked, oci initialization error\n",
          function);
    return false;
}
