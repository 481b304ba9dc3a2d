/*
 * Keeps the pending DNS questions and decides what each does next on an answer, a timeout or a
 * failed send. It neither sends nor calls anyone: messages and notifications pile up in two lists
 * for the owner to take, and the owner also passes in the time in milliseconds. A question goes
 * out under a random id and may move through search domains, servers and, for address look-ups,
 * from AAAA to A records. Once begun, it ends in one function that updates the cache, queues the
 * notices and erases the query, so the callers of that function must not touch the query
 * afterwards.
 */
#include "connection/resolver/queries.h"

#include <netinet/in.h>
#include <strings.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "connection/options.h"
#include "connection/resolver/diagnostics.h"
#include "foundation/bytes.h"
#include "foundation/text/names.h"

using namespace quorvane;

namespace {

// One name and record type is sent four times at most, waiting 1000, 2000, 4000 and 8000 ms, each
// plus up to 999: 15 to 19 seconds in all.
constexpr int first_timeout = 1000;
constexpr int last_timeout = 8000;
constexpr int timeout_spread = 1000;
constexpr int timeouts_of_a_bad_server = 4;
// Keeps the low 16 bits of a request equal to its query's id: the requests of query 7 are 7,
// 65543, 131079 and so on.
constexpr int request_step = 65536;
constexpr int abandoned = -1;
constexpr size_t max_queries = 32768;  // of 65535 ids, so that a free one is soon found
// That is 32767, so the highest request, 65535 + 32766 * 65536 = 2147418111, still fits an int.
constexpr size_t max_requesters = INT32_MAX / request_step;
constexpr size_t max_addresses = 99;

bool is_single_label(const std::string& name) {
    return name.find('.') == std::string::npos;
}
bool is_absolute(const std::string& name) {
    return name.ends_with('.');
}

// Address and port in one form for both families: an IPv6 socket gets its IPv4 answers from mapped addresses.
std::array<uint8_t, 18> endpoint(const CONN_SOCKADDR& saddr) {
    std::array<uint8_t, 18> bytes = {};
    if (saddr.sa_family == AF_INET6) {
        sockaddr_in6 address;
        std::memcpy(&address, &saddr, sizeof address);
        std::memcpy(&bytes[0], &address.sin6_addr, 16);
        std::memcpy(&bytes[16], &address.sin6_port, 2);
    } else {
        sockaddr_in address;
        std::memcpy(&address, &saddr, sizeof address);
        // An IPv4 address becomes ten zero bytes, FF FF and its own four bytes, which is just how
        // an IPv6 socket reports it.
        bytes[10] = bytes[11] = 0xFF;
        std::memcpy(&bytes[12], &address.sin_addr, 4);
        std::memcpy(&bytes[16], &address.sin_port, 2);
    }
    return bytes;
}

// The records that answer a question: those of the name asked for, or of the one that its aliases lead to.
// What else a message holds was not asked for and is not believed.
struct Answer {
    std::string name;   // the last one of the chain
    std::string alias;  // the one before, if any
    // The smallest along the chain, as the answer lasts no longer than its shortest-lived link.
    // The start value means that nothing has matched and lets std::min take any other.
    uint32_t time_to_live = UINT32_MAX;
    std::vector<const gdns_resource_record*> records;
};

Answer answer_to(const std::string& question, int type, const std::vector<gdns_resource_record>& records,
                 const gdns_response& response) {
    constexpr int max_aliases = 16;
    Answer answer;
    answer.name = question;
    const auto take = [&](const gdns_resource_record& record, int wanted) {
        if (record.r_class != ns_c_in || record.r_type != wanted || !same_name(record.name, answer.name))
            return false;
        answer.time_to_live = std::min(answer.time_to_live, record.r_ttl);
        return true;
    };
    for (int i = 0; i < max_aliases; i++) {
        // Searches from the first record at each step, so the order of the records doesn't matter.
        // If a is an alias of b, and b of c, the result is name c, alias b and the records of c.
        const auto alias =
            std::find_if(records.begin(), records.end(),
                         [&](const gdns_resource_record& record) { return take(record, ns_t_cname); });
        std::string target;
        if (alias == records.end() ||
            gdns_expand(response.msg, alias->data + alias->r_length, alias->data, &target) < 0)
            break;
        answer.alias = std::exchange(answer.name, target);
    }
    for (const gdns_resource_record& record : records)
        if (take(record, type)) answer.records.push_back(&record);
    return answer;
}

// Null when no record holds exactly four bytes, which the callers treat as no answer; addresses
// beyond 99 are dropped.
std::shared_ptr<hostent> host_of(const Answer& answer) {
    std::vector<in_addr> addresses;
    for (const gdns_resource_record* record : answer.records)
        if (record->r_length == sizeof(in_addr) && addresses.size() < max_addresses)
            std::memcpy(&addresses.emplace_back(), record->data, sizeof(in_addr));
    if (addresses.empty()) return nullptr;
    std::vector<std::string> aliases;
    if (!answer.alias.empty()) aliases.push_back(answer.alias);
    return gdns_alloc_hostent(answer.name, aliases, addresses);
}

// The host that a reverse look-up has found: the name in the answer, with the address in the question.
std::shared_ptr<hostent> reversed_host_of(const Answer& answer, const std::string& reverse_name,
                                          const gdns_response& response) {
    std::string name;
    if (answer.records.empty()) return nullptr;
    const gdns_resource_record& record = *answer.records.front();
    if (gdns_expand(response.msg, record.data + record.r_length, record.data, &name) < 0) return nullptr;
    gdns_trace("expand to %s", name.c_str());
    return gdns_alloc_hostent(name, {}, {gdns_reversed_address(reverse_name)});
}

void merge_addresses(const Answer& answer, RecordList<rd_aaaa>* list) {
    CONN_ADDRESS address;
    for (const gdns_resource_record* record : answer.records)
        if (address_of_record(*record, &address)) gdns_merge_addrinfo(address, answer.alias, list);
}

template <class Record>
RecordList<Record> list_of(const Answer& answer, const gdns_response& response,
                           void (*convert)(const gdns_response&, const gdns_resource_record&,
                                           RecordList<Record>*)) {
    RecordList<Record> list;
    for (const gdns_resource_record* record : answer.records) convert(response, *record, &list);
    return list;
}

}  // namespace

