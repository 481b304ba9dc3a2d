// Plays a Tarnwick on the local host, for tests and for trying out: sessions with database workers, behind a
// port. It runs on the loop of the thread that makes it.
#pragma once

#include <map>

#include "database/server/session.h"

class StandInTarnwick final : quorvane::ConnectionUser {
public:
    explicit StandInTarnwick(int port = 0) : server(*quorvane::Loop::current(), nullptr) {  // 0: any free one
        CONN_ADDRESS at;
        ConnInitHostPortAddress(&at, "127.0.0.1", port);
        CONN_CREATE how{};
        how.protoid = CONN_PROTO_SIMPLE;
        how.cookie = static_cast<quorvane::ConnectionUser*>(this);
        if (ConnCreateServer(&how, quorvane::on_connection_event, &at, 0, &port_) == CONN_SUCCESS)
            ConnIoCtl(port_, PORT_GET_SOCKPORT, &port_number_, sizeof port_number_);
    }
    ~StandInTarnwick() {
        for (const auto& [client, session] : sessions_) ConnClose(client, 0);
        sessions_.clear();
        ConnClose(port_, 0);
    }

    int port() const { return port_number_; }

    quorvane::DatabaseServer server;  // its options name the worker programs

private:
    void on_event(const CONN_EVENT& event) override {
        CONN_HANDLE* client = event.handle;
        if (event.event == CONN_EVENT_ACCEPTED) sessions_[client] = nullptr;
        if (event.event == CONN_EVENT_EXCEPTION && client != port_) {
            sessions_.erase(client);
            ConnClose(client, 0);
        }
        if (event.event != CONN_EVENT_REQUEST) return;
        while (const RequestOwner next =
                   next_request(static_cast<conn_queue*>(const_cast<void*>(event.data))))
            received(client, quorvane::Packet(next->req_data, size_t(next->req_length)));
    }

    void received(CONN_HANDLE* client, const quorvane::Packet& request) {
        std::shared_ptr<quorvane::Session>& session = sessions_[client];
        if (request.id() == MSG_REGISTER && request.text(SATR_PROTOCOL) == database_protocol_name) {
            GCMessage versions(MSG_EXTPACKETS, nullptr, 0);
            versions.add_int_attrib(IATR_REQUESTID, 0);
            versions.add_int_attrib(IATR_PROTOCOL_VERSION, database_protocol_version);
            ConnWrite(client, versions.get_buffer(), versions.get_size(), nullptr);
        }
        if (request.id() == MSG_STARTCLIENT && !session) {
            quorvane::DatabaseAccess access;
            access.type = request.integer(IATR_PROCESS);
            session = std::make_shared<quorvane::Session>(
                server, access, request.integer(IATR_LIMIT),
                [client](const quorvane::Packet& reply) {
                    ConnWrite(client, reply.data(), reply.size(), nullptr);
                },
                quorvane::Session::with_request_id);
        }
        if (!session || session->ask(request.data(), request.size()) || request.id() == MSG_NOOP) return;
        GCMessage lost(MSG_CONNLOST, nullptr, 0);  // the session is over
        lost.add_int_attrib(IATR_REQUESTID, request.request());
        lost.add_int_attrib(IATR_ERRORCODE, database_error::notConnected);
        ConnWrite(client, lost.get_buffer(), lost.get_size(), nullptr);
    }

    CONN_HANDLE* port_ = nullptr;
    int port_number_ = 0;
    std::map<CONN_HANDLE*, std::shared_ptr<quorvane::Session>> sessions_;  // null until workers are asked for
};
