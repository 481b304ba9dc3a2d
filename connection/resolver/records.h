// The records that callers receive: plain C structures and lists. Each is made once, with all that it points
// to, and lives as long as anybody holds its pointer.
#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "connection/resolver.h"
#include "connection/resolver/messages.h"

// A host record of IPv4 addresses.
std::shared_ptr<hostent> gdns_alloc_hostent(const std::string& name, const std::vector<std::string>& aliases,
                                            const std::vector<in_addr>& addresses);

namespace quorvane {

// A list under construction: records are appended, then finish() links them and hands them over.
template <class Record>
class RecordList {
public:
    RecordList() = default;
    RecordList(RecordList&&) = default;
    RecordList& operator=(RecordList&&) = default;

    void add(const Record& record) { records_.push_back(record); }
    char* keep(std::string text) {
        return texts_.emplace_back(std::move(text)).data();
    }  // lives with the list
    bool empty() const { return records_.empty(); }
    const std::vector<Record>& records() const { return records_; }

    static std::shared_ptr<Record> finish(RecordList list) {
        if (list.empty()) return nullptr;
        auto whole = std::make_shared<RecordList>(std::move(list));
        for (size_t i = 0; i + 1 < whole->records_.size(); i++)
            whole->records_[i].next = &whole->records_[i + 1];
        return {whole, whole->records_.data()};
    }

private:
    std::vector<Record> records_;
    std::deque<std::string> texts_;  // whose elements never move
};

}  // namespace quorvane

// Each appends a record of an answer to a list, unless its data is cut short or malformed.
void alloc_srv(const gdns_response& response, const gdns_resource_record& record,
               quorvane::RecordList<rd_srv>* list);
void alloc_naptr(const gdns_response& response, const gdns_resource_record& record,
                 quorvane::RecordList<rd_naptr>* list);

namespace quorvane {

// The address of an A or AAAA record, with port 0; false for any other record and a malformed one. While IPv6
// is enabled an A record gives a mapped address; while it isn't, an AAAA record gives none.
bool address_of_record(const gdns_resource_record& record, CONN_ADDRESS* address);

}  // namespace quorvane

// Appends the address, unless the list has one of its family; a mapped address counts as IPv4. `fqdn` is the
// alias that led to it.
void gdns_merge_addrinfo(const CONN_ADDRESS& address, const std::string& fqdn,
                         quorvane::RecordList<rd_aaaa>* list);

std::shared_ptr<rd_aaaa> gdns_alloc_aaaa(const hostent& host);  // its first address

// The element that a caller with this preference wants.
rd_aaaa* gdns_get_best_result(rd_aaaa* list, ADDR_RESOLUTION_MODE mode);
