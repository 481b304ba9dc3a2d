// The resolver as part of a library instance: its clients, its UDP socket and its timers. The instance's lock
// guards the state; it is not held by these calls while a datagram is sent or a client is called.
#include <array>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>

#include "connection/addresses/address.h"
#include "connection/core/engine.h"
#include "connection/resolver/diagnostics.h"
#include "connection/resolver/queries.h"
#include "connection/thrown.h"
#include "foundation/text/gprintf.h"

using namespace quorvane;

namespace {

constexpr int tick_msec = 100;
// Shifted left by 16, the signature must leave the sign bit clear: 32767 << 16 | 255 is still
// positive, as a client id has to be.
constexpr int max_signature = 32767;

struct gdns_client {
    int id = 0;  // slot in the low 16 bits, signature in the high ones; 0: free
    GDNS_QUERY_HANDLER callback = nullptr;
    GDNS_QUERY_HANDLER_2 callback_2 = nullptr;
};

// Held by shared pointers: a thread that is sending or notifying without the lock keeps its copy
// alive although gdns_cleanup has taken the resolver out of the instance.
struct gdns_data {
    bool failed = false;  // to start, which isn't tried again
    gdns_config config;
    gdns_cache cache;
    // Built from the two members above, so it has to stay below them: members are initialized in
    // the order of their declaration.
    gdns_queries queries{config, cache};
    std::array<gdns_client, 256> clients;
    int gdns_client_signature = 0;
    int gdns_socket = -1;
    conn_queue gdns_queue{};
    CONN_HTIMER* query_timer = nullptr;  // while something is pending
    CONN_HTIMER* gdns_cache_timer = nullptr;
};

using Data = std::shared_ptr<gdns_data>;

time_t seconds_now() {
    return g_clock64() / 1000;
}

// Set for the whole process.
std::mutex server_lock;
std::optional<CONN_SOCKADDR> gdns_server_addr;

// The resolver of the calling thread's instance, if there is one, under the instance's lock.
class Access {
public:
    Access() : lib_(ConnLibInstance()) {
        if (lib_) lib_->lock.lock();
    }
    ~Access() {
        if (lib_) lib_->lock.unlock();
    }
    Access(const Access&) = delete;
    Access& operator=(const Access&) = delete;

