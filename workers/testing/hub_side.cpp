/*
 * Plays the hub for a worker that runs as a program of its own, and turns its replies into lines
 * of text that tests can compare. A request is packed into bytes and written to the worker's
 * socket; what comes back waits in a queue until receive() unpacks it and hear() puts it into
 * words. The socket is known only from a packet of the worker, so the constructor has to receive
 * before anything can be sent. Acknowledgements and log messages are kept in members and not
 * returned as replies.
 */
#include "workers/testing/hub_side.h"

#include <algorithm>
#include <cctype>
#include <utility>

#include "connection/connlib.h"
#include "foundation/lists/xkvlist.h"

namespace {

// Only time without any event on the connections counts, so a worker that keeps sending isn't
// given up.
constexpr int patience = 30'000;  // milliseconds

KVListOwner list_of(const Record& record) {
    KVListOwner list(TKVListCreate());
    for (const auto& [key, value] : record) TKVListAddString(list.get(), key.c_str(), value.c_str());
    return list;
}

// The id goes with the request as an attribute. A string is handed over as a C string and ends at
// its first zero byte, so data that may contain zeros has to be Bytes.
MessageOwner packed(const Request& request, int id) {
    MessageOwner result(msg_create(static_cast<unsigned>(request.id)));
    msg_add_int_attrib(result.get(), IATR_REQUESTID, id);
    for (const auto& [attribute, value] : request.attributes) {
        if (const auto* number = std::get_if<int>(&value))
            msg_add_int_attrib(result.get(), attribute, *number);
        else if (const auto* text = std::get_if<std::string>(&value))
            msg_add_string_attrib(result.get(), attribute, text->c_str());
        else if (const auto* bytes = std::get_if<Bytes>(&value))
            msg_add_binary_attrib(result.get(), attribute, bytes->bytes.data(),
                                  static_cast<int>(bytes->bytes.size()));
        else
            msg_add_kvlist(result.get(), attribute, list_of(std::get<Record>(value)).get());
    }
    return result;
}

// Databases differ in the case they give to names that aren't quoted, and the same expectations
// serve them all.
std::string lower(std::string name) {
    for (char& c : name) c = static_cast<char>(tolower(c));
    return name;
}

// "a=1 b=two"
std::string record_text(TKVList* record) {
    // A value that is neither number, bytes nor string leaves nothing behind its "=".
    std::string text;
    TKVListInitScanLoop(record);
    while (const TKVPair* pair = TKVListNextPair(record)) {
        text += ' ' + lower(TKVListKey(pair)) + '=';
        if (TKVListType(pair) == KVTypeInt)
            text += std::to_string(TKVListIntValue(pair));
        else if (TKVListType(pair) == KVTypeBinary)
            text.append(reinterpret_cast<const char*>(TKVListBinaryValue(pair)), TKVListBinaryLength(pair));
        else if (TKVListType(pair) == KVTypeString)
            text += TKVListStringValue(pair);
    }
    return text;
}

// Takes one text off the front together with its zero byte: from "id\0name\0" it returns "id" and
// leaves "name\0". If the last zero is missing, the rest is the text.
std::string next_text(std::string_view& bytes) {
    std::string text(bytes.substr(0, bytes.find('\0')));
    bytes.remove_prefix(std::min(bytes.size(), text.size() + 1));
    return text;
}

std::string_view bytes_of(const message* reply, gc_id_t id) {
    int length = 0;
    const unsigned char* bytes = msg_get_binary_attrib_value(reply, id, &length);
    return {reinterpret_cast<const char*>(bytes), bytes ? static_cast<size_t>(length) : 0};
}

// "a b; 1 two; 2 -", for clients that get an indicator with each value
std::string batch_text(const message* reply) {
    std::string text;
    std::string_view header = bytes_of(reply, SATR_HEADER), records = bytes_of(reply, SATR_RECORDS);
    while (!header.empty()) text += ' ' + lower(next_text(header));
    const long columns = msg_get_int_attrib_value(reply, IATR_COLS);
    long value = 0;
    // A value is one byte that tells whether it is null, then its text and a zero byte. With two
    // columns, the values 0, 2, 4 and so on begin a row and get the semicolon.
    for (; !records.empty(); value++) {
        const bool is_null = records.front();
        records.remove_prefix(1);
        const std::string written = next_text(records);
        // Text that comes with a null is shown behind the "-", so that it doesn't go unnoticed.
        text += (value % columns == 0 ? "; " : " ") + (is_null ? '-' + written : written);
    }
    const long rows = msg_get_int_attrib_value(reply, IATR_ROWS);
    // The number of rows told must fit the values found: 3 values for 2 columns and 2 rows spoil
    // the whole text. A reply without values isn't checked.
    if (value && value != columns * rows) return " wrong number of rows";
    return text;
}

// Parts that a reply doesn't have are left out, so one form serves all messages and a test can
// expect just the beginning.
std::string text_of(const message* reply) {
    std::string text = DGetMessageName(static_cast<int>(reply->msg_id));
    text += ' ' + std::to_string(msg_get_int_attrib_value(reply, IATR_ERRORCODE));
    if (const char* error = msg_get_string_attrib_value(reply, SATR_ERRORMSG))
        text.append(" '").append(error) += '\'';
    if (const char* sql = msg_get_string_attrib_value(reply, SATR_SQLCMD))
        text.append(" [").append(sql) += ']';
    if (const KVListOwner record(msg_get_kvlist_attrib_value(reply, SATR_RECORD)); record)
        text += record_text(record.get());
    if (const std::string_view object = bytes_of(reply, XATR_RECORD); !object.empty()) {
        const XKVListOwner list(XKVListFromBuffer(object.data(), static_cast<int>(object.size()), 0x600000));
        XKVListInitScanLoop(list.get());
        const XKVPair* pair = XKVListNextPair(list.get());
        // Of an object only the first pair is told, and of its value only the size.
        text += ' ' + lower(XKVListKey(pair)) + '=' + std::to_string(XKVListBinaryLength(pair)) + " bytes";
    }
    return text + batch_text(reply);
}

}  // namespace