// ---- asking -------------------------------------------------------------------------------------

int gdns_queries::gdns_resolve(int type, const std::string& name, int client, void* user_data, int64_t now) {
    // Lower case, so that spellings which differ only in case share one query; end() has to build
    // the same key to remove it.
    const std::pair<int, std::string> wanted = {type, gdns_lower(name)};
    if (const auto same = by_name_.find(wanted); same != by_name_.end()) {
        std::vector<Requester>& requesters = queries_.at(same->second).requesters;
        if (requesters.size() >= max_requesters) return GDNS_OUT_OF_MEMORY;
        requesters.push_back({requesters.back().request + request_step, client, user_data});
        return requesters.back().request;
    }
    if (is_single_label(name) && config_.domains.empty()) return GDNS_INVALID_ARGUMENT;
    if (queries_.size() >= max_queries) return GDNS_OUT_OF_MEMORY;

    // 0 is left out because request ids must be positive. With at most half the ids in use, a free
    // one is found in about two draws on average or fewer.
    uint16_t id = 0;
    while (id == 0 || queries_.count(id)) id = static_cast<uint16_t>(random_());
    Query& query = queries_[id];
    query.id = id;
    query.type = type;
    query.name = name;
    query.requesters.push_back({id, client, user_data});
    // Without IPv6 the AAAA step is skipped, but query.type remains AAAA, which decides the form
    // of the result and its place in the cache.
    if (!begin(query, type == ns_t_aaaa && !conn_is_ipv6_enable() ? int{ns_t_a} : type, now)) {
        queries_.erase(id);
        return GDNS_INVALID_NAME;
    }
    by_name_[wanted] = id;
    return id;
}

// The cast recovers the query's id, as 65543 gives 7; the exact request is then sought in it. The
// entry is only marked, since the query goes on for the others and for the cache.
int gdns_queries::gdns_abandon_request(int request) {
    const auto found = queries_.find(static_cast<uint16_t>(request));
    if (found != queries_.end())
        for (Requester& requester : found->second.requesters)
            if (requester.request == request) {
                requester.client = abandoned;
                return 0;
            }
    return GDNS_INVALID_HANDLE;
}

