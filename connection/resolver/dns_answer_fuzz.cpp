// Answers from the network, one look-up of each kind at a time. The first byte picks the kind, the rest is
// the datagram; the message id is put right, as guessing it is no work for a fuzzer.
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <vector>

#include "connection/options.h"
#include "connection/resolver/queries.h"

using namespace quorvane;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 3) return 0;
    const struct {
        int type;
        const char* name;
    } questions[] = {{ns_t_a, "host.test"},
                     {ns_t_aaaa, "host.test"},
                     {ns_t_ptr, "4.3.2.1.in-addr.arpa"},
                     {ns_t_srv, "_log._tcp.test"},
                     {ns_t_naptr, "pointer.test"}};
    const auto& question = questions[data[0] % std::size(questions)];

    conn_enable_ipv6();
    CONN_SOCKADDR server;
    gdns_inet_addr_ex("10.0.0.1", &server);
    const gdns_config config = {{server}, {"search.test"}};
    gdns_cache cache;
    gdns_queries queries(config, cache);
    const int id = queries.gdns_resolve(question.type, question.name, 1, nullptr, 0);
    std::vector<uint8_t> datagram(data + 1, data + size);
    datagram[0] = static_cast<uint8_t>(id >> 8);
    datagram[1] = static_cast<uint8_t>(id);
    queries.gdns_process_result(server, datagram.data(), datagram.size(), 0);
    return 0;
}
