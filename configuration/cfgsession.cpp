/*
 * Runs the sessions with Kestrin, from connecting to handing events to the application. Opening a
 * session agrees on a protocol, registers, and reads the server's description; given a lost
 * session, it first tries to restore that one and to catch up on missed changes. Requests go out
 * through ask, which waits for the answer, or post, which doesn't. CfgSession::read passes what
 * arrives to take, which sorts it into the awaited answer, held changes, or notices. The notices
 * of all sessions wait in one list of CfgClient until deliver calls the dispatch functions.
 */
#include "configuration/cfgsession.h"

#include <fcntl.h>

#include <algorithm>
#include <cstdlib>

#include "configuration/cfglog.h"
#include "configuration/codec/cfgpack.h"
#include "configuration/codec/cfgpackschema.h"
#include "connection/connlib.h"
#include "connection/options.h"
#include "connection/properties.h"
#include "connection/thrown.h"
#include "foundation/text/text.h"
#include "foundation/threads/process_end.h"

using namespace quorvane;

namespace {

const cfg_connection_manager& settings() {
    return *cfg_lib_manager::instance()->get_connection_manager();
}

// The connection library calls this when a connection fails. What had already arrived is read
// first, since lose gives the link away. The events wait for the timer, so no dispatch function
// runs inside this callback.
int connection_failed(int fd) {
    CfgClient& client = CfgClient::instance();
    if (CfgSession* session = client.find_link(fd)) {
        session->read();
        session->lose();
        client.deliver_soon();
    }
    return 0;
}

// A parameter that may be a text or a number.
std::string text_of(XKVList* list, const char* key) {
    if (const char* text = XKVListGetStringValue(list, key)) return text;
    // A pair without a text is taken as a number, so 5000 becomes "5000"; without the pair the
    // result is empty.
    return XKVListGetPair(list, key) ? std::to_string(XKVListGetIntValue(list, key)) : "";
}

std::string login_text(XKVList* parameters, const char* key) {
    return text_of(XKVListGetListValue(parameters, "kestrin"), key);
}

void tell_unreadable(const cfg_message& message) {
    cfg_print_error("%s can't be read%s", message.name(),
                    aes_crypter.has_key() ? "" : "; there is no key for passwords in VTRX_CFG_KEY");
}

}  // namespace

// ---- A connection

CfgLink::CfgLink(XKVList* parameters) {
    // Its number is our handle, and 0 means none: a closed standard input must not lend it.
    if (fcntl(0, F_GETFD) < 0) open("/dev/null", O_RDWR);
    // The library keeps working with the address of queue, so a CfgLink must not move. Sessions
    // hold it by unique_ptr and hand on only the pointer.
    fd = conn_connect(0, parameters, nullptr, connection_failed, &queue);
    if (fd >= 0) conn_set_keep_alive(fd);
}

CfgLink::~CfgLink() {
    // The connection ends before the queue that it fills is freed.
    if (fd >= 0) conn_close(fd);
    conn_free_queue(&queue);
}

// ---- Opening

unsigned long CfgSession::open(XKVList* parameters, const CfgSession* lost) {
    // Both start as the given address; find_next_address changes the second one only when it
    // learns where the backup is.
    address = next_address = {text_of(parameters, "host"), text_of(parameters, "port")};
    login_name = login_text(parameters, "app-name");

    // The connection library prints its list, and must not know the password.
    const XKVListOwner list(XKVListDup(parameters));
    XKVListDeletePair(list.get(), "kestrin");
    // The port may have been given as a text, and goes to the library as a number.
    XKVListReplaceInt(list.get(), "port", std::atoi(address.port.c_str()));
    constexpr int connect_timeout = 5000;
    // "timeout" itself may be 0: its giver has a limit of his own.
    if (!XKVListGetPair(list.get(), "timeout") && conn_cfg_get_timeout(list.get()) <= 0)
        XKVListAddInt(list.get(), "timeout", connect_timeout);

    link_ = std::make_unique<CfgLink>(list.get());
    if (link_->fd < 0) {
        cfg_print_error("no connection to %s, port %s", address.host.c_str(), address.port.c_str());
        return ZUVIzaverNotFound;
    }
    handle = link_->fd;
    // The order matters: the protocol agreed here decides how register_client packs the password
    // and how read_description reads its answer.
    if (const unsigned long error = negotiate(list.get())) return error;
    if (const unsigned long error = register_client(parameters, lost)) return error;
    if (const unsigned long error = read_description()) return error;
    find_next_address();
    // find_next_address reports no failure, but the connection can get lost during its requests.
    return is_lost() ? CFGConnReadError : CFGNoError;
}

