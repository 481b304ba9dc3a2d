// For tests: Kestrin as far as its clients need it, on a thread of its own. It serves one client at a time,
// from a few objects that the test puts in. It doesn't answer keep-alive packets.
#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "configuration/cfgdesc.h"
#include "configuration/cfgreq.h"
#include "configuration/codec/cfgpackutil.h"
#include "configuration/items/testing.h"

using namespace quorvane;

class ScriptedKestrin {
public:
    ScriptedKestrin() {
        listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        if (bind(listener_, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(listener_, 5) != 0)
            abort();
        getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
        port = std::to_string(ntohs(address.sin_port));
        thread_ = std::thread([this] { serve(); });
    }
    ~ScriptedKestrin() {
        is_ending_ = true;
        shutdown(listener_, SHUT_RDWR);
        cut();
        thread_.join();
        close(listener_);
    }

    std::string port;

    // To be set before the client connects.
    bool is_tagged = false;
    int protocol = 380;
    int session = 77;                             // the one that it knows, and gives
    int backup = 0;                               // the DBID of the backup's application
    std::map<std::pair<int, int>, Item> objects;  // by type and DBID
    std::vector<cfg_message> history;             // what a client missed
    std::map<int, unsigned long> refusals;        // error words by message id
    // What came, by name; to be read when the client has its answer.
    std::vector<std::string> requests;
    std::string user, password;

    // Runs before each answer; when it says false there is none.
    void before_answers(std::function<bool(const cfg_message&)> function = {}) {
        const std::lock_guard guard(answering_);
        before_ = std::move(function);
    }

    void send(const cfg_message& message) { send_bytes(message.encode()); }
    void send_bytes(const std::string& bytes) {
        const std::lock_guard guard(lock_);
        const uint32_t length = htonl(static_cast<uint32_t>(bytes.size()));
        const std::string framed = std::string(reinterpret_cast<const char*>(&length), 4) + bytes;
        if (client_ >= 0) ::send(client_, framed.data(), framed.size(), MSG_NOSIGNAL);
    }
    void cut() {
        const std::lock_guard guard(lock_);
        if (client_ >= 0) shutdown(client_, SHUT_RDWR);
    }

    // The change of an object as its subscribers hear of it.
    cfg_message change(int type, int event, const void* delta) const {
        cfg_message message(is_tagged ? MSGCFG_OBJECTCHANGED2 : MSGCFG_OBJECTCHANGED);
        message.set_int(IATRCFG_OBJECTTYPE, type);
        message.set_int(IATRCFG_UNSOLEVENTNUM, event);
        message.set_int(IATRCFG_TIMESTAMP, 1700000000);
        if (!pack_items(message, SATRCFG_OBJECT, protocol, {&delta, 1})) abort();
        return message;
    }

private:
    void serve() {
        for (int client; !is_ending_ && (client = accept(listener_, nullptr, nullptr)) >= 0;) {
            const int at_once = 1;
            setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &at_once, sizeof at_once);
            {
                const std::lock_guard guard(lock_);
                client_ = client;
            }
            while (read_message(client)) {
            }
            const std::lock_guard guard(lock_);
            client_ = -1;
            close(client);
        }
    }

    static bool take(int client, void* to, size_t size) {
        return !size || recv(client, to, size, MSG_WAITALL) == static_cast<ssize_t>(size);
    }

    bool read_message(int client) {
        uint32_t length;
        if (!take(client, &length, sizeof length)) return false;
        if (memcmp(&length, "p2", 2) == 0) {
            char rest[2];
            return take(client, rest, sizeof rest);
        }
        std::string bytes(ntohl(length), '\0');
        cfg_message request;
        if (!take(client, bytes.data(), bytes.size()) ||
            !cfg_message::decode(bytes.data(), bytes.size(), request))
            return false;
        const std::lock_guard guard(answering_);
        requests.push_back(request.name());
        request_ = request.get_int(IATRCFG_REQUESTID);
        if (before_ && !before_(request)) return true;
        const auto refusal = refusals.find(request.id());
        if (refusal == refusals.end())
            answer(request);
        else
            refuse(refusal->second);
        return true;
    }