Request Login::request(int version, int id) const {
    return {id,
            {{SATR_USERNAME, user},
             {SATR_PASSWORD, password},
             {SATR_DATABASE, database},
             {SATR_TARNWICK, server},
             {IATR_PROTOCOL_VERSION, version},
             {IATR_PROTOCOL_VERSION2, version}}};
}

Request binding(const char* sql, const std::vector<BindingColumn>& columns) {
    const XKVListOwner definitions(XKVListCreate());
    for (const auto& [name, type, size] : columns)
        XKVListAddPair(definitions.get(), XKVuPairInt(name, type, size));
    // The list is written to memory that has to be freed. The request keeps a string of its own,
    // so this may go when the function returns.
    const std::unique_ptr<char, decltype(&free)> text(XKVListToString(definitions.get()), free);
    return {MSG_CREATEBIND,
            {{SATR_SQLCMD, sql},
             {SATR_PLACEHOLD, text.get()},
             {IATR_COLS, static_cast<int>(columns.size())},
             {IATR_SQLTYPE, 1},
             {IATR_ROWS, 1}}};
}

// The rows {"6", null} become the bytes 0, '6', 0, 1, 0: a mark that is 1 for null, the text, and
// a zero byte. Nothing separates the rows.
Bytes binding_rows(const std::vector<std::vector<const char*>>& rows) {
    Bytes result;
    for (const auto& row : rows)
        for (const char* value : row)
            (result.bytes += value ? '\0' : '\1').append(value ? value : "") += '\0';
    return result;
}

HubSide::HubSide(const std::string& path, const std::string& identity, int levels) {
    [[maybe_unused]] static const int started = conn_startup();  // for the process
    const auto close = [](int socket) { conn_close(socket); };
    // Port 0 lets the system choose a free one, so several tests can run side by side. The server
    // has to listen before the worker starts, because the port is part of the worker's command
    // line.
    server_ = conn_create_server(0, 5, nullptr, close, &packets_);
    int port = 0;
    conn_get_sock_name(server_, &port);
    program = std::make_unique<Program>(path + ' ' + identity + " '(null)' " + std::to_string(port) +
                                        " 127.0.0.1 " + std::to_string(levels) + " on off 0 no 3600 0 0 ''");
    receive();  // its registration, and its question for the database
    receive();
}

// The connection is closed before the members go, and program is one of them. After leave() the
// socket is -1, so it isn't closed twice.
HubSide::~HubSide() {
    if (worker_ >= 0) leave();
    conn_close(server_);
    conn_free_queue(&packets_);
}

// Requests are counted from 1, so the number returned is also how many acknowledgements are due by
// then.
int HubSide::send(const Request& request) {
    const MessageOwner message = packed(request, ++requests_);
    std::string bytes(static_cast<size_t>(msg_get_packed_size(message.get())), '\0');
    msg_pack(message.get(), bytes.data(), static_cast<int>(bytes.size()));
    send_packet(std::move(bytes));
    return requests_;
}

void HubSide::send_packet(std::string bytes) {
    conn_write(worker_, reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
}

MessageOwner HubSide::receive() {
    for (int waited = 0; waited < patience;) {
        while (const RequestOwner packet = next_request(&packets_)) {
            // Answers go to the socket that the last packet came from.
            worker_ = packet->req_socket;
            MessageOwner message(msg_unpack0(packet->req_data, static_cast<size_t>(packet->req_length)));
            if (message->msg_id == MSG_SETLIMIT)
                acknowledged++;
            else if (message->msg_id == MSG_DBLOG)
                log += msg_get_string_attrib_value(message.get(), SATR_LOG);
            else
                return message;
        }
        if (ConnPoll(CONN_POLL_ALL, 100, nullptr) != CONN_TIME_PASSED) continue;
        waited += 100;
        program->said();
        // Asked only after 100 ms without an event and with the queue empty, so what the worker
        // sent just before its end is still returned.
        if (program->ended()) break;
    }
    return nullptr;
}

// When no reply comes, the worker's own output takes its place, so that a failed comparison shows
// what happened.
std::string HubSide::hear() {
    const MessageOwner reply = receive();
    return reply ? text_of(reply.get()) : "nothing; the worker says: " + program->said();
}

void HubSide::leave() {
    conn_close(std::exchange(worker_, -1));
}