unsigned long CfgSession::negotiate(XKVList* parameters) {
    const std::string tls = conn_cfg_get_transport_option(parameters, "tls", "");
    // & binds tighter than &&: an upgrade is offered when the option isn't "1" and the lowest bit
    // of the capabilities is set.
    const bool can_upgrade = tls != "1" && conn_get_capabilites() & 1;

    cfg_message hello(MSGCFG_GETSERVERPROTOCOL);
    hello.set_int(IATRCFG_SECURELIBRARY, can_upgrade);
    hello.set_string(SATRCFG_APPNAME, login_name);
    hello.set_string(SATRCFG_PROTOCOLEX, cfg_connection_manager::get_protocol_str(CFGProtocolLatest));
    constexpr int limit = 10'000;  // a Kestrin that hangs lets its system accept connections
    const CfgAnswer answer = ask(std::move(hello), limit);
    if (answer.error) return answer.error;
    if (const unsigned long error = answer.last().get_word(IATRCFG_ERRORCODE)) return error;
    // A missing or unknown protocol text gives 0, which min keeps, and the session is refused
    // below.
    protocol =
        std::min<int>(CFGProtocolLatest,
                      cfg_connection_manager::get_protocol_id(answer.last().get_string(SATRCFG_PROTOCOL)));
    if (!protocol) return CFGWrongProtocol;
    encoding = answer.last().get_int(IATRCFG_SERVERENCODING);
    // Only a pointer to the list that open owns. It stays valid because the next send, that of the
    // registration, uses it up before open returns.
    if (can_upgrade && answer.last().has(SATRCFG_SECURITYPARAMS)) upgrade_ = parameters;
    return CFGNoError;
}

// Fills what restoring and registering have in common. Needs the protocol from negotiate, because
// the form of the password depends on it. Without a "user-name" pair neither name nor password is
// sent; a password that can't be packed stops the registration.
unsigned long CfgSession::fill_registration(XKVList* parameters, cfg_message& message) const {
    message.set_int(IATRCFG_APPTYPE, std::atoi(login_text(parameters, "app-type").c_str()));
    message.set_string(SATRCFG_APPNAME, login_name);
    if (XKVListGetPair(XKVListGetListValue(parameters, "kestrin"), "user-name")) {
        std::string password;
        if (!pack_password(login_text(parameters, "user-password"), protocol, password)) {
            cfg_print_error("a password can't be sent without the key in VTRX_CFG_KEY");
            return CFGObjectPackingError;
        }
        message.set_string(SATRCFG_USERNAME, login_text(parameters, "user-name"));
        message.set_string(SATRCFG_USERPASS, password);
    }
    message.set_string(SATRCFG_PROTOCOL, cfg_connection_manager::get_protocol_str(protocol));
    message.set_string(SATRCFG_PROTOCOLEX, cfg_connection_manager::get_protocol_str(CFGProtocolLatest));
    return CFGNoError;
}

