/*
 * Turns questions into DNS query messages and takes received datagrams apart, in memory only. Both
 * directions go through a writer or reader whose failure is tested once after a group of fields,
 * so a short buffer or datagram ends in an error code. Parsing follows the order on the wire, from
 * the header and the question to the three record sections, since each part begins where the one
 * before ends. Names may refer to earlier parts of the message, which is why the whole datagram is
 * handed along.
 */
#include "connection/resolver/messages.h"

#include <resolv.h>

#include <iterator>

#include "connection/resolver/diagnostics.h"
#include "foundation/bytes.h"

using namespace quorvane;

namespace {

constexpr size_t header_size = 12;
constexpr uint16_t recursion_desired = 0x0100;

// Moves on by the bytes the name takes here, not by its length as text: a reference to an earlier
// name takes two, however long that name is.
bool read_name(const gdns_response& response, ByteReader& in, std::string* name) {
    const int length =
        gdns_expand(response.msg, response.msg + response.size, response.msg + in.offset(), name);
    return length > 0 && in.take(static_cast<size_t>(length));
}

bool read_record(const gdns_response& response, ByteReader& in, gdns_resource_record* record) {
    if (!read_name(response, in, &record->name)) return false;
    record->r_type = in.u16();
    record->r_class = in.u16();
    record->r_ttl = in.u32();
    record->r_length = in.u16();
    record->data = in.take(record->r_length);
    return !in.failed();
}

// The announced count sizes nothing: the list grows with the records that are really there.
bool read_records(const gdns_response& response, ByteReader& in, int count,
                  std::vector<gdns_resource_record>* records) {
    // Without a list the records are still read, because the next section starts only after them.
    while (count-- > 0) {
        gdns_resource_record record;
        if (!read_record(response, in, &record)) return false;
        if (records) records->push_back(std::move(record));
    }
    return true;
}

}  // namespace

// For "a.bc" the encoded name takes 6 bytes, two length bytes, three letters and the final zero,
// so the message has 12 + 6 + 4 = 22.
int gdns_make_query(uint16_t id, uint16_t type, const char* name, void* buffer, size_t size) {
    uint8_t encoded[NS_MAXCDNAME];
    const int length = ns_name_compress(name, encoded, sizeof encoded, nullptr, nullptr);
    if (length < 0) return -1;
    ByteWriter out(buffer, size);
    out.u16(id);
    out.u16(recursion_desired);
    out.u16(1);  // question
    out.u16(0);
    out.u16(0);
    out.u16(0);
    out.bytes(encoded, static_cast<size_t>(length));
    out.u16(type);
    out.u16(ns_c_in);
    return out.failed() ? -1 : static_cast<int>(out.size());
}

int gdns_parse(const void* datagram, size_t size, gdns_response* response) {
    if (!datagram || !response) return -5;
    *response = {};
    response->msg = static_cast<const uint8_t*>(datagram);
    response->size = size;
    ByteReader in(datagram, size);
    response->id = in.u16();
    response->status = in.u16();
    response->qdcount = in.u16();
    response->ancount = in.u16();
    response->nscount = in.u16();
    response->arcount = in.u16();
    if (in.failed() || response->qdcount == 0) return -996;

    const bool has_name = read_name(*response, in, &response->query.q_name);
    response->query.q_type = in.u16();
    response->query.q_class = in.u16();
    if (!has_name || in.failed()) {
        gdns_perror("gdns: cannot expand name");
        gdns_dump("Header", datagram, header_size);
        // The header has been read by now, so `size` is at least 12 and the subtraction can't
        // wrap.
        gdns_dump("Name", response->msg + header_size, size - header_size);
        return -1;
    }
    if (!read_records(*response, in, response->ancount, &response->answer) ||
        !read_records(*response, in, response->nscount, nullptr) ||
        !read_records(*response, in, response->arcount, &response->addition)) {
        // No records of a half-read message are left for a caller to use.
        response->answer.clear();
        response->addition.clear();
        return -1;
    }
    gdns_print_result(*response);
    return 0;
}

int gdns_expand(const uint8_t* message, const uint8_t* end, const uint8_t* source, std::string* name) {
    char text[gdns_name_size];
    const int length = ns_name_uncompress(message, end, source, text, sizeof text);
    if (length < 0) return -1;
    *name = text;
    // The library writes the root as a dot, but other names without a final one.
    if (*name == ".") name->clear();
    return length;
}

const char* gdns_dnsstrerror(int response_code) {
    static const char* const texts[] = {
        "No error",
        "DNS format error",
        "Name server failure",
        "Non-existent domain name",
        "Unimplemented DNS request",
        "DNS query refused",
        "Domain name should not exist",
        "RR set should not exist",
        "RR set does not exist",
        "Not authoritative for zone",
        "Name is not zone",
        "Unknown DNS error 11",
        "Unknown DNS error 12",
        "Unknown DNS error 13",
        "Unknown DNS error 14",
        "Unknown DNS error 15",
    };
    static_assert(std::size(texts) == 16, "a response code has four bits");
    // Masked, so that any int gives a valid index.
    return texts[response_code & 0xF];
}
