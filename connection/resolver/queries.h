// The resolver's questions, from the look-up to the answer: repeats, the search list, which response answers
// what, and what goes into the cache. Nothing here does I/O or calls anybody: what is to be sent and whom to
// tell waits until it is taken, so the owner holds a lock around every call and none around its consequences.
//
// A question goes to the primary server, then three more times to all servers, and waits for about 1, 2, 4
// and 8 seconds, or until all have said that they can't answer. Then an address look-up goes on with the next
// search domain.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "connection/resolver/cache.h"
#include "connection/resolver/configuration.h"
#include "connection/resolver/messages.h"
#include "connection/resolver/records.h"

namespace quorvane {

class gdns_queries {
public:
    struct Message {
        int request;  // the first one of the query
        CONN_SOCKADDR server;
        std::vector<uint8_t> bytes;
    };
    struct Notification {
        int client;
        void* user_data;
        int status;                  // 0, or -1: not found
        std::shared_ptr<void> data;  // as in the cache; nothing when not found
        time_t expiration_time;      // on the calendar
    };

    gdns_queries(const gdns_config& config, gdns_cache& cache) : config_(config), cache_(cache) {}

    // Asks for a record type of a name: the number of the request, or a GDNS_RESULT. ns_t_aaaa stands for an
    // address of each family, which is just the IPv4 one while IPv6 is off. `now` is, here and below, in
    // milliseconds on a clock that never jumps.
    int gdns_resolve(int type, const std::string& name, int client, void* user_data, int64_t now);
    int gdns_abandon_request(int request);  // its client will not be called: 0, or -6 when it isn't pending

    void gdns_process_result(const CONN_SOCKADDR& sender, const void* datagram, size_t size, int64_t now);
    void gdns_timer(int64_t now);                // repeats or ends what has waited long enough
    void not_sent(int request, int64_t now);     // no message of the query's present attempt has left
    void ask_only(const CONN_SOCKADDR* server);  // null: the configured servers again

    std::vector<Message> take_messages() { return std::exchange(messages_, {}); }
    std::vector<Notification> take_notifications() { return std::exchange(notifications_, {}); }
    bool idle() const { return queries_.empty() && notifications_.empty(); }

private:
    struct Requester {
        int request;  // the query's message id, plus 65536 for each one that asked the same before
        int client;   // -1: abandoned
        void* user_data;
    };

    struct Query {
        uint16_t id;
        int type;          // what the requesters want
        std::string name;  // as they said it
        std::vector<Requester> requesters;

        // The present attempt.
        int asking = 0;       // a record type: the two halves of an address look-up ask for one each
        int domainid = -1;    // index of the search domain that completes the name; -1: none
        int timeout = 0;      // how long it waits, in milliseconds
        int64_t due = 0;      // until when
        int dns_server = -1;  // index of the server asked; -1: all of them
        unsigned failed = 0;  // servers that said they can't answer, as bits

        quorvane::RecordList<rd_aaaa> addresses = {};  // found so far by an address look-up
        uint32_t time_to_live = UINT32_MAX;            // of these
    };

    // Both make an attempt and return false when there is no further one, or the name can't be sent.
    bool begin(Query& query, int record_type, int64_t now);
    bool attempt(Query& query, int timeout, int64_t now);  // the first time-out: to the primary server alone
    bool next_domain(Query& query, int64_t now);
    std::string gdns_get_domain(const Query& query) const;  // the name that the present attempt asks for

    // Each of these may end the query, which is gone then.
    void gdns_noanswer(Query& query, int64_t now);
    void gdns_notfound(Query& query, int64_t now);
    void server_failed(Query& query, unsigned sender, int64_t now);
    void end(Query& query, std::shared_ptr<void> data, uint32_t time_to_live, int64_t now);
    void process_answer(Query& query, const gdns_response& response, int64_t now);
    void process_addresses(Query& query, const gdns_response& response, int64_t now);

    void gdns_process_addition_rrs(const gdns_response& response, const std::string& target, int64_t now);

    const std::vector<CONN_SOCKADDR>& servers() const {
        return only_server_.empty() ? config_.gdns_server : only_server_;
    }
    unsigned asked_servers(const Query& query) const;     // as bits
    unsigned bits_of(const CONN_SOCKADDR& server) const;  // which may be listed twice
    void gdns_dns_server_timeout(int server);
    void gdns_dns_server_confirm(int server);

    const gdns_config& config_;
    gdns_cache& cache_;
    std::map<uint16_t, Query> queries_;                        // by message id
    std::map<std::pair<int, std::string>, uint16_t> by_name_;  // by what is wanted
    std::vector<Message> messages_;
    std::vector<Notification> notifications_;

    std::vector<CONN_SOCKADDR> only_server_;  // takes the place of the configured ones
    int primary_dns_server_ = 0;
    int primary_timeouts_ = 0;  // of the primary server, less the answers that it gave
    std::random_device random_;
};

}  // namespace quorvane