unsigned long CfgSession::register_client(XKVList* parameters, const CfgSession* lost) {
    // Set before the first request, so that changes which arrive while the session is being
    // restored are held by take and not told too early.
    is_replaying_ = lost;
    CfgAnswer answer;
    if (lost) {
        cfg_message restore(MSGCFG_RESTORESESSION);
        if (const unsigned long error = fill_registration(parameters, restore)) return error;
        restore.set_int(IATRCFG_SESSIONNUMBER, lost->number_);
        answer = ask(std::move(restore));
    }
    // A refused restoration leads to a fresh registration on the same connection. When the
    // connection itself is gone, the error is returned instead.
    if (!lost || (answer.error && !is_lost())) {  // whatever Kestrin has against the old session
        lost = nullptr;
        cfg_message registration(MSGCFG_CLIENTREGISTER);
        if (const unsigned long error = fill_registration(parameters, registration)) return error;
        registration.set_int(IATRCFG_CLIENTENCODING, std::atoi(text_of(parameters, "encoding").c_str()));
        answer = ask(std::move(registration));
    }
    if (answer.error) return answer.error;

    const cfg_message& registered = answer.last();
    // The answer can lower the protocol but not raise it; without a usable text the negotiated one
    // stays.
    if (const int agreed = cfg_connection_manager::get_protocol_id(registered.get_string(SATRCFG_PROTOCOL)))
        protocol = std::min(protocol, agreed);
    if (registered.has(IATRCFG_SERVERENCODING)) encoding = registered.get_int(IATRCFG_SERVERENCODING);
    number_ = registered.get_int(IATRCFG_SESSIONNUMBER);
    dbid = registered.get_word(IATRCFG_KESTRINDBID);
    backup_dbid = registered.get_word(IATRCFG_BACKUPKESTRINDBID);
    schema_version = text(registered.get_string(SATRCFG_SCHEMAVERSION));
    locale_version = text(registered.get_string(SATRCFG_LOCALEVERSION));

    // Only the same session number means that Kestrin continues the old session. With another
    // number the count of changes starts from what this registration reports: if that is 40, a
    // held change 40 is dropped and 41 is told.
    if (lost && number_ == lost->number_) return replay_missed_changes(*lost);
    last_event_ = registered.get_int(IATRCFG_UNSOLEVENTNUM);
    end_replay();
    return CFGNoError;
}

unsigned long CfgSession::replay_missed_changes(const CfgSession& lost) {
    // Counting goes on where the lost session stopped, and the history is asked for from that
    // number.
    last_event_ = lost.last_event_;
    cfg_message request(MSGCFG_GETHISTORYLOG);
    request.set_int(IATRCFG_UNSOLEVENTNUM, last_event_);
    request.set_int(IATRCFG_SESSIONNUMBER, number_);
    const CfgAnswer answer = ask(std::move(request));
    // Must run even when the history was refused, or take would go on holding changes for good.
    end_replay();
    if (is_lost()) return answer.error;
    if (answer.error) return CFGNoError;  // then the session isn't restored, but it is there
    is_restored = true;
    // The application still has the objects it read through the lost session, so they count as
    // known here too.
    known_ = lost.known_;
    // Made here and not received; it is queued behind the changes that end_replay has just told.
    notify(cfg_message(MSGCFG_ENDHISTORYLOG));
    return CFGNoError;
}

// Kestrin may tell of a new change before it has told of all missed ones.
void CfgSession::end_replay() {
    is_replaying_ = false;
    // replayed_ is emptied before the first notice goes out. A change is told only when its number
    // is above last_event_, which rises with each one told, so a change already counted isn't told
    // twice.
    for (const auto& [event, message] : std::exchange(replayed_, {})) {
        if (event <= last_event_) continue;
        last_event_ = event;
        notify(message);
    }
}

unsigned long CfgSession::read_description() {
    const CfgAnswer answer = ask(cfg_message(MSGCFG_GETSCHEMAINFO));
    if (answer.error) return answer.error;
    const std::string info = text(answer.last().get_string(SATRCFG_SCHEMAINFO));
    cfg_old_packer packer(info.data(), info.size());
    packer.set_protocol_id(static_cast<unsigned long>(protocol));
    cfg_server_schema* description = &server;
    const bool is_read = unpack_server_schema(packer, description);
    // The locale isn't kept, whether the reading succeeded or not; the null keeps server from
    // pointing to what was deleted.
    delete std::exchange(server.locale, nullptr);
    if (is_read) return CFGNoError;
    cfg_print_error("the description of Kestrin can't be read");
    return CFGWrongProtocol;
}

// Where the backup is, or else where we are.
void CfgSession::find_next_address() {
    // Two reads lead to the address: the backup's application gives port and host DBID, and that
    // host gives the name. If either fails, next_address stays as it was.
    if (!backup_dbid) return;
    const Item application = read_object(CFGApplication, backup_dbid);
    const auto* backup = static_cast<const CfgApplication*>(application.get());
    if (!backup || !backup->serverInfo || !backup->serverInfo->port) return;
    const Item host = read_object(CFGHost, backup->serverInfo->hostDBID);
    const auto* machine = static_cast<const CfgHost*>(host.get());
    if (machine && machine->name) next_address = {machine->name, backup->serverInfo->port};
}