    explicit operator bool() const { return lib_; }
    Data data() const { return lib_ ? std::static_pointer_cast<gdns_data>(lib_->lookups.resolver) : nullptr; }
    void replace(Data data) const { lib_->lookups.resolver = std::move(data); }

private:
    ConnLib* lib_;
};

// Brings the process-wide server into this instance's queries before they are used, which is how a
// change by gdns_set_gdns_server arrives here. The caller holds the instance's lock and
// server_lock is taken inside it; taking them the other way round elsewhere could deadlock.
gdns_queries& queries_of(gdns_data& data) {
    const std::lock_guard hold(server_lock);
    data.queries.ask_only(gdns_server_addr ? &*gdns_server_addr : nullptr);
    return data.queries;
}

// Finds the slot by the low bits, then compares the whole id. With signature 3 in slot 5 the id is
// 196613; once that slot has been closed and opened again it has another signature, and the old id
// finds nothing. Id 0 is refused first, as it would equal that of a free slot 0.
gdns_client* gdns_get_client(gdns_data& data, int id) {
    const auto index = static_cast<size_t>(id & 0xFFFF);
    return id > 0 && index < data.clients.size() && data.clients[index].id == id ? &data.clients[index]
                                                                                 : nullptr;
}

CONN_HTIMER* gdns_set_timer(int milliseconds, int flags, CONN_EVENT_PROC proc) {
    CONN_CREATE info = {};
    info.name = "$gdns";
    info.flags = CONN_TIMER_QUIET | flags;
    CONN_HTIMER* timer = nullptr;
    return ConnCreateTimer(&info, proc, milliseconds, &timer) == 0 ? timer : nullptr;
}

// Sends what the queries have to say. A query of which nothing leaves ends: the one just begun with the
// result for its caller, any other as not found.
int gdns_send(const Data& data, int begun) {
    // Goes round again because not_sent may queue further messages, such as the A question after a
    // failed AAAA one. The end comes when a round finds nothing to send.
    for (;;) {
        std::vector<gdns_queries::Message> messages;
        {
            const Access access;
            messages = data->queries.take_messages();
        }
        if (messages.empty()) return begun;
        std::map<int, bool> has_left;  // by request
        for (gdns_queries::Message& message : messages)
            has_left[message.request] |=
                conn_sendto(data->gdns_socket, message.bytes.data(), static_cast<int>(message.bytes.size()),
                            reinterpret_cast<sockaddr_in*>(&message.server)) == 0;
        const Access access;
        for (const auto& [request, left] : has_left) {
            if (left) continue;
            gdns_perror("gdns: cannot send query");
            // Messages carry the bare query id, which is also the request of the one who began the
            // query. Callers with nothing begun pass 0, which is no query's id.
            if (request == begun) {
                // The caller learns of the failure from the return value, so it is struck off
                // before not_sent; those who have joined the query meanwhile are still notified.
                data->queries.gdns_abandon_request(request);
                begun = GDNS_SEND_ERROR;
            }
            data->queries.not_sent(request, g_clock64());
        }
    }
}

// Tells the clients what has been found. Each may be closed by the time it is its turn.
void gdns_notify(const Data& data) {
    std::vector<gdns_queries::Notification> notifications;
    {
        const Access access;
        notifications = data->queries.take_notifications();
    }
    for (const gdns_queries::Notification& found : notifications) {
        gdns_client client;
        {
            const Access access;
            // A copy, since the callback runs without the lock and may itself open or close
            // clients. For a closed client both callbacks stay null and the notification ends in a
            // trace.
            if (const gdns_client* known = gdns_get_client(*data, found.client)) client = *known;
        }
        // The notification shares ownership of the records, so they last through the call even if
        // the cache lets go of them.
        void* answer = found.data.get();
        call_application([&] {
            if (client.callback)
                client.callback(found.client, found.user_data, found.status, static_cast<hostent*>(answer),
                                found.expiration_time);
            else if (client.callback_2)
                client.callback_2(found.client, found.user_data, found.status, answer, found.expiration_time);
            else
                gdns_trace("gdns_notify: invalid client id %.4x", found.client);
        });
    }
}

// Sets the next tick itself, and only after gdns_timer, which may have ended the last query: then
// the timer stays null until look_up sets a new one.
int gdns_query_timer_callback(CONN_EVENT*) {
    Data data;
    {
        const Access access;
        data = access.data();
        if (!data) return 0;
        queries_of(*data).gdns_timer(g_clock64());
        data->query_timer =
            data->queries.idle() ? nullptr : gdns_set_timer(tick_msec, 0, gdns_query_timer_callback);
    }
    gdns_send(data, 0);
    gdns_notify(data);
    return 0;
}

int gdns_cache_timer_callback(CONN_EVENT*) {
    const Access access;
    if (const Data data = access.data()) data->cache.sweep(seconds_now());
    return 0;
}

void gdns_request_handler(conn_queue* queue) {
    Data data;
    {
        const Access access;
        data = access.data();
        if (!data) return;
        while (request* datagram = conn_get_request_from_queue(queue)) {
            queries_of(*data).gdns_process_result(static_cast<request_ex*>(datagram)->addr,
                                                  datagram->req_data,
                                                  static_cast<size_t>(datagram->req_length), g_clock64());
            conn_free_request(datagram);
        }
    }
    // An answer can call for another question, such as the A half of an address look-up, so there
    // may be something to send here too.
    gdns_send(data, 0);
    gdns_notify(data);
}

void gdns_exception_handler(int) {}  // a question that didn't arrive is repeated

// For servers of both families, where the system has both: IPv6 may be enabled later, and the server changed.
int gdns_open_socket(conn_queue* queue) {
    sockaddr_in6 both = {};
    both.sin6_family = AF_INET6;
    sockaddr_in ipv4 = {};
    ipv4.sin_family = AF_INET;
    const auto open = [queue](void* any) {
        return conn_create_udp_connection(static_cast<sockaddr_in*>(any), nullptr, gdns_exception_handler,
                                          gdns_request_handler, queue);
    };
    const int socket = open(&both);
    return socket != -1 ? socket : open(&ipv4);
}

// Without a server there is nobody to ask, so no socket is opened and gdns_socket stays -1. A
// missing domain is only reported: names with a dot still work, while gdns_resolve turns down
// single labels.
bool gdns_start(gdns_data& data) {
    gdns_configure(&data.config, &data.cache);
    if (data.config.gdns_server.empty()) {
        gdns_perror("gdns: cannot load configuration");
        return false;
    }
    if (data.config.domains.empty()) conn_debug_line("gdns: no domain is configured\n");
    data.gdns_socket = gdns_open_socket(&data.gdns_queue);
    if (data.gdns_socket == -1) gdns_perror("gdns: cannot open socket");
    return data.gdns_socket != -1;
}

// The instance's resolver, started by the first who needs it. Nothing when that fails, which is final.
Data gdns_init() {
    const Access access;
    if (!access) return nullptr;
    if (!access.data()) {
        const auto data = std::make_shared<gdns_data>();
        data->failed = !gdns_start(*data);
        if (access.data()) {  // opening the socket gives the lock up, and another thread was faster
            conn_close(data->gdns_socket);
        } else {
            // A failed start is stored as well. Later calls find it and return null without
            // another attempt, and gdns_cleanup leaves it in place.
            access.replace(data);
            if (!data->failed)
                data->gdns_cache_timer = gdns_set_timer(gdns_get_cache_check_time(), CONN_TIMER_FIXED_DELAY,
                                                        gdns_cache_timer_callback);
        }
    }
    return access.data()->failed ? nullptr : access.data();
}

template <class Handler>
int open_client(Handler handler, Handler gdns_client::*place, int reserved) {
    if (!handler || reserved != 0) return GDNS_INVALID_ARGUMENT;
    const Data data = gdns_init();
    if (!data) return GDNS_NOT_INITIALIZED;
    const Access access;
    for (int index = 0; index < static_cast<int>(data->clients.size()); index++) {
        gdns_client& client = data->clients[static_cast<size_t>(index)];
        if (client.id) continue;
        // Runs from 1 to 32767 and then starts at 1 again: 32767 % 32767 + 1 is 1. It is never 0,
        // so that even slot 0 gives an id above 0.
        data->gdns_client_signature = data->gdns_client_signature % max_signature + 1;
        client.id = data->gdns_client_signature << 16 | index;
        client.*place = handler;
        return client.id;
    }
    return GDNS_OUT_OF_MEMORY;
}

constexpr int bypass_cache = 1;  // but not the hosts file

// Returns 0 with the records in *out, a positive request id when the answer will come through the
// client's callback, or an error.
template <class Record>
int look_up(int client, int type, const char* name, Record** out, time_t* expiration, void* user_data,
            int flags) {
    if (!name || !out) {
        gdns_perror("gdns: error params");
        return GDNS_INVALID_ARGUMENT;
    }
    const Data data = gdns_init();
    if (!data) return GDNS_NOT_INITIALIZED;
    int request;
    {
        const Access access;
        // The cache comes before the check of the client, so a known answer is given whatever the
        // handle is.
        const auto* known = data->cache.find(type, name, seconds_now());
        if (known && (known->from_hosts_file() || !(flags & bypass_cache))) {
            *out = static_cast<Record*>(known->data.get());
            if (expiration) *expiration = gdns_cache::calendar_time(known->expiration_time, seconds_now());
            return 0;
        }
        if (!gdns_get_client(*data, client)) {
            gdns_perror("gdns: invalid client handle %d", client);
            return GDNS_INVALID_ARGUMENT;
        }
        // Only queues the question; gdns_send below sends it once the lock is released. If the
        // same question is already pending there is nothing new to send, and the request just
        // joins it.
        request = queries_of(*data).gdns_resolve(type, name, client, user_data, g_clock64());
        // One timer serves all queries. If it couldn't be created it is still null here, and the
        // next request tries again.
        if (request > 0 && !data->query_timer)
            data->query_timer = gdns_set_timer(tick_msec, 0, gdns_query_timer_callback);
    }
    return request > 0 ? gdns_send(data, request) : request;
}

}  // namespace

