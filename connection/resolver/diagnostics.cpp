/*
 * Prints the resolver's messages, byte dumps and decoded responses through comlib, each from a
 * certain verbose level on. The printf-like functions hand their arguments to print_line, which
 * checks the level before it formats anything; gdns_dump and gdns_print_result check it
 * themselves. The level is the one piece of state, shared by all threads.
 */
#include "connection/resolver/diagnostics.h"

#include <atomic>
#include <cstdarg>

#include "connection/resolver/messages.h"
#include "foundation/text/print_hook.h"

namespace {

// Atomic because one thread may set it while others print. Relaxed loads are enough, as no other
// data depends on it.
std::atomic<int> gdns_verbose_level = 0;

bool printed_from(int level) {
    // Levels include those below: at 2, failures and events are printed but details are not.
    return gdns_verbose_level.load(std::memory_order_relaxed) >= level;
}

void print_line(int level, const char* format, va_list args) {
    if (!printed_from(level)) return;
    comlib_vprintf(0, format, args);
    comlib_printf(0, "\n");
}

// Checks no level itself and relies on gdns_print_result having done so.
void gdns_print_resource_record(const char* title, const std::vector<gdns_resource_record>& records) {
    comlib_printf(0, "%s\n", title);
    for (size_t i = 0; i < records.size(); i++) {
        const gdns_resource_record& record = records[i];
        comlib_printf(0, "\nrecord %d\n", static_cast<int>(i));
        comlib_printf(0, "name:   %s\n", record.name.c_str());
        // In hexadecimal, so an AAAA record, type 28, shows as 001c.
        comlib_printf(0, "type:   %.4x\n", record.r_type);
        comlib_printf(0, "class:  %.4x\n", record.r_class);
        comlib_printf(0, "ttl:    %d\n", static_cast<int>(record.r_ttl));
        comlib_printf(0, "length: %d\n", record.r_length);
        if (record.r_length) gdns_dump("data", record.data, record.r_length);
    }
    comlib_printf(0, "\n");
}

}  // namespace

extern "C" void gdns_set_verbose_level(int level) {
    gdns_verbose_level = level;
}

void gdns_perror(const char* format, ...) {
    va_list args;
    va_start(args, format);
    // The level is tested inside, after the caller has evaluated the arguments: costly ones are
    // paid for even when nothing is printed.
    print_line(GDNS_FAILURES, format, args);
    va_end(args);
}

void gdns_trace(const char* format, ...) {
    va_list args;
    va_start(args, format);
    print_line(GDNS_EVENTS, format, args);
    va_end(args);
}

void gdns_debug(const char* format, ...) {
    va_list args;
    va_start(args, format);
    print_line(GDNS_DETAILS, format, args);
    va_end(args);
}

// Twenty bytes make two rows, marked 0000 and 0010; the second has four bytes and twelve blank
// fields, which keep the text column in line. With a count of 0 just the title appears.
void gdns_dump(const char* title, const void* bytes, size_t count) {
    if (!printed_from(GDNS_DETAILS)) return;
    constexpr size_t width = 16;
    const auto* data = static_cast<const unsigned char*>(bytes);
    comlib_printf(0, "%s\n", title);
    for (size_t row = 0; row < count; row += width) {
        // Exactly 16 bytes fill a single row, which goes without an offset.
        if (count != width) comlib_printf(0, "%.4x: ", static_cast<unsigned>(row));
        comlib_printf(0, "  ");
        for (size_t i = row; i < row + width; i++)
            if (i < count)
                comlib_printf(0, "%.2X ", data[i]);
            else
                comlib_printf(0, "   ");
        comlib_printf(0, "  ");
        for (size_t i = row; i < row + width && i < count; i++)
            comlib_printf(0, "%c", data[i] < 32 ? '.' : data[i]);
        comlib_printf(0, "\n");
    }
}

void gdns_print_result(const gdns_response& response) {
    if (!printed_from(GDNS_DETAILS)) return;
    // The header's second 16-bit word. For 0x8183 the line below shows rcode=3, RD=1, RA=1 and
    // zeros otherwise. Z spans three bits, so the AD and CD flags of DNSSEC appear in it.
    const int flags = response.status;
    comlib_printf(0, "Header: rcode=%d opcode=%d AA=%d TC=%d RD=%d RA=%d Z=%d\n", flags & 15,
                  flags >> 11 & 15, flags >> 10 & 1, flags >> 9 & 1, flags >> 8 & 1, flags >> 7 & 1,
                  flags >> 4 & 7);
    comlib_printf(0, "id:      %.4x\n", response.id);
    comlib_printf(0, "status:  %.4x\n", response.status);
    comlib_printf(0, "qdcount: %.4x\n", response.qdcount);
    comlib_printf(0, "ancount: %.4x\n", response.ancount);
    comlib_printf(0, "nscount: %.4x\n", response.nscount);
    comlib_printf(0, "arcount: %.4x\n\n", response.arcount);
    comlib_printf(0, "Query:\nq_name:  %s\n", response.query.q_name.c_str());
    comlib_printf(0, "q_type:  %.4x\n", response.query.q_type);
    comlib_printf(0, "q_class: %.4x\n\n", response.query.q_class);
    // The answer's title is printed even when the section is empty. Of the authority section just
    // the count above is shown.
    gdns_print_resource_record("Answer", response.answer);
    if (!response.addition.empty()) gdns_print_resource_record("Addition", response.addition);
}