bool gdns_queries::begin(Query& query, int record_type, int64_t now) {
    query.asking = record_type;
    query.domainid = is_single_label(query.name) ? 0 : -1;  // which is never sent bare
    return attempt(query, first_timeout, now);
}

bool gdns_queries::next_domain(Query& query, int64_t now) {
    const bool searches = query.asking == ns_t_a || query.asking == ns_t_aaaa;
    if (!searches || is_absolute(query.name) ||
        query.domainid + 1 >= static_cast<int>(config_.domains.size()))
        return false;
    query.domainid++;
    return attempt(query, first_timeout, now);
}

bool gdns_queries::attempt(Query& query, int timeout, int64_t now) {
    uint8_t bytes[gdns_message_size];
    const int length = gdns_make_query(query.id, static_cast<uint16_t>(query.asking),
                                       gdns_get_domain(query).c_str(), bytes, sizeof bytes);
    if (length < 0) return false;
    // The first timeout doubles as the mark of a first attempt, which goes to one server; every
    // repetition has a longer one and goes to all.
    const bool to_all = timeout != first_timeout;
    gdns_dump(to_all ? "multicast DNS query" : "Send query", bytes, static_cast<size_t>(length));
    query.timeout = timeout;
    query.due = now + timeout + random_() % timeout_spread;
    query.failed = 0;
    query.dns_server = to_all ? -1 : only_server_.empty() ? primary_dns_server_ : 0;
    // The id stays the same on repetition, so a late answer to an earlier attempt still counts.
    for (int i = 0; i < static_cast<int>(servers().size()); i++)
        if (to_all || i == query.dns_server)
            messages_.push_back({query.id, servers()[static_cast<size_t>(i)], {bytes, bytes + length}});
    return true;
}

std::string gdns_queries::gdns_get_domain(const Query& query) const {
    return query.domainid < 0 ? query.name
                              : query.name + "." + config_.domains[static_cast<size_t>(query.domainid)];
}

void gdns_queries::gdns_timer(int64_t now) {
    std::vector<uint16_t> due;
    // Collected first, because handling a timeout may erase the query from the map being walked.
    for (const auto& [id, query] : queries_)
        if (query.due <= now) due.push_back(id);
    for (const uint16_t id : due) {
        Query& query = queries_.at(id);
        // After an attempt to all servers this is -1 and counts against none.
        gdns_dns_server_timeout(query.dns_server);
        if (query.timeout == last_timeout) {
            gdns_noanswer(query, now);
            continue;
        }
        gdns_trace("gdsn: guery %s timeout %d", query.name.c_str(), query.timeout * 2);
        if (!attempt(query, query.timeout * 2, now)) gdns_notfound(query, now);
    }
}

void gdns_queries::not_sent(int request, int64_t now) {
    const auto found = queries_.find(static_cast<uint16_t>(request));
    // Further domains are skipped, as it is the sending that failed and not the name; an AAAA
    // look-up still turns to A.
    if (found != queries_.end()) gdns_notfound(found->second, now);
}

// ---- servers ------------------------------------------------------------------------------------

void gdns_queries::ask_only(const CONN_SOCKADDR* server) {
    only_server_.clear();
    if (server) only_server_.push_back(*server);
}

unsigned gdns_queries::asked_servers(const Query& query) const {
    // One bit per server: of three, all asked gives binary 111, the second alone 010.
    return query.dns_server < 0 ? (1u << servers().size()) - 1 : 1u << query.dns_server;
}

unsigned gdns_queries::bits_of(const CONN_SOCKADDR& server) const {
    unsigned bits = 0;
    for (size_t i = 0; i < servers().size(); i++)
        if (endpoint(servers()[i]) == endpoint(server)) bits |= 1u << i;
    return bits;
}

void gdns_queries::gdns_dns_server_timeout(int server) {
    // Only the primary is judged. Confirmed answers take timeouts back one by one, so the fourth
    // that isn't made up for moves on to the next server, and after the last comes the first.
    if (server != primary_dns_server_ || ++primary_timeouts_ < timeouts_of_a_bad_server) return;
    primary_timeouts_ = 0;
    primary_dns_server_ = (primary_dns_server_ + 1) % static_cast<int>(config_.gdns_server.size());
    gdns_trace("gdns: primary DNS server changed");
}