// Asks Kestrin on the first call and keeps the name. A failed read leaves it empty, so the next
// call asks again.
const std::string& CfgSession::name() {
    if (!name_.empty()) return name_;
    const Item application = read_object(CFGApplication, dbid);
    if (application) name_ = text(static_cast<const CfgApplication*>(application.get())->name);
    return name_;
}

// One that the connection can do without.
Item CfgSession::read_object(int type, unsigned long object_dbid) {
    // Every failure gives an empty Item. The request is marked as not needed, so five seconds of
    // silence cost only this answer and not the connection.
    const KVListOwner filter(TKVListCreate());
    TKVListAddInt(filter.get(), "dbid", static_cast<int>(object_dbid));
    cfg_message request(MSGCFG_GETOBJECTINFO);
    request.set_int(IATRCFG_OBJECTTYPE, type);
    request.set_list(BATRCFG_FILTER, filter.get());
    std::vector<CfgReadObject> objects;
    constexpr int limit = 5000;
    const CfgAnswer answer = ask(std::move(request), limit, false);
    if (answer.error || !take_objects(answer, type, objects) || objects.empty()) return {};
    return std::move(objects.front().object);
}

// ---- Requests

bool CfgSession::send(const cfg_message& message) {
    // No bytes means that the message couldn't be encoded, which counts as a failed send.
    std::string bytes = message.encode();
    if (bytes.empty()) return false;
    const int size = static_cast<int>(bytes.size());
    cfg_print_debug("connection %d: %s, request %d, %d bytes", handle, message.name(),
                    message.get_int(IATRCFG_REQUESTID), size);
    // The first message after an agreed upgrade travels with the upgrade call itself. The exchange
    // clears upgrade_, so later messages take the plain write.
    if (XKVList* const security = std::exchange(upgrade_, nullptr))
        return conn_upgrade_security(link_->fd, security, 0, bytes.data(), size) == 0;
    return conn_write(link_->fd, reinterpret_cast<unsigned char*>(bytes.data()), size) == 0;
}

int CfgSession::begin(cfg_message request, int limit, bool is_needed) {
    // 2147483647 is followed by 1 and not by 0, because take treats a message with request id 0 as
    // one that nobody asked for.
    last_request_ = last_request_ == INT_MAX ? 1 : last_request_ + 1;
    request.set_int(IATRCFG_REQUESTID, last_request_);
    if (is_lost()) return 0;
    // The shorter time counts: a setting of 30000 and a limit of 5000 give 5000 milliseconds.
    const std::chrono::milliseconds most(std::min(settings().get_request_timeout(), limit));
    // This entry is how take recognises an answer and its end, so a request that couldn't be sent
    // must not leave one behind.
    posted_[last_request_] = {completing_event(request.id()), most, Clock::now(), is_needed};
    if (send(request)) return last_request_;
    posted_.erase(last_request_);
    return 0;
}

int CfgSession::post(cfg_message request) {
    const int id = begin(std::move(request));
    watch_posted();
    return id;
}

// Waits until the request is no longer in posted_: answered, given up, or cleared with the
// connection. What else arrives meanwhile is queued and not delivered here. There is one answer_
// and one waits_for_, so a session can wait for one request at a time.
CfgAnswer CfgSession::ask(cfg_message request, int limit, bool is_needed) {
    answer_ = {CFGConnReadError, {}};  // until it is complete
    if (is_lost()) return std::exchange(answer_, {});
    waits_for_ = begin(std::move(request), limit, is_needed);
    if (!waits_for_) return {CFGConnWriteError, {}};
    // link_ is there at the start of each round, because lose clears posted_ when it gives the
    // link away.
    while (posted_.contains(waits_for_)) {
        if (is_process_ending()) {
            posted_.erase(waits_for_);  // a late answer finds nobody
            break;
        }
        constexpr int step = 100;  // milliseconds
        int result;
        keep_exceptions([&] { result = conn_scan_socket_msec(link_->fd, step, CONN_POLL_CONNECTION); });
        // Reads before acting on a failed scan, so that an answer that came just before the end
        // still counts. Either call can take the link away, hence the check below.
        read();
        if (result == -1) lose();
        if (!is_lost()) addp_check(link_->fd);  // no timer runs here: one might end this session
        lose_when_silent();
    }
    waits_for_ = 0;
    return std::exchange(answer_, {});
}

