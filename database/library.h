// What the files of the access layer share: its handles and how their requests and replies travel.
#pragma once

#include <algorithm>
#include <climits>
#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "database/database.h"
#include "database/protocol/packet.h"
#include "database/server/session.h"

namespace quorvane {

// Where a handle's requests go: a session of our own, or a Tarnwick elsewhere.
class ServerLink {
public:
    virtual ~ServerLink() = default;
    virtual int number() const = 0;                        // what DGetSocket tells
    virtual bool send(const void* data, size_t size) = 0;  // false: nobody takes it
    virtual bool wait(int milliseconds) = 0;               // lets replies come in; false: the link is gone
    virtual bool is_asked_to_open() const { return true; }  // else requests wait for that
};

struct Handle;
using HandleOwner = std::shared_ptr<Handle>;

// A request whose rows the application is told, and what has come of it meanwhile.
struct RowsUnderWay {
    int request;
    std::list<std::string> following;
};

// A synchronous call that waits for the end of its request. While this is there, it gets the handle's
// replies, also those that can't be read, and events have to wait.
class CallWaits {
public:
    CallWaits(Handle& handle, std::function<void(const Packet& reply)> received);
    ~CallWaits();
    CallWaits(const CallWaits&) = delete;
    CallWaits& operator=(const CallWaits&) = delete;

private:
    Handle& handle_;
};

struct Handle : std::enable_shared_from_this<Handle> {
    int number = -1;
    int mode = 0;     // a DatabaseMode
    int flags = 0;    // DatabaseOpenFlags
    int workers = 0;  // asked for
    DDispatchFunction callback = nullptr;
    void* app_data = nullptr;
    int last_error = database_error::success;
    enum { Upper = 1, Lower = 2, AsDelivered = 3 } name_case = AsDelivered;

    int server_version = 0;  // until MSG_EXTPACKETS
    int worker_version = 0;
    int version() const { return std::min(server_version, worker_version); }

    DatabaseAccess access;
    std::string application;
    std::string host;
    int port = 0;

    bool is_open = true;               // false once it was closed, however long somebody still holds it
    std::unique_ptr<ServerLink> link;  // null: lost, but the handle is kept
    std::function<void(const Packet& reply)> call;  // of the one that waits
    std::deque<RowsUnderWay> rows;                  // the outermost callback's first

    bool is_remote() const { return !(mode & (DB_SYNC_THREAD | DB_ASYNC_THREAD)); }
    // Once the application has heard of the end of its connection, its number is free.
    bool closes_itself() const { return is_remote() && !(flags & DB_KEEP_HANDLE); }
};

// ---- errors ---------------------------------------------------------------------------------------------

int fail(int code, const char* format, ...) __attribute__((format(printf, 2, 3)));  // -1
int fail(Handle& handle, int code, const char* format, ...) __attribute__((format(printf, 3, 4)));

// ---- handles --------------------------------------------------------------------------------------------

enum Modes : int {
    any_mode = 0x1F,
    asynchronous = DB_ASYNC | DB_ASYNC_THREAD,
    synchronous = DB_SYNC_REMOTE | DB_SYNC_THREAD,
    remote_asynchronous = DB_ASYNC,
    remote_synchronous = DB_SYNC_REMOTE,
};
// Null, and an error, unless the handle is open in one of the modes and its server is new enough.
HandleOwner find_handle(int number, int modes, int least_version = 0);
HandleOwner find_handle_of_socket(int socket);
std::vector<HandleOwner> open_handles();
void close_handle(Handle& handle);
void end_connection(Handle& handle);  // and a handle with it that closes itself

DatabaseServer* own_server();  // null unless DInitTarnwickThread was called

// ---- requests -------------------------------------------------------------------------------------------

// The message of a call, which points to the call's arguments.
struct Request {
    int message;
    Attributes attributes;
    int least_version = 0;
};

// Never below 1, which callers take for a failure.
constexpr int id_after(int last) {
    return last % INT_MAX + 1;
}
int new_request_id();

// Where a request may be absent, its call has found that nothing can be asked, and fails.
int ask(int handle, const Request& request);  // gives the request's id
int ask(int handle, const std::optional<Request>& request);
int ask_as(int handle, int id, const Request& request);  // under the caller's
int ask_and_wait(int handle, SyncQueryResult* result, const std::optional<Request>& request,
                 int modes = synchronous);
int send(Handle& handle, const Request& request, int id = -1);  // -1: without one

Request open_database(const char* user, const char* password, const char* database, const char* server,
                      const TKVList* access_point);

// ---- replies --------------------------------------------------------------------------------------------

// To the call that waits for it, else to the application's callback; later, while another call waits.
void receive(const HandleOwner& handle, const Packet& reply);
void end_delay(bool is_dropped);  // no poll will tell what still waits
void dispatch(const HandleOwner& handle, const Packet& reply);
void dispatch_own_event(const HandleOwner& handle, int message);  // MSG_REGISTERED or MSG_DISCONNECTED

}  // namespace quorvane