void gdns_queries::gdns_dns_server_confirm(int server) {
    if (server == primary_dns_server_ && primary_timeouts_ > 0) primary_timeouts_--;
}

// ---- answers ------------------------------------------------------------------------------------

void gdns_queries::gdns_process_result(const CONN_SOCKADDR& sender, const void* datagram, size_t size,
                                       int64_t now) {
    const uint16_t id = ByteReader(datagram, size).u16();
    const auto found = queries_.find(id);
    // The id alone proves little: the sender must also be one of the servers that the latest
    // attempt went to.
    if (found == queries_.end() || !(asked_servers(found->second) & bits_of(sender))) {
        gdns_debug("gdns: unknown response %.2x", id);
        return;
    }
    Query& query = found->second;
    gdns_response response;
    if (gdns_parse(datagram, size, &response) != 0) {
        gdns_perror("gdns: cannot parse response");
        return;
    }
    if (!response.is_response()) return;
    std::string expected = gdns_get_domain(query);
    // gdns_expand gives names without the final dot.
    if (is_absolute(expected)) expected.pop_back();
    // As the id is kept across domains and record types, a late answer to an earlier step can pass
    // the check above; the question tells them apart.
    if (!same_name(response.query.q_name, expected) || response.query.q_type != query.asking ||
        response.query.q_class != ns_c_in) {
        gdns_perror("Received mismatched response %s for query %s", response.query.q_name.c_str(),
                    expected.c_str());
        return;
    }
    if (response.response_code() != 0) {
        const int code = response.response_code();
        gdns_perror("%s:%s", query.name.c_str(), gdns_dnsstrerror(code));
        // These three speak about the server; other codes, such as that of a name that doesn't
        // exist, lead to the next domain.
        if (code == ns_r_servfail || code == ns_r_notimpl || code == ns_r_refused)
            server_failed(query, bits_of(sender), now);
        else
            gdns_noanswer(query, now);
        return;
    }
    if (!response.answer.empty()) gdns_dns_server_confirm(query.dns_server);
    if (query.type == ns_t_aaaa)
        process_addresses(query, response, now);
    else if (response.answer.empty())
        gdns_noanswer(query, now);
    else
        process_answer(query, response, now);
}

// Which says nothing about the name: the others may know it.
void gdns_queries::server_failed(Query& query, unsigned sender, int64_t now) {
    query.failed |= sender;
    // Waits while one that was asked may still answer: with servers 111 asked and 011 failed, 100
    // remains.
    if (asked_servers(query) & ~query.failed) return;
    const bool asks_others = query.dns_server >= 0 && servers().size() > 1;
    if (!asks_others || !attempt(query, 2 * first_timeout, now)) gdns_noanswer(query, now);
}

// An address look-up collects one address of each family, IPv6 first.
void gdns_queries::process_addresses(Query& query, const gdns_response& response, int64_t now) {
    if (response.answer.empty() && query.addresses.empty()) {
        gdns_noanswer(query, now);
        return;
    }
    const Answer answer = answer_to(response.query.q_name, query.asking, response.answer, response);
    merge_addresses(answer, &query.addresses);
    query.time_to_live = std::min(query.time_to_live, answer.time_to_live);
    // The IPv6 addresses are kept while the same query, under the same id, goes on to A; the A
    // answer then reaches end() with both.
    if (query.asking == ns_t_aaaa && begin(query, ns_t_a, now)) return;
    end(query, RecordList<rd_aaaa>::finish(std::move(query.addresses)), query.time_to_live, now);
}