void CfgSession::lose_when_silent() {
    const auto is_silent = [this, now = Clock::now()](const auto& request) {
        const Posted& posted = request.second;
        // Silence is measured from the later of sending and the last answer to any request. Sent
        // at 0 with a limit of 5000, a request whose session got an answer at 3000 is silent from
        // 8000 on. A limit of 0 means none.
        return posted.limit.count() && now - std::max(posted.sent, last_answer_) >= posted.limit;
    };
    const auto silent = std::find_if(posted_.begin(), posted_.end(), is_silent);
    if (silent == posted_.end()) return;
    cfg_print_error("connection %d: no answer to request %d", handle, silent->first);
    // Silence after a needed request condemns the whole connection, and the return keeps the
    // iterator from being used after posted_ is cleared.
    if (silent->second.is_needed) return lose();
    posted_.erase(silent);  // a late answer finds nobody
}

void CfgSession::watch_posted() {
    // Watches requests that nobody waits for in ask. The timer sets itself again while requests
    // are open, at least once a second: a setting of 300 checks after 300 milliseconds, one of
    // 30000 after 1000.
    const int limit = settings().get_request_timeout();
    if (posted_.empty() || !limit || watch_.is_running()) return;
    watch_ = Loop::after(std::min(limit, 1000), [this] {
        read();  // what came while the application was away
        lose_when_silent();
        watch_posted();
        CfgClient::instance().deliver_soon();
    });
}

// ---- Messages of Kestrin

void CfgSession::read() {
    if (is_lost()) return;
    // The failure is only noted here, because messages that arrived before it are still in the
    // queue and must be taken first.
    const bool is_broken = conn_read(link_->fd) < 0;
    // take can lose the connection, which empties link_, so it is checked again before each
    // message.
    while (const RequestOwner received = link_ ? next_request(&link_->queue) : nullptr) {
        cfg_message message;
        if (cfg_message::decode(received->req_data, static_cast<size_t>(received->req_length), message)) {
            take(std::move(message));
        } else {
            cfg_print_error("connection %d: %d bytes that are no message", handle, received->req_length);
            lose(CFGUnknownMessage);
        }
    }
    if (is_broken) lose();
}

void CfgSession::lose(unsigned long error, int event_number) {
    // Several paths can find the same failure; only the first one makes a notice.
    if (is_lost()) return;
    cfg_print_error("connection %d to %s, port %s, is lost", handle, address.host.c_str(),
                    address.port.c_str());
    posted_.clear();
    CfgNotice notice;
    notice.event.cfgEventType = CFGServerDisconnected;
    notice.event.cfgErrorCode = error;
    notice.event.cfgEventNumber = event_number;
    // The notice takes the link with it, so the connection stays open until the notice is
    // delivered or dropped. Until then its number can't return as the handle of another session.
    CfgClient::instance().add(*this, std::move(notice), std::move(link_));
}