// ---- clients ------------------------------------------------------------------------------------

int gdns_open(GDNS_QUERY_HANDLER handler, int reserved) {
    return open_client(handler, &gdns_client::callback, reserved);
}

int gdns_open_2(GDNS_QUERY_HANDLER_2 handler, int reserved) {
    return open_client(handler, &gdns_client::callback_2, reserved);
}

// Pending requests aren't withdrawn: their queries run on and can fill the cache, and gdns_notify
// finds no client for them.
int gdns_close(int client) {
    const Access access;
    const Data data = access.data();
    if (!data || data->failed) return GDNS_NOT_INITIALIZED;
    gdns_client* const open = gdns_get_client(*data, client);
    if (!open) return GDNS_INVALID_HANDLE;
    *open = {};
    return 0;
}

void gdns_cleanup() {
    Data data;
    CONN_HTIMER* timers[2];
    {
        const Access access;
        data = access.data();
        if (!data || data->failed) return;
        data->clients = {};
        timers[0] = data->query_timer;
        timers[1] = data->gdns_cache_timer;
        // From here on the instance has no resolver, and the next one who needs it starts a new
        // one. A timer callback that comes before its deletion below finds no data and returns.
        access.replace(nullptr);
    }
    for (CONN_HTIMER* timer : timers)
        if (timer) ConnDeleteTimer(&timer);
    conn_close(data->gdns_socket);
}

