#include "standins/configuration_service/service.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <random>

#include "configuration/cfgdesc.h"
#include "configuration/codec/cfgpackutil.h"
#include "connection/connlib.h"
#include "connection/properties.h"
#include "foundation/containers/support_list.h"
#include "foundation/files/whole_file.h"
#include "foundation/text/heap_strings.h"
#include "standins/configuration_service/kept_changes.h"
#include "standins/configuration_service/objects.h"

using quorvane::read_whole_file;

namespace {

constexpr size_t most_sessions = 1000;
constexpr int most_unread = 50'000'000;  // bytes that wait for a client

std::string text_of(const char* text) {
    return text ? text : "";
}

std::string protocol_text(int protocol) {
    return cfg_connection_manager::get_protocol_str(protocol);
}

std::string cant_be_read() {
    return std::string("can't be read: ") + std::strerror(errno);
}

}  // namespace

// ---- Start and end

std::optional<Description> Service::read_file() const {
    std::vector<std::string> wrong;
    Description description;
    if (const std::optional<std::string> text = read_whole_file(file_))
        description = read_description(*text, wrong);
    else
        wrong.push_back(cant_be_read());
    if (wrong.empty() && !description.find(CFGApplication, dbid_))
        wrong.push_back("no [application " + std::to_string(dbid_) + "], which is to be the service itself");
    const auto tells_wrong = [&wrong](const std::string& file) {
        for (const std::string& line : wrong) printf("%s: %s\n", file.c_str(), line.c_str());
        return !wrong.empty();
    };
    if (tells_wrong(file_)) return {};

    std::vector<std::string> notes;
    if (const std::optional<std::string> changes = read_changes())
        apply_changes(*changes, description, wrong, notes);
    else
        wrong.push_back(cant_be_read());
    if (tells_wrong(changes_file())) return {};
    for (const std::string& note : notes)
        printf("%s differs from %s: %s\n", changes_file().c_str(), file_.c_str(), note.c_str());
    return description;
}

bool Service::start(conn_new_handler_t on_accepted, conn_exception_handler_t on_lost) {
    std::optional<Description> description = read_file();
    if (!description) return false;
    served_ = std::move(*description);
    for (const ServedObject& object : served_.objects)
        printf("%s %lu %s\n", object.record().name, object.dbid,
               field_text(object.record(), object.item.get(), 89).value_or("").c_str());
    if (!getenv("VTRX_CFG_KEY")) aes_crypter = cfg_aes_crypter(served_.key.c_str());
    if (!aes_crypter.has_key()) printf("no key: passwords can't be read or sent encrypted\n");
    if (!listen(on_accepted, on_lost)) return false;
    check_security();
    store_port();
    printf("\"kill -HUP %d\" makes it read %s again\n", getpid(), file_.c_str());
    printf("listening on %d\n", *port_);
    return true;
}

bool Service::listen(conn_new_handler_t on_accepted, conn_exception_handler_t on_lost) {
    if (!port_) {
        const ZuvIzaver* own = application(dbid_)->serverInfo;
        port_ = own && own->port ? std::atoi(own->port) : 0;
        if (*port_ == 0) {
            printf("application %lu has no port in serverInfo#port\n", dbid_);
            return false;
        }
    }
    const XKVListOwner parameters = connection_parameters(*port_);
    starts_with_tls_ = std::string_view(conn_cfg_get_transport_option(parameters.get(), "tls", "")) == "1";
    const int server = conn_new_server(0, parameters.get(), on_accepted, on_lost, &queue_);
    if (server >= 0 && conn_get_sock_name(server, &*port_) == 0) return true;
    printf("can't listen on port %d; another program may have it%s\n", *port_,
           starts_with_tls_ ? ", or [transport] may be wrong" : "");
    return false;
}

