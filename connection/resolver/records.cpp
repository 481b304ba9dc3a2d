/*
 * Turns the records of a parsed response into the structures that clients receive: a hostent, or
 * lists of services, pointers and addresses. Record data is read through a reader that remembers a
 * failure, and a service or pointer record is added to its list only after its last part, a domain
 * name, has been expanded. Address lists hold one entry for each family, from which
 * gdns_get_best_result picks by the preferred one.
 */
#include "connection/resolver/records.h"

#include <cstring>

#include "connection/addresses/address.h"
#include "connection/options.h"
#include "connection/resolver/diagnostics.h"
#include "foundation/bytes.h"

using namespace quorvane;

namespace {

// A hostent together with everything it points to. Once filled it must not be copied or moved,
// since the pointers would still lead into the old object.
struct HostRecord {
    hostent record = {};
    std::string name;
    std::vector<std::string> aliases;
    std::vector<in_addr> addresses;
    std::vector<char*> alias_pointers;
    std::vector<char*> address_pointers;
};

// The domain name that ends a record's data. Its references may point anywhere into the message.
bool read_last_name(const gdns_response& response, const gdns_resource_record& record, ByteReader& in,
                    std::string* name) {
    // The failure check comes first because the offset means nothing after a failed read. In a
    // service record the name starts at offset 6, after three numbers of two bytes.
    return !in.failed() &&
           gdns_expand(response.msg, record.data + record.r_length, record.data + in.offset(), name) >= 0;
}

bool is_ipv4(const CONN_ADDRESS& address) {
    if (address.addr.saddr.sa_family == AF_INET) return true;
    sockaddr_in6 ipv6;
    std::memcpy(&ipv6, &address.addr.saddr, sizeof ipv6);
    return IN6_IS_ADDR_V4MAPPED(&ipv6.sin6_addr);
}

}  // namespace

std::shared_ptr<hostent> gdns_alloc_hostent(const std::string& name, const std::vector<std::string>& aliases,
                                            const std::vector<in_addr>& addresses) {
    auto host = std::make_shared<HostRecord>();
    host->name = name;
    host->aliases = aliases;
    host->addresses = addresses;
    for (std::string& alias : host->aliases) host->alias_pointers.push_back(alias.data());
    for (in_addr& address : host->addresses)
        host->address_pointers.push_back(reinterpret_cast<char*>(&address));
    // The closing null must be in place before data() is taken below, as adding an element can
    // move the array. Without aliases the list is just this null.
    host->alias_pointers.push_back(nullptr);
    host->address_pointers.push_back(nullptr);
    host->record.h_name = host->name.data();
    host->record.h_aliases = host->alias_pointers.data();
    host->record.h_addrtype = AF_INET;
    host->record.h_length = sizeof(in_addr);
    host->record.h_addr_list = host->address_pointers.data();
    // Points to the hostent but shares ownership of the whole HostRecord, so strings and addresses
    // live as long as the last share.
    return {host, &host->record};
}

void alloc_srv(const gdns_response& response, const gdns_resource_record& record, RecordList<rd_srv>* list) {
    ByteReader in(record.data, record.r_length);
    rd_srv service = {};
    // These reads aren't checked one by one: if the data is too short, read_last_name sees the
    // failure and the record is left out.
    service.priority = in.u16();
    service.weight = in.u16();
    service.port = in.u16();
    std::string target;
    if (!read_last_name(response, record, in, &target)) {
        gdns_trace("gdns:alloc_srv: invalid response, targer string expand failed.");
        return;
    }
    service.target = list->keep(std::move(target));
    list->add(service);
}

void alloc_naptr(const gdns_response& response, const gdns_resource_record& record,
                 RecordList<rd_naptr>* list) {
    ByteReader in(record.data, record.r_length);
    rd_naptr pointer = {};
    pointer.order = in.u16();
    pointer.preference = in.u16();
    // Each text follows a byte with its length. An empty one leaves its pointer null.
    for (char** text : {&pointer.flags, &pointer.service, &pointer.regexp}) {
        const std::string_view value = in.text(in.u8());
        if (!value.empty()) *text = list->keep(std::string(value));
    }
    std::string replacement;
    if (!read_last_name(response, record, in, &replacement)) {
        gdns_trace("gdns:alloc_naptr: invalid response, replacement string expand failed.");
        return;
    }
    pointer.replacement = list->keep(std::move(replacement));
    list->add(pointer);
}

// The length must match exactly, 4 or 16 bytes, before the data is copied. When the result is
// false, the address is untouched; that includes IPv6 records while IPv6 is off.
bool quorvane::address_of_record(const gdns_resource_record& record, CONN_ADDRESS* address) {
    if (record.r_type == ns_t_a && record.r_length == sizeof(in_addr)) {
        in_addr ip;
        std::memcpy(&ip, record.data, sizeof ip);
        address_from_ipv4(ip, 0, address);
        return true;
    }
    if (record.r_type == ns_t_aaaa && record.r_length == sizeof(in6_addr) && conn_is_ipv6_enable()) {
        in6_addr ip;
        std::memcpy(&ip, record.data, sizeof ip);
        address_from_ipv6(ip, 0, address);
        return true;
    }
    return false;
}

// The first address of a family wins and later ones are ignored, so the list never grows beyond
// two.
void gdns_merge_addrinfo(const CONN_ADDRESS& address, const std::string& fqdn, RecordList<rd_aaaa>* list) {
    for (const rd_aaaa& known : list->records())
        if (is_ipv4(known.addr) == is_ipv4(address)) return;
    rd_aaaa element = {};
    element.addr = address;
    // copy() writes no closing zero. The element starts zeroed and the last byte is spared, so a
    // name that is too long is cut but still terminated.
    fqdn.copy(element.fqdn.name, sizeof element.fqdn.name - 1);
    list->add(element);
}

// Uses only the first address, so the host must have at least one.
std::shared_ptr<rd_aaaa> gdns_alloc_aaaa(const hostent& host) {
    in_addr ip;
    std::memcpy(&ip, host.h_addr_list[0], sizeof ip);
    CONN_ADDRESS address;
    address_from_ipv4(ip, 0, &address);
    RecordList<rd_aaaa> list;
    gdns_merge_addrinfo(address, host.h_name, &list);
    return RecordList<rd_aaaa>::finish(std::move(list));
}

// RES_IPV4_V6 prefers IPv4 and any other mode IPv6. If the preferred family is absent, the head of
// the list is returned, which is null for an empty list. The result remains part of the list.
rd_aaaa* gdns_get_best_result(rd_aaaa* list, ADDR_RESOLUTION_MODE mode) {
    if (!conn_is_ipv6_enable()) return list;
    for (rd_aaaa* element = list; element; element = element->next)
        if (is_ipv4(element->addr) == (mode == RES_IPV4_V6)) return element;
    return list;
}