// Results of 0 and below pick a text by their negated value, so -1 gives the second. Others are
// formatted into a buffer of the thread, which the next such call overwrites.
const char* gdns_strerror(int result) {
    constexpr const char* texts[] = {"No error",           "Host or address cannot be resolved",
                                     "Out of memory",      "Initialization error",
                                     "Error send request", "Invalid param",
                                     "Invalid handle",     "Unknown error",
                                     "Invalid name"};
    if (result <= 0 && -result < static_cast<int>(std::size(texts))) return texts[-result];
    thread_local char text[40];
    format_text(text, sizeof text, result > 0 ? "request id '%d'" : "Internal error %d", result);
    return text;
}

void gdns_sync_call_back(int, void*, int, hostent*, time_t) {}

// An address that can't be parsed removes the earlier choice and so brings the configured servers
// back. An instance sees the change the next time its queries are used.
void gdns_set_gdns_server(const char* address) {
    CONN_SOCKADDR server;
    const bool valid = gdns_inet_addr_ex(address, &server) == 0;
    {
        const std::lock_guard hold(server_lock);
        gdns_server_addr.reset();
        if (valid) gdns_server_addr = server;
    }
    if (valid)
        conn_printf("gdns: set DNS server '%s'\n", address);
    else
        conn_printf("gdns: invalid DNS server address - '%s', default DNS configuration restored\n",
                    address ? address : "");
    ConnIoCtl(nullptr, CONNLIB_INIT_DNS, nullptr, 0);
}

// ---- look-ups -----------------------------------------------------------------------------------

int gdns_gethostbyname(int client, const char* name, hostent** out, time_t* expiration, void* user_data) {
    return gdns_gethostbyname_ex(client, name, out, expiration, user_data, 0);
}

int gdns_gethostbyname_ex(int client, const char* name, hostent** out, time_t* expiration, void* user_data,
                          int flags) {
    return look_up(client, ns_t_a, name, out, expiration, user_data, flags);
}

int gdns_gethostbyaddr(int client, const in_addr* address, hostent** out, time_t* expiration,
                       void* user_data) {
    return gdns_gethostbyaddr_ex(client, address, out, expiration, user_data, 0);
}

int gdns_gethostbyaddr_ex(int client, const in_addr* address, hostent** out, time_t* expiration,
                          void* user_data, int flags) {
    // The temporary name lives until look_up returns, which is long enough as gdns_resolve makes
    // its own copy. A null address becomes a null name, which look_up rejects.
    return look_up(client, ns_t_ptr, address ? gdns_reverse_name(*address).c_str() : nullptr, out, expiration,
                   user_data, flags);
}

int gdns_getaddrinfo(int client, const char* name, rd_aaaa** out, time_t* expiration, void* user_data,
                     int flags, ADDR_RESOLUTION_MODE mode) {
    // The hosts file has IPv4 addresses only. While IPv6 is enabled they are given as mapped ones.
    if (const Data data = name && out ? gdns_init() : nullptr) {
        const Access access;
        const auto* known = data->cache.find(ns_t_a, name, seconds_now());
        if (known && known->from_hosts_file()) {
            const auto list = gdns_alloc_aaaa(*static_cast<hostent*>(known->data.get()));
            // The caller gets a bare pointer, so the cache has to hold the newly made list: the
            // shared pointer here ends with the block.
            data->cache.keep(list);
            *out = list.get();
            if (expiration) *expiration = gdns_cache::calendar_time(known->expiration_time, seconds_now());
            return 0;
        }
    }
    const int result = look_up(client, ns_t_aaaa, name, out, expiration, user_data, flags);
    // Chosen only for an answer at hand. A list that comes later reaches the callback as it was
    // found, without regard to `mode`.
    if (result == 0) *out = gdns_get_best_result(*out, mode);
    return result;
}

int gdns_getsrv(int client, const char* name, rd_srv** out, time_t* expiration, void* user_data) {
    return gdns_getsrv_ex(client, name, out, expiration, user_data, 0);
}

int gdns_getsrv_ex(int client, const char* name, rd_srv** out, time_t* expiration, void* user_data,
                   int flags) {
    return look_up(client, ns_t_srv, name, out, expiration, user_data, flags);
}

int gdns_getnaptr(int client, const char* name, rd_naptr** out, time_t* expiration, void* user_data) {
    return gdns_getnaptr_ex(client, name, out, expiration, user_data, 0);
}

int gdns_getnaptr_ex(int client, const char* name, rd_naptr** out, time_t* expiration, void* user_data,
                     int flags) {
    return look_up(client, ns_t_naptr, name, out, expiration, user_data, flags);
}

// Doesn't start a resolver. Only the notification is cancelled; the query goes on, for others who
// share it and for the cache.
int gdns_abandon_request(int request) {
    const Access access;
    const Data data = access.data();
    return data && !data->failed ? data->queries.gdns_abandon_request(request) : int{GDNS_NOT_INITIALIZED};
}
