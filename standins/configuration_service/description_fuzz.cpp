// The file of the small configuration service: whatever it holds, its objects can be written as lines that
// make them again.
#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "standins/configuration_service/description.h"
#include "standins/configuration_service/objects.h"

using namespace quorvane;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::vector<std::string> wrong;
    const Description description = read_description({reinterpret_cast<const char*>(data), size}, wrong);
    if (!wrong.empty()) return 0;  // then nothing of it is served
    for (const ServedObject& object : description.objects) {
        ObjectText again(object.record(), object.dbid);
        const auto lines = lines_of(object.record(), object.item.get());
        if (std::any_of(lines.begin(), lines.end(),
                        [](const auto& line) { return line.first.find("##") != std::string::npos; }))
            continue;  // a name with the mark itself can't be said
        for (const auto& [name, value] : lines)
            if (const std::string reason = again.set(name, value); !reason.empty()) {
                fprintf(stderr, "%s=%s: %s\n", name.c_str(), value.c_str(), reason.c_str());
                abort();
            }
        const Item item = again.take();
        if (lines_of(object.record(), item.get()) != lines) abort();
    }
    return 0;
}