// Clients that have to change to TLS only see that the connection ends. A server of TLS needs the same as
// they do.
void Service::check_security() {
    if (!served_.secure || starts_with_tls_) return;
    const XKVListOwner parameters = connection_parameters(0);
    XKVList* const transport = XKVListGetListValue(parameters.get(), "transport");
    XKVListDeletePair(transport, "tls");
    XKVListAddString(transport, "tls", "1");
    const auto nothing = [](int) {};
    const int trial = conn_new_server(0, parameters.get(), nothing, nothing, &queue_);
    if (trial >= 0)
        conn_close(trial);
    else
        printf("secure=1 shuts out every client: it needs certificate and certificate-key in [transport]\n");
}

XKVListOwner Service::connection_parameters(int port) const {
    XKVListOwner parameters(XKVListCreate());
    conn_cfg_add_inet_socket(parameters.get(), port, SOMAXCONN);
    XKVListAddString(parameters.get(), "name", "configuration_service");
    XKVList* const transport = XKVListDup(served_.transport.get());
    XKVListDeletePair(transport, "address");
    XKVListAddString(transport, "address", "127.0.0.1");  // everybody knows the example's password
    XKVListAddListPtr(parameters.get(), "transport", transport);
    return parameters;
}

CfgApplication* Service::application(unsigned long dbid) {
    const ServedObject* object = served_.find(CFGApplication, dbid);
    return object ? static_cast<CfgApplication*>(object->item.get()) : nullptr;
}

void Service::store_port() {
    CfgApplication* const self = application(dbid_);
    const std::string port = std::to_string(*port_);
    if (!self->serverInfo) self->serverInfo = static_cast<ZuvIzaver*>(ConfAllocStruct(1026, 1));
    StringReplace(&self->serverInfo->port, port.c_str());
    for (PNODE node = self->portInfos ? self->portInfos->pNodeHead : nullptr; node; node = node->pNodeNext)
        if (auto* info = static_cast<CfgPortInfo*>(node->pObject); text_of(info->id) == "default")
            StringReplace(&info->port, port.c_str());
}

unsigned long Service::partner() {
    if (const unsigned long backup = application(dbid_)->serverInfo->backupServerDBID) return backup;
    for (const ServedObject& object : served_.objects) {
        const CfgApplication* other = object.type == CFGApplication ? application(object.dbid) : nullptr;
        if (other && other->serverInfo && other->serverInfo->backupServerDBID == dbid_) return object.dbid;
    }
    return 0;
}

void Service::stop() {
    while (!clients_.empty()) disconnect(clients_.begin()->second);
    for (int round = 0; round < 20 && conn_output_queue_total_length() > 0; round++)
        conn_multi_scan(nullptr, 50, CONN_POLL_ALL);
}

// ---- Messages

const Service::Served Service::served_messages[] = {
    {MSGCFG_GETSERVERPROTOCOL, &Service::negotiate, false},
    {MSGCFG_CLIENTREGISTER, &Service::register_client, false},
    {MSGCFG_RESTORESESSION, &Service::restore_session, false},
    {MSGCFG_GETSCHEMAINFO, &Service::describe},
    {MSGCFG_REGISTEROBJECTTYPE, &Service::subscribe},
    {MSGCFG_GETOBJECTINFO, &Service::read_objects},
    {MSGCFG_CHANGEOBJECT, &Service::change_object},
    {MSGCFG_GETUPDATEPACKAGES, &Service::list_packages},
    {MSGCFG_GETHISTORYLOG, &Service::replay_changes},
};

cfg_message Service::answer_to(const cfg_message& request, int message) {
    cfg_message answer(message);
    answer.set_int(IATRCFG_REQUESTID, request.get_int(IATRCFG_REQUESTID));
    return answer;
}

