// Catalogue files: whatever they hold, an event takes the arguments that the programs give it.
#include <cstdint>
#include <cstdlib>

#include "logging/catalogue.h"

using namespace quorvane;

// Lays arbitrary bytes as a message file over the built-in events, once for each way of refusing,
// and aborts if one of five sampled events then takes other arguments than its built-in text.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const LogCatalogue& built_in = LogCatalogue::built_in();
    for (const RefusedEvent refused : {RefusedEvent::keeps_text, RefusedEvent::shows_number}) {
        LogCatalogue events = built_in;
        events.add({reinterpret_cast<const char*>(data), size}, "file", "7.0.000", refused);
        for (int id : {1000, 2005, 4502, 5060, 12012}) {
            const LogEvent& event = *events.find(id);
            // Only shows_number may leave a text without arguments.
            const bool shows_number = refused == RefusedEvent::shows_number && event.takes_arguments_of("");
            if (!shows_number && !event.takes_arguments_of(built_in.find(id)->format.c_str())) abort();
        }
    }
    return 0;
}
