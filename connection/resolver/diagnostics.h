// What the resolver says about its work, through the process's common print: silent until a program raises
// the level with gdns_set_verbose_level.
#pragma once

#include <cstddef>

struct gdns_response;

enum GdnsVerboseLevel : int {
    GDNS_FAILURES = 1,  // bad arguments, failed sends, refusals
    GDNS_EVENTS = 2,    // what enters and leaves the configuration and the cache, repeats
    GDNS_DETAILS = 3,   // every message sent and received
};

// Each prints its text and a line end.
void gdns_perror(const char* format, ...) __attribute__((format(printf, 1, 2)));  // from GDNS_FAILURES on
void gdns_trace(const char* format, ...) __attribute__((format(printf, 1, 2)));   // from GDNS_EVENTS on
void gdns_debug(const char* format, ...) __attribute__((format(printf, 1, 2)));   // from GDNS_DETAILS on

// From GDNS_DETAILS on: bytes in rows of 16, and a whole response.
void gdns_dump(const char* title, const void* bytes, size_t count);
void gdns_print_result(const gdns_response& response);
