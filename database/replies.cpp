// What becomes of a reply: versions are taken, a waiting call gets its own, and the rest become events.
#include <cstring>
#include <deque>

#include "connection/thrown.h"
#include "database/results.h"

namespace quorvane {

// ---- the way to a handle --------------------------------------------------------------------------------

namespace {

int waiting_calls = 0;
int callbacks = 0;  // within each other, as they poll

// A stack has room for several times as many. Further answers wait until one has returned, or the last has
// polled for so long that it may well wait for one.
constexpr int most_callbacks = 200;
constexpr int patience = 100;  // milliseconds

struct Delayed {
    HandleOwner handle;
    std::string reply;
};
std::deque<Delayed> delayed;  // while a synchronous call waited, or too many callbacks ran
Timer delayed_timer;
void deliver_delayed();

void deliver_at_next_poll() {
    if (!delayed.empty() && !delayed_timer.is_running())
        delayed_timer = Loop::after(callbacks < most_callbacks ? 0 : patience, deliver_delayed);
}

// A callback that polls may wait for the answer to another request. So that comes, but what follows of the
// same one has to wait, and the end of a session for all.
void dispatch_in_order(const HandleOwner& handle, const Packet& reply) {
    std::deque<RowsUnderWay>& rows = handle->rows;
    const bool is_end = reply.id() == MSG_DISCONNECTED && !handle->is_remote();
    const auto before = std::find_if(rows.begin(), rows.end(), [&](const RowsUnderWay& each) {
        return is_end || each.request == reply.request();
    });
    if (before != rows.end()) {
        before->following.emplace_back(static_cast<const char*>(reply.data()), reply.size());
        return;
    }
    if (is_last_reply(MSG_EXECSQL, reply)) return dispatch(handle, reply);

    const size_t depth = rows.size();
    rows.push_back({reply.request(), {}});
    dispatch(handle, reply);
    while (rows.size() > depth && !rows[depth].following.empty()) {
        const std::string bytes = std::move(rows[depth].following.front());
        rows[depth].following.pop_front();
        const Packet next(bytes.data(), bytes.size());
        if (is_last_reply(MSG_EXECSQL, next)) rows[depth].request = -1;  // the next one may have the same id
        dispatch(handle, next);
    }
    if (rows.size() > depth) rows.pop_back();
}

void deliver_delayed() {
    while (!delayed.empty() && !waiting_calls) {
        const Delayed next = std::move(delayed.front());
        delayed.pop_front();
        deliver_at_next_poll();  // of the callback, which may wait for another one
        dispatch_in_order(next.handle, Packet(next.reply.data(), next.reply.size()));
    }
}

// Nothing more comes, though the connection to the server may stay.
bool is_end_of_session(const Handle& handle, const Packet& reply) {
    return handle.is_remote() && reply.id() == MSG_DISCONNECTED;
}

void take_versions(Handle& handle, const Packet& reply) {
    if (reply.has(IATR_PROTOCOL_VERSION)) handle.server_version = reply.integer(IATR_PROTOCOL_VERSION);
    if (reply.has(IATR_PROTOCOL_VERSION2)) handle.worker_version = reply.integer(IATR_PROTOCOL_VERSION2);
    if (handle.is_remote() && !handle.application.empty())
        DRegisterApp(handle.number, handle.application.c_str(), handle.host.c_str(), handle.port);
}

}  // namespace

void receive(const HandleOwner& handle, const Packet& reply) {
    if (!handle->is_open) return;
    if (!reply.is_readable()) {
        fail(*handle, database_error::DBLUnpackMessageError, "dlib: can't unpack the message");
        if (handle->call) handle->call(reply);
    } else if (reply.id() == MSG_EXTPACKETS) {
        take_versions(*handle, reply);
    } else if (!(handle->mode & asynchronous)) {
        if (handle->call) handle->call(reply);
        if (is_end_of_session(*handle, reply)) handle->link.reset();  // this call tells, or the next one
    } else {
        if (waiting_calls || callbacks >= most_callbacks || !delayed.empty())
            delayed.push_back({handle, {static_cast<const char*>(reply.data()), reply.size()}});
        else
            dispatch_in_order(handle, reply);
        callbacks < most_callbacks ? deliver_delayed() : deliver_at_next_poll();
    }
}

CallWaits::CallWaits(Handle& handle, std::function<void(const Packet& reply)> received) : handle_(handle) {
    handle.call = std::move(received);
    waiting_calls++;
}

CallWaits::~CallWaits() {
    handle_.call = nullptr;
    if (!--waiting_calls) deliver_at_next_poll();
}

void end_delay(bool is_dropped) {
    if (is_dropped) delayed.clear();
    deliver_delayed();
    delayed_timer.stop();
}

// ---- events ---------------------------------------------------------------------------------------------

namespace {

void tell(const HandleOwner& handle, DEvent& event) {
    event.nServer = handle->number;
    event.app_data = handle->app_data;
    ++callbacks;
    if (handle->callback) call_application([&] { handle->callback(&event); });
    --callbacks;
}

void dispatch_batch(const HandleOwner& handle, const Packet& reply, DEvent& event) {
    if (handle->is_remote() && handle->server_version >= VERSION_BATCHES) send(*handle, {MSG_NOOP, {}});
    std::optional<Batch> batch = read_batch(*handle, reply);
    if (!batch) return;
    if (handle->flags & DB_WHOLE_BATCHES) {
        DBRecords records{batch->columns, batch->rows, batch->names.data(), batch->values.data(),
                          batch->indicators.data()};
        event.pRecord2 = &records;
        return tell(handle, event);
    }
    event.nMsgID = MSG_RETRIEVED;
    const ServerLink* const link = handle->link.get();  // a callback may end it, and no row follows that end
    for (int row = 0; row < batch->rows && handle->is_open && handle->link.get() == link; ++row) {
        const KVListOwner record(TKVListCreate());
        for (int column = 0; column < batch->columns; ++column) {
            const char* value = batch->value(row, column);
            add_kv_pair_to_kv_list(record.get(), batch->names[size_t(column)], KVTypeString, value,
                                   int(std::strlen(value)));
        }
        event.pRecord = record.get();
        tell(handle, event);
    }
}

}  // namespace

void dispatch(const HandleOwner& handle, const Packet& reply) {
    if (!handle->is_open) return;
    const std::string_view echoed = reply.text(SATR_SQLCMD);
    const std::string statement(echoed);
    DEvent event{};
    event.nMsgID = reply.id();
    event.nStatus = reply.status();
    event.nClient = reply.integer(IATR_NCLIENT);
    event.nRequestID = reply.request();
    event.nProfileTime = std::max(reply.integer(IATR_PROFILE_TIME), 0);
    event.szSQLCmd = echoed.data() ? statement.c_str() : nullptr;

    KVListOwner record;
    std::optional<CassandraRows> rows;
    switch (reply.id()) {
        case MSG_RETRIEVED2:
            return dispatch_batch(handle, reply, event);
        case MSG_RETRIEVED_CASS:
            rows = read_cassandra_rows(reply);
            if (!rows) {
                fail(*handle, database_error::DBLUnpackMessageError,
                     "dlib: can't unpack the cassandra message");
                return;
            }
            event.cRecord = &rows->records;
            break;
        case MSG_ERROR:
            if (reply.has(SATR_ERRORMSG)) {
                record.reset(TKVListCreate());
                TKVListAddString(record.get(), "dbmerror", std::string(reply.text(SATR_ERRORMSG)).c_str());
            }
            break;
        default:
            record = read_record(*handle, reply);
    }
    event.pRecord = record.get();
    tell(handle, event);
    if (is_end_of_session(*handle, reply)) end_connection(*handle);
}

void dispatch_own_event(const HandleOwner& handle, int message) {
    DEvent event{};
    event.nMsgID = message;
    event.nRequestID = -1;
    tell(handle, event);
}

}  // namespace quorvane
