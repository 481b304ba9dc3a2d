// For tests and benchmarks: a running worker program, and the hub's side of its connection.
#pragma once

#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "connection/sockets.h"
#include "connection/testing/program.h"
#include "database/protocol/protocol.h"
#include "foundation/messages/message.h"

struct Bytes {
    std::string bytes;
};
using Record = std::vector<std::pair<std::string, std::string>>;

// What is asked of a worker. The request's id is added when it is sent.
struct Request {
    struct Attribute {
        gc_id_t id;
        std::variant<int, std::string, Bytes, Record> value;
    };

    Request(int id, std::vector<Attribute> attributes = {}) : id(id), attributes(std::move(attributes)) {}
    Request(const char* sql) : Request(MSG_EXECSQL, {{SATR_SQLCMD, sql}}) {}

    int id;
    std::vector<Attribute> attributes;
};

// With which a worker opens its database, and the version of the protocol from then on.
struct Login {
    std::string server, database, user, password;
    Request request(int version = database_protocol_version, int id = MSG_OPENDB) const;
};

struct BindingColumn {
    const char* name;
    int type, size;
};
Request binding(const char* sql, const std::vector<BindingColumn>& columns);

// The rows of MSG_EXECUTEBIND; a null value is NULL.
Bytes binding_rows(const std::vector<std::vector<const char*>>& rows);

class HubSide {
public:
    // Starts the program and takes its registration. `levels`: debug level * 256 + verbose level.
    explicit HubSide(const std::string& program, const std::string& identity = "1.1", int levels = 0);
    ~HubSide();

    int send(const Request& request);  // the id that it got
    void send_packet(std::string bytes);
    // The next message but for acknowledgements and log texts, which are counted and kept. Nothing: none
    // came.
    MessageOwner receive();
    // The same as text: name, code, 'message', [statement], and the rows, where a value that is NULL is "-".
    std::string hear();
    void leave();  // closes the connection

    int acknowledged = 0;
    std::string log;
    std::unique_ptr<Program> program;  // whose exit code tells how it ended

private:
    int server_;
    int worker_ = -1;
    int requests_ = 0;
    conn_queue packets_{};
};
