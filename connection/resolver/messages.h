// DNS messages as they travel over UDP: queries are built and responses taken apart here, without any I/O.
#pragma once

#include <arpa/nameser.h>

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

struct gdns_query_record {
    std::string q_name;
    uint16_t q_type = 0;
    uint16_t q_class = 0;
};

struct gdns_resource_record {
    std::string name;  // the owner
    uint16_t r_type = 0;
    uint16_t r_class = 0;
    uint32_t r_ttl = 0;
    uint16_t r_length = 0;
    const uint8_t* data = nullptr;  // `r_length` bytes inside the datagram
};

// A response taken apart. Its records point into the datagram, which must outlive them.
struct gdns_response {
    const uint8_t* msg = nullptr;
    size_t size = 0;
    uint16_t id = 0;
    uint16_t status = 0;  // the flags word
    uint16_t qdcount = 0, ancount = 0, nscount = 0, arcount = 0;
    gdns_query_record query;
    std::vector<gdns_resource_record> answer;
    std::vector<gdns_resource_record> addition;

    bool is_response() const { return status & 0x8000; }
    int response_code() const { return status & 0xF; }
};

constexpr size_t gdns_name_size = 255;     // of a name's text with its end
constexpr size_t gdns_message_size = 512;  // of a query at most

// Writes a query for one record type of one name: its length, or -1 when the name can't be encoded or the
// message doesn't fit.
int gdns_make_query(uint16_t id, uint16_t type, const char* name, void* buffer, size_t size);

// 0; -5 without a datagram; -996 for one without a header or a question; -1 for one that contradicts itself.
int gdns_parse(const void* datagram, size_t size, gdns_response* response);

// Reads the domain name at `source`, following references into the rest of the message. Returns the bytes
// that it takes there, or -1. The root's name is empty.
int gdns_expand(const uint8_t* message, const uint8_t* end, const uint8_t* source, std::string* name);

const char* gdns_dnsstrerror(int response_code);