void Service::send(const Client& client, const cfg_message& message) {
    std::string bytes = message.encode();
    conn_write(client.fd, reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
}

void Service::answer() {
    while (const RequestOwner message = next_request(&queue_))
        receive(message->req_socket, message->req_data, message->req_length);
    for (auto next = clients_.begin(); next != clients_.end();) {
        const int fd = (next++)->first;
        if (conn_output_queue_length(fd) <= most_unread) continue;
        printf("client %d: reads nothing; closed\n", fd);
        drop_client(fd);
    }
}

void Service::receive(int fd, const void* data, int size) {
    const auto client = clients_.find(fd);
    if (client == clients_.end()) return;
    cfg_message request;
    if (!cfg_message::decode(data, static_cast<size_t>(size), request)) {
        printf("client %d: %d bytes that are no message; closed\n", fd, size);
        return drop_client(fd);
    }
    printf("client %d: %s (%d), %d bytes\n", fd, request.name(), request.id(), size);
    const unsigned long error = dispatch(client->second, request);
    if (!error) return;
    const cfglib_error* known = cfg_lib_manager::instance()->get_schema_manager()->get_error(error & 0xFF);
    printf("client %d: refused with %lu, %s\n", fd, error, known ? known->name.CStr() : "an unknown error");
    cfg_message refusal = answer_to(request, MSGCFG_ERROR);
    refusal.set_int(IATRCFG_ERRORCODE, static_cast<int>(error));
    if (known) refusal.set_string(SATRCFG_DESCRIPTION, known->description.CStr());
    send(client->second, refusal);
}

unsigned long Service::dispatch(Client& client, const cfg_message& request) {
    if (const auto refused = served_.refused.find(request.id()); refused != served_.refused.end())
        return refused->second;
    for (const Served& served : served_messages) {
        if (served.message != request.id()) continue;
        if (served.needs_session && !client.session) return CFGAccessDenied;
        return (this->*served.answer)(client, request);
    }
    return CFGUnknownMessage;
}

// ---- Sessions

unsigned long Service::negotiate(Client& client, const cfg_message& request) {
    const int latest = cfg_connection_manager::get_protocol_id(request.get_string(SATRCFG_PROTOCOLEX));
    if (!latest) return CFGWrongProtocol;
    const bool upgrades = served_.secure && !client.is_protected;
    if (upgrades && !request.get_int(IATRCFG_SECURELIBRARY)) return CFGUnsecureConnectionDenied;

    cfg_message answer = answer_to(request, MSGCFG_SERVERPROTOCOL);
    answer.set_string(SATRCFG_PROTOCOL, protocol_text(std::min(latest, served_.protocol)));
    answer.set_int(IATRCFG_SERVERENCODING, served_.encoding ? CFGUTF8Encoding : CFGLocalEncoding);
    if (!upgrades) {
        send(client, answer);
        return CFGNoError;
    }
    answer.set_string(SATRCFG_SECURITYPARAMS, "tls=1");
    const std::string bytes = answer.encode();
    client.is_protected = true;
    if (conn_upgrade_security(client.fd, connection_parameters(*port_).get(), 1, bytes.data(),
                              static_cast<int>(bytes.size())) != 0) {
        printf("client %d: TLS can't start; closed\n", client.fd);
        drop_client(client.fd);
    }
    return CFGNoError;
}

unsigned long Service::check_login(Client& client, const cfg_message& request) {
    if (served_.secure && !client.is_protected) return CFGUnsecureConnectionDenied;
    const int protocol = cfg_connection_manager::get_protocol_id(request.get_string(SATRCFG_PROTOCOL));
    if (!protocol) return CFGWrongProtocol;
    client.protocol = std::min(protocol, served_.protocol);

    const std::string name = text_of(request.get_string(SATRCFG_APPNAME));
    const auto is_client = [&](const ServedObject& object) {
        const auto* application = static_cast<const CfgApplication*>(object.item.get());
        return object.type == CFGApplication && text_of(application->name) == name &&
               application->type == request.get_int(IATRCFG_APPTYPE);
    };
    if (std::none_of(served_.objects.begin(), served_.objects.end(), is_client))
        return cfg_error(CFGAppSecurityViolation, CFGApplication, 89);

    if (!request.has(SATRCFG_USERNAME)) return CFGNoError;
    const auto user = served_.users.find(request.get_string(SATRCFG_USERNAME));
    std::string password;
    const bool is_read =
        quorvane::unpack_password(text_of(request.get_string(SATRCFG_USERPASS)), protocol, password);
    return is_read && user != served_.users.end() && user->second == password ? CFGNoError
                                                                              : CFGLoginIncorrect;
}

unsigned long Service::register_client(Client& client, const cfg_message& request) {
    // Before the log-in, whose texts could not be read.
    if (served_.encoding == 2 && request.get_int(IATRCFG_CLIENTENCODING) != CFGUTF8Encoding)
        return CFGUnsupportedEncoding;
    if (const unsigned long error = check_login(client, request)) return error;

    static std::random_device random;
    const auto is_taken = [this](int number) {
        return number == 0 || std::any_of(sessions_.begin(), sessions_.end(),
                                          [=](const Session& each) { return each.number == number; });
    };
    int number = 0;
    while (is_taken(number)) number = static_cast<int>(random() & 0x7FFFFFFF);
    begin_session(client,
                  sessions_.emplace_back(Session{number, text_of(request.get_string(SATRCFG_APPNAME)),
                                                 text_of(request.get_string(SATRCFG_USERNAME))}),
                  request);

    const auto oldest =
        std::find_if(sessions_.begin(), sessions_.end(), [](const Session& each) { return each.fd < 0; });
    if (sessions_.size() > most_sessions && oldest != sessions_.end()) sessions_.erase(oldest);
    return CFGNoError;
}

unsigned long Service::restore_session(Client& client, const cfg_message& request) {
    if (const unsigned long error = check_login(client, request)) return error;
    const auto session = std::find_if(sessions_.begin(), sessions_.end(), [&](const Session& each) {
        return each.number == request.get_int(IATRCFG_SESSIONNUMBER) &&
               each.application == text_of(request.get_string(SATRCFG_APPNAME)) &&
               each.user == text_of(request.get_string(SATRCFG_USERNAME));
    });
    if (session == sessions_.end()) return CFGHistoryLogExpired;
    if (const auto old = clients_.find(session->fd); old != clients_.end() && &old->second != &client)
        disconnect(old->second);
    session->is_behind = true;
    begin_session(client, *session, request);
    return CFGNoError;
}

void Service::begin_session(Client& client, Session& session, const cfg_message& request) {
    if (client.session) client.session->fd = -1;
    client.session = &session;
    session.fd = client.fd;
    printf("client %d: is %s\n", client.fd, session.application.c_str());

    cfg_message answer = answer_to(request, MSGCFG_CLIENTREGISTERED);
    answer.set_int(IATRCFG_SESSIONNUMBER, session.number);
    answer.set_string(SATRCFG_PROTOCOL, protocol_text(client.protocol));
    answer.set_string(SATRCFG_PROTOCOLEX, protocol_text(served_.protocol));
    answer.set_int(IATRCFG_KESTRINDBID, static_cast<int>(dbid_));
    if (const unsigned long other = partner())
        answer.set_int(IATRCFG_BACKUPKESTRINDBID, static_cast<int>(other));
    answer.set_int(IATRCFG_UNSOLEVENTNUM, last_change_);
    answer.set_string(SATRCFG_SCHEMAVERSION, served_.schema);
    answer.set_string(SATRCFG_LOCALEVERSION, served_.locale);
    answer.set_int(IATRCFG_SERVERENCODING, served_.encoding ? CFGUTF8Encoding : CFGLocalEncoding);
    send(client, answer);
}

void Service::add_client(int fd) {
    clients_.emplace(fd, Client{fd, starts_with_tls_});
    printf("client %d: connected\n", fd);
}

void Service::drop_client(int fd) {
    if (const auto client = clients_.find(fd); client != clients_.end()) {
        if (client->second.session) client->second.session->fd = -1;
        clients_.erase(client);
        printf("client %d: gone\n", fd);
    }
    conn_close(fd);
}

void Service::disconnect(const Client& client) {
    cfg_message goodbye(MSGCFG_DISCONNECTED);
    goodbye.set_int(IATRCFG_REQUESTID, 0);
    goodbye.set_int(IATRCFG_ERRORCODE, CFGForcedDisconnect);
    goodbye.set_int(IATRCFG_UNSOLEVENTNUM, last_change_);
    send(client, goodbye);
    conn_close_ex(client.fd, 2);
    if (client.session) client.session->fd = -1;
    clients_.erase(client.fd);
}
