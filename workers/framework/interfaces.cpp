/*
 * Supplies the defaults for vendors without their own: a script runner that sends each piece to
 * ExecuteSQL, and bindings that build one text per row.
 */
#include "workers/framework/interfaces.h"

#include "workers/framework/generic_binding.h"
#include "workers/framework/statements.h"

bool IDBConnection::ExecuteScript(const char* script, const char* separator) {
    const std::string_view between = separator && *separator ? separator : "\n";
    std::string_view rest = script ? script : "";
    while (!rest.empty()) {
        const size_t end = rest.find(between);
        std::string_view statement = rest.substr(0, end);
        // The last piece has no separator after it, and adding to npos would wrap around.
        rest.remove_prefix(end == rest.npos ? rest.size() : end + between.size());
        skip_blanks(statement);
        if (!statement.empty() && !ExecuteSQL(std::string(statement).c_str(), 0)) return false;
    }
    return true;
}

std::unique_ptr<IDBBinding> IDBConnection::CreateBinding(const char*) {
    return std::make_unique<GBinding>(*this);
}

std::unique_ptr<IDBBinding> IDBConnection::CreateBindingEx(const char* statement, int) {
    // Goes through the virtual CreateBinding, so a vendor overriding that one alone is served here
    // too.
    return CreateBinding(statement);
}