    void reply(cfg_message message) {
        message.set_int(IATRCFG_REQUESTID, request_);
        send(message);
    }
    void refuse(unsigned long error) {
        cfg_message message(MSGCFG_ERROR);
        message.set_int(IATRCFG_ERRORCODE, static_cast<int>(error));
        message.set_string(SATRCFG_DESCRIPTION, "no");
        reply(std::move(message));
    }

    void answer(const cfg_message& request) {
        const std::string protocol_text = cfg_connection_manager::get_protocol_str(protocol);
        const int type = request.get_int(IATRCFG_OBJECTTYPE);
        switch (request.id()) {
            case MSGCFG_GETSERVERPROTOCOL: {
                cfg_message message(MSGCFG_SERVERPROTOCOL);
                message.set_string(SATRCFG_PROTOCOL, protocol_text);
                return reply(std::move(message));
            }
            case MSGCFG_RESTORESESSION:
                if (request.get_int(IATRCFG_SESSIONNUMBER) != session) return refuse(CFGHistoryLogExpired);
                [[fallthrough]];
            case MSGCFG_CLIENTREGISTER: {
                if (request.has(SATRCFG_USERNAME)) user = request.get_string(SATRCFG_USERNAME);
                if (request.has(SATRCFG_USERPASS)) password = request.get_string(SATRCFG_USERPASS);
                cfg_message message(MSGCFG_CLIENTREGISTERED);
                message.set_int(IATRCFG_SESSIONNUMBER, session);
                message.set_string(SATRCFG_PROTOCOL, protocol_text);
                message.set_int(IATRCFG_KESTRINDBID, 100);
                if (backup) message.set_int(IATRCFG_BACKUPKESTRINDBID, backup);
                message.set_int(IATRCFG_UNSOLEVENTNUM, 10);
                message.set_string(SATRCFG_SCHEMAVERSION, "8.5.0");
                message.set_string(SATRCFG_LOCALEVERSION, "8.5.1");
                message.set_int(IATRCFG_SERVERENCODING, CFGUTF8Encoding);
                return reply(std::move(message));
            }
            case MSGCFG_GETSCHEMAINFO: {
                cfg_server_schema server;
                server.server_version->szVersion = StringCreate("8.5.1.0");
                cfg_old_packer packer(1024);
                packer.set_protocol_id(static_cast<unsigned long>(protocol));
                cfg_dictionary().pack(packer, protocol, &server, -1);
                cfg_message message(MSGCFG_SCHEMAINFO);
                message.set_string(SATRCFG_SCHEMAINFO, packer.str());
                return reply(std::move(message));
            }
            case MSGCFG_REGISTEROBJECTTYPE:
                return reply(of_type(MSGCFG_OBJECTTYPEREGISTERED, type));
            case MSGCFG_GETOBJECTINFO:
                return answer_objects(type, TKVListGetIntValue(request.get_list(BATRCFG_FILTER), "dbid"));
            case MSGCFG_CHANGEOBJECT:
                return reply(of_type(MSGCFG_OBJECTCHANGED, type));
            case MSGCFG_GETHISTORYLOG:
                for (const cfg_message& missed : history) send(missed);
                return reply(cfg_message(MSGCFG_ENDHISTORYLOG));
            default:
                return refuse(CFGUnknownMessage);
        }
    }

    static cfg_message of_type(int id, int type) {
        cfg_message message(id);
        message.set_int(IATRCFG_OBJECTTYPE, type);
        return message;
    }

    void answer_objects(int type, int dbid) {
        std::vector<const void*> found;
        for (const auto& [key, object] : objects)
            if (key.first == type && (!dbid || key.second == dbid)) found.push_back(object.get());
        for (size_t i = 0; i < found.size(); i += is_tagged ? found.size() : 1) {
            cfg_message message = of_type(is_tagged ? MSGCFG_OBJECTINFO2 : MSGCFG_OBJECTINFO, type);
            if (!pack_items(message, SATRCFG_OBJECT, protocol, {&found[i], is_tagged ? found.size() : 1}))
                abort();
            reply(std::move(message));
        }
        reply(of_type(MSGCFG_ENDOBJECTSLIST, type));
    }

    int listener_;
    std::thread thread_;
    std::atomic<bool> is_ending_{false};
    std::mutex answering_;
    std::function<bool(const cfg_message&)> before_;
    std::mutex lock_;  // of the client's descriptor
    int client_ = -1;
    int request_ = 0;
};
