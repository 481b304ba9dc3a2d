// Plays Stavik on the local host, for tests and for trying out: takes the registrations of applications,
// passes on what they tell, and asks them. It runs in the connection library of the thread that makes it.
#pragma once

#include <functional>
#include <set>
#include <string_view>

#include "connection/connlib.h"
#include "foundation/messages/GCMessage.h"
#include "peers/agent_message.h"

// Holds its servers and the connections they accept in one set, open_, so that the destructor can
// close whatever is left. The library reports through the static on_event, which gets back to the
// object by the cookie, so the object must stay at its address while handles are open.
class StandInAgent {
public:
    explicit StandInAgent(int port = 0) {  // 0: any free one
        open(CONN_PROTO_SIMPLE, port);
        // Asks back which port was given, as the caller may have passed 0; the UDP server then
        // opens under the same number.
        ConnIoCtl(*open_.begin(), PORT_GET_SOCKPORT, &port_, sizeof port_);
        open(CONN_PROTO_UDP, port_);
    }
    ~StandInAgent() {
        for (CONN_HANDLE* handle : open_) ConnClose(handle, 0);
    }
    // A copy would close the same handles a second time, and the cookies would still point to the
    // first object.
    StandInAgent(const StandInAgent&) = delete;
    StandInAgent& operator=(const StandInAgent&) = delete;

    int port() const { return port_; }

    // The message belongs to on_event and is gone once the call returns, so a listener copies what
    // it wants to keep.
    std::function<void(CONN_HANDLE* application, const message* told)> on_message;  // nothing: it has left
    std::function<void(std::string_view records)> on_heartbeats;

    // Gives the number that the answer will carry.
    int ask(CONN_HANDLE* application, TSVKMessage request, int run_mode = 0) {
        GCMessage question(request, nullptr, 0);
        if (request == SVK_SET_RUN_MODE) question.add_int_attrib(SVKATTR_RUN_MODE, run_mode);
        // Counted up before use, so the first question carries 1; the count is shared by the
        // connections, not kept for each.
        question.add_int_attrib(SVKATTR_NUMBER, ++number_);
        ConnWrite(application, question.get_buffer(), question.get_size(), nullptr);
        return number_;
    }

private:
    void open(int protocol, int port) {
        CONN_ADDRESS at;
        ConnInitHostPortAddress(&at, "127.0.0.1", port);
        CONN_CREATE how{};
        how.protoid = protocol;
        how.cookie = this;
        CONN_HANDLE* handle;
        if (ConnCreateServer(&how, on_event, &at, 0, &handle) == CONN_SUCCESS) open_.insert(handle);
    }

    static int on_event(CONN_EVENT* event) {
        auto& agent = *static_cast<StandInAgent*>(event->cookie);
        switch (event->event) {
            case CONN_EVENT_ACCEPTED:
                agent.open_.insert(event->handle);
                break;
            case CONN_EVENT_REQUEST:
                // One event may stand for several packets, so the queue is read until it gives
                // none. What can't be unpacked is passed over.
                while (const RequestOwner packet =
                           next_request(static_cast<conn_queue*>(const_cast<void*>(event->data)))) {
                    const MessageOwner told(msg_unpack0(packet->req_data, size_t(packet->req_length)));
                    if (told && agent.on_message) agent.on_message(event->handle, told.get());
                }
                break;
            case CONN_EVENT_INPUT:
                if (agent.on_heartbeats)
                    agent.on_heartbeats({static_cast<const char*>(event->data), size_t(event->size)});
                break;
            case CONN_EVENT_EXCEPTION:
                // Leaves the set before it is closed, or the destructor would close it again. The
                // listener hears of it last and gets a handle that is closed already, good as a
                // key for looking up but not for writing.
                agent.open_.erase(event->handle);
                ConnClose(event->handle, 0);
                if (agent.on_message) agent.on_message(event->handle, nullptr);
                break;
            default:
                break;
        }
        return 0;
    }

    std::set<CONN_HANDLE*> open_;
    int port_ = 0;
    int number_ = 0;
};