// A message without a request id is news, held during a replay and otherwise told at once. One
// with an id belongs to a request: it becomes part of answer_ when ask waits for it, and a notice
// when it was posted.
void CfgSession::take(cfg_message message) {
    const int id = message.get_int(IATRCFG_REQUESTID), event = message.get_int(IATRCFG_UNSOLEVENTNUM);
    cfg_print_debug("connection %d: got %s, request %d, event %d", handle, message.name(), id, event);
    if (message.id() == MSGCFG_DISCONNECTED) return lose(message.get_word(IATRCFG_ERRORCODE), event);
    if (!id && event && is_replaying_) {
        // Of two changes with the same number the first is kept.
        replayed_.try_emplace(event, std::move(message));
        return;
    }
    // Registrations count the changes for themselves.
    if (event && message.id() != MSGCFG_CLIENTREGISTERED) last_event_ = event;
    if (!id) return notify(message);

    const auto posted = posted_.find(id);
    if (posted == posted_.end()) return;  // nobody waits any longer
    const cfglib_message* row = message.row();
    const bool is_refused = message.id() == MSGCFG_ERROR;
    // An answer can come in several messages. The request stays open until one has the event that
    // begin noted for it, or until an error comes.
    const bool is_complete =
        is_refused || (row && row->event_type == static_cast<unsigned long>(posted->second.event));
    last_answer_ = Clock::now();
    if (is_complete) posted_.erase(posted);
    if (id != waits_for_) return notify(message);
    if (is_refused) {
        answer_.error = message.get_word(IATRCFG_ERRORCODE);
        // An error without a code must not look like success.
        if (!answer_.error) answer_.error = CFGUndefinedError;
    } else {
        // The arrival count marks where this part stands among the queued notices;
        // forget_contained_changes uses it to tell older changes from newer ones.
        answer_.parts.push_back({std::move(message), CfgClient::instance().arrivals()});
        if (is_complete) answer_.error = CFGNoError;
    }
}

void CfgSession::notify(const cfg_message& message) {
    const cfglib_message* row = message.row();
    // Messages that stand for no event are dropped without a word.
    if (!row || row->event_type == CFGUnknownEvent) return;
    std::vector<CfgNotice> notices;
    if (!make_notices(message, protocol, notices)) {
        tell_unreadable(message);
        // Notices made before the failure are dropped. A single error takes their place and
        // carries the request id, so that the application can tell which request failed.
        notices.clear();
        _CfgEvent& failure = notices.emplace_back().event;
        failure.cfgEventType = CFGError;
        failure.cfgRequestID = message.get_int(IATRCFG_REQUESTID);
        failure.cfgErrorCode = CFGObjectPackingError;
        failure.cfgObjectType = static_cast<CfgObjectType>(message.get_int(IATRCFG_OBJECTTYPE));
    }
    for (CfgNotice& notice : notices) CfgClient::instance().add(*this, std::move(notice));
}

// ---- Objects in answers

bool CfgSession::take_objects(const CfgAnswer& answer, int type, std::vector<CfgReadObject>& objects) const {
    // Parts without objects are passed over. On failure, objects from earlier parts are already in
    // the vector, so the caller must heed the result.
    for (const auto& [message, arrival] : answer.parts) {
        if (!message.has(SATRCFG_OBJECT)) continue;
        std::vector<Item> items;
        // The caller knows the type of what it asked for, not of what it gets.
        if (message.get_int(IATRCFG_OBJECTTYPE) != type ||
            !unpack_items(message, SATRCFG_OBJECT, protocol, items)) {
            tell_unreadable(message);
            return false;
        }
        for (Item& item : items) objects.push_back({std::move(item), arrival});
    }
    return true;
}

void CfgSession::forget_contained_changes(int type, const std::vector<CfgReadObject>& objects) {
    for (const auto& [object, arrival] : objects) {
        const unsigned long object_dbid = dbid_of(*object.get_deleter().type.record, object.get());
        // Only for an object that wasn't known before: it was read with the older changes already
        // in it, so those still waiting are dropped. Changes to known objects stay.
        if (known_.emplace(type, object_dbid).second)
            CfgClient::instance().forget_changes(*this, type, object_dbid, arrival);
    }
}

void CfgSession::hand_over(CfgNotice& notice) {
    _CfgEvent& event = notice.event;
    const std::pair<int, unsigned long> object(event.cfgObjectType, ConfGetEventDBID(&event));
    // known_ follows what the application has been handed, not what has arrived, so it changes
    // here and not in take.
    if (event.cfgEventType == CFGObjectAdded || event.cfgEventType == CFGObjectInfo) known_.insert(object);
    if (event.cfgEventType == CFGObjectDeleted) known_.erase(object);
    // Set only now, because open can pass waiting notices to a session with another handle.
    event.zuvIzaver = handle;
    call_application([&] { dispatch(&event); });
}

// ---- All sessions

CfgClient& CfgClient::instance() {
    static CfgClient& client = *new CfgClient;  // never destroyed: the connection library may be gone by then
    return client;
}

