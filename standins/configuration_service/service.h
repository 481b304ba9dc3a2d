// A stand-in for Kestrin, the configuration service: serves the objects of a file to its clients, and tells
// them what changes. One thread does it all.
#pragma once

#include <ctime>
#include <deque>
#include <list>
#include <map>
#include <optional>
#include <string>

#include "configuration/cfgreq.h"
#include "connection/sockets.h"
#include "standins/configuration_service/description.h"

class Service {
public:
    // The application with this DBID is the service itself. Its port can be replaced; 0 takes a free one.
    Service(std::string file, unsigned long dbid, std::optional<int> port)
        : file_(std::move(file)), dbid_(dbid), port_(port) {}
    ~Service() { conn_free_queue(&queue_); }

    // Reads the file and listens; prints what it serves, or what is wrong. The handlers are to call
    // add_client and drop_client.
    bool start(conn_new_handler_t on_accepted, conn_exception_handler_t on_lost);
    void answer();  // whatever has arrived
    void reload();  // the file: its changes go to the subscribers; a wrong one changes nothing
    void stop();    // says goodbye to the clients

    void add_client(int fd);
    void drop_client(int fd);

private:
    // A session outlives its connection, so that a client can come back to it.
    struct Session {
        int number;
        std::string application, user;
        std::map<int, int> subscriptions{};  // object types, each with the last change before it
        int fd = -1;                         // its connection, while it has one
        bool is_behind = false;  // it will ask for what it has missed, and gets the rest with that
    };
    struct Client {
        int fd;
        bool is_protected;  // by TLS
        int protocol = 0;
        Session* session = nullptr;  // none: not registered
    };
    struct Change {
        enum Kind { added, changed, deleted } kind;
        int type;
        unsigned long dbid;
        quorvane::Item item{};  // the new object, or the delta
        int number = 0;
        time_t time = 0;
    };

    // What answers a message. An error word goes back in place of the answer.
    using Answer = unsigned long (Service::*)(Client& client, const cfg_message& request);
    struct Served {
        int message;
        Answer answer;
        bool needs_session = true;
    };
    static const Served served_messages[];
    unsigned long dispatch(Client& client, const cfg_message& request);
    void receive(int fd, const void* data, int size);
    static cfg_message answer_to(const cfg_message& request, int message);
    static void send(const Client& client, const cfg_message& message);

    // service.cpp
    unsigned long negotiate(Client& client, const cfg_message& request);
    unsigned long register_client(Client& client, const cfg_message& request);
    unsigned long restore_session(Client& client, const cfg_message& request);
    unsigned long check_login(Client& client, const cfg_message& request);
    void begin_session(Client& client, Session& session, const cfg_message& request);
    void disconnect(const Client& client);  // says goodbye

    // reading.cpp
    unsigned long describe(Client& client, const cfg_message& request);
    unsigned long read_objects(Client& client, const cfg_message& request);
    unsigned long list_packages(Client& client, const cfg_message& request);

    // changes.cpp
    unsigned long subscribe(Client& client, const cfg_message& request);
    unsigned long change_object(Client& client, const cfg_message& request);
    unsigned long replay_changes(Client& client, const cfg_message& request);
    void publish(Change change, const Client* author = nullptr);
    bool tell(const Client& client, const Change& change, int request = 0, bool is_missed = false) const;
    bool keep(const ServedObject& object, const quorvane::Item& after) const;  // over a restart

    std::optional<Description> read_file() const;
    std::string changes_file() const { return file_ + "." + std::to_string(dbid_) + ".changes"; }
    std::optional<std::string> read_changes() const;  // "" without such a file
    bool listen(conn_new_handler_t on_accepted, conn_exception_handler_t on_lost);
    XKVListOwner connection_parameters(int port) const;
    void check_security();  // says when nobody can log in
    CfgApplication* application(unsigned long dbid);
    void store_port();        // the one on which we listen, in our own object
    unsigned long partner();  // the other service of a pair

    std::string file_;
    unsigned long dbid_;
    std::optional<int> port_;
    bool starts_with_tls_ = false;

    Description served_;
    conn_queue queue_{};
    std::map<int, Client> clients_;  // by connection
    std::list<Session> sessions_;    // the oldest first
    std::deque<Change> changes_;     // the last ones
    int last_change_ = 0;
};