void gdns_queries::process_answer(Query& query, const gdns_response& response, int64_t now) {
    const Answer answer = answer_to(response.query.q_name, query.type, response.answer, response);
    std::shared_ptr<void> data;
    std::vector<std::string> targets;
    if (query.type == ns_t_a) {
        data = host_of(answer);
        // The name at the end of the chain and the alias before it are cached as well; end() adds
        // the name as asked.
        for (const std::string& name : {answer.name, answer.alias})
            if (data && !name.empty()) cache_.add(ns_t_a, name, data, answer.time_to_live, now / 1000);
    } else if (query.type == ns_t_ptr) {
        data = reversed_host_of(answer, query.name, response);
    } else if (query.type == ns_t_srv) {
        RecordList<rd_srv> list = list_of(answer, response, alloc_srv);
        for (const rd_srv& service : list.records()) targets.push_back(service.target);
        data = RecordList<rd_srv>::finish(std::move(list));
    } else {
        RecordList<rd_naptr> list = list_of(answer, response, alloc_naptr);
        for (const rd_naptr& pointer : list.records()) targets.push_back(pointer.replacement);
        data = RecordList<rd_naptr>::finish(std::move(list));
    }
    if (!data) gdns_trace("gdns: invalid response");
    // Filed before the notices go out, so a client that looks up a target at once can find it in
    // the cache.
    for (const std::string& target : targets) gdns_process_addition_rrs(response, target, now);
    end(query, data, answer.time_to_live, now);
}

// Files what a response says unasked about a name that its answer leads to, unless the name is known already.
void gdns_queries::gdns_process_addition_rrs(const gdns_response& response, const std::string& target,
                                             int64_t now) {
    const auto file = [&](int type, std::shared_ptr<void> data, uint32_t time_to_live) {
        if (data && !cache_.find(type, target, now / 1000))
            cache_.add(type, target, std::move(data), time_to_live, now / 1000);
    };
    const auto about_target = [&](int type) { return answer_to(target, type, response.addition, response); };

    const Answer ipv4 = about_target(ns_t_a), ipv6 = about_target(ns_t_aaaa);
    RecordList<rd_aaaa> addresses;
    merge_addresses(ipv6, &addresses);
    merge_addresses(ipv4, &addresses);
    file(ns_t_a, host_of(ipv4), ipv4.time_to_live);
    // A family without records has UINT32_MAX and leaves the other's time: 300 for A and no AAAA
    // gives 300.
    file(ns_t_aaaa, RecordList<rd_aaaa>::finish(std::move(addresses)),
         std::min(ipv4.time_to_live, ipv6.time_to_live));
    const Answer services = about_target(ns_t_srv), pointers = about_target(ns_t_naptr);
    file(ns_t_srv, RecordList<rd_srv>::finish(list_of(services, response, alloc_srv)), services.time_to_live);
    file(ns_t_naptr, RecordList<rd_naptr>::finish(list_of(pointers, response, alloc_naptr)),
         pointers.time_to_live);
}

void gdns_queries::gdns_noanswer(Query& query, int64_t now) {
    if (!next_domain(query, now)) gdns_notfound(query, now);
}

void gdns_queries::gdns_notfound(Query& query, int64_t now) {
    // An AAAA look-up isn't over until A has been tried too, from the first step of the domain
    // search again.
    if (query.type == ns_t_aaaa && query.asking == ns_t_aaaa && begin(query, ns_t_a, now)) return;
    end(query, nullptr, 0, now);
}

void gdns_queries::end(Query& query, std::shared_ptr<void> data, uint32_t time_to_live, int64_t now) {
    // Without data this stays at the present second, and an older entry for the name is removed.
    time_t expiration_time = now / 1000;
    if (data)
        expiration_time = cache_.add(query.type, query.name, data, time_to_live, now / 1000);
    else
        cache_.remove(query.type, query.name);

    expiration_time = gdns_cache::calendar_time(expiration_time, now / 1000);
    // The first who asked is told first, then the others from the newest on.
    std::vector<Requester>& requesters = query.requesters;
    // Requesters 1, 2, 3, 4 are told in the order 1, 4, 3, 2. The list is never empty, as a query
    // begins with one.
    std::reverse(requesters.begin() + 1, requesters.end());
    for (const Requester& requester : requesters)
        if (requester.client != abandoned)
            notifications_.push_back(
                {requester.client, requester.user_data, data ? 0 : -1, data, expiration_time});
    by_name_.erase({query.type, gdns_lower(query.name)});
    // Comes last, because `query` and `requesters` refer into this map.
    queries_.erase(query.id);
}