CfgSession* CfgClient::find(int handle) {
    for (const auto& session : sessions_)
        if (session->handle == handle) return session.get();
    return nullptr;
}

CfgSession* CfgClient::find_link(int fd) {
    for (const auto& session : sessions_)
        if (session->owns(fd)) return session.get();
    return nullptr;
}

int CfgClient::open(int previous, XKVList* parameters, unsigned long& error) {
    CfgSession* const lost = find(previous);
    if (lost) lost->close();
    // The session is listed before it connects, so that connection_failed can find it. The
    // reference stays good when the vector grows, since the vector holds pointers.
    CfgSession& opened = *sessions_.emplace_back(std::make_unique<CfgSession>());
    error = opened.open(parameters, lost);
    if (error) {
        close(opened);  // the lost session stays, for the next attempt
        return -1;
    }
    // Undelivered notices of the lost session move to its successor. The one with the lost link is
    // left behind and goes when the old session closes below, so a restored session doesn't report
    // its own loss.
    if (lost && opened.is_restored)
        for (Waiting& each : waiting_)
            if (each.session == lost && !each.lost_link) each.session = &opened;
    // Also one whose connection was closed long ago, when its number has returned.
    for (size_t i = sessions_.size(); i-- > 0;)
        if (CfgSession& other = *sessions_[i];
            &other == lost || (&other != &opened && other.handle == opened.handle))
            close(other);
    return opened.handle;
}

void CfgClient::close(CfgSession& session) {
    // Notices point to their session, so they must go before it does.
    waiting_.remove_if([&](const Waiting& each) { return each.session == &session; });
    std::erase_if(sessions_, [&](const auto& each) { return each.get() == &session; });
    if (sessions_.empty()) close_all();  // its timer ends before the connection library does
}

void CfgClient::close_all() {
    waiting_.clear();
    sessions_.clear();
    if (timer_) conn_delete_timer(std::exchange(timer_, 0));
}

// ---- Events

void CfgClient::add(CfgSession& session, CfgNotice notice, std::unique_ptr<CfgLink> lost_link) {
    // The number rises by one with each notice, over all sessions.
    waiting_.push_back({&session, std::move(notice), arrivals_++, std::move(lost_link)});
}

void CfgClient::forget_changes(const CfgSession& session, int type, unsigned long dbid,
                               unsigned long before) {
    // Drops waiting notices about this object that are older than the given arrival. Those of type
    // CFGObjectInfo stay, since they carry objects and not changes.
    waiting_.remove_if([&](const Waiting& each) {
        const _CfgEvent& event = each.notice.event;
        return each.session == &session && each.arrival < before && event.cfgEventType != CFGObjectInfo &&
               event.cfgObjectType == type && ConfGetEventDBID(&event) == dbid;
    });
}

std::list<CfgClient::Waiting>::iterator CfgClient::next_to_deliver() {
    // Notices of a session without a dispatch function are passed over and keep their place until
    // it has one.
    return std::find_if(waiting_.begin(), waiting_.end(),
                        [](const Waiting& each) { return each.session->dispatch != nullptr; });
}

void CfgClient::deliver() {
    // A dispatch function can lead back here; the outer loop then delivers whatever it has added.
    if (is_delivering_) return;
    is_delivering_ = true;
    // A dispatch function can change all of this: sessions, their functions, and what waits.
    for (auto next = next_to_deliver(); next != waiting_.end(); next = next_to_deliver()) {
        std::list<Waiting> taken;
        // The notice leaves the shared list before the call, so that closing its session from a
        // dispatch function can't destroy it while in use. A lost link that it carries is closed
        // at the end of the round.
        taken.splice(taken.begin(), waiting_, next);
        taken.front().session->hand_over(taken.front().notice);
    }
    is_delivering_ = false;
}

void CfgClient::deliver_soon() {
    // One timer is enough for everything that waits, and a running deliver finds new notices by
    // itself.
    if (is_delivering_ || timer_ || next_to_deliver() == waiting_.end()) return;
    timer_ = conn_add_timer(
        1,
        [](unsigned long) {
            // Cleared before delivering, because a dispatch function can cause close_all, which
            // deletes whichever timer is still noted here.
            instance().timer_ = 0;
            instance().deliver();
        },
        0);
}
