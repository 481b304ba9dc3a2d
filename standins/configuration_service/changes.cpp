// Changes of the served objects, and who hears of them.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "configuration/cfgevent.h"
#include "configuration/items/cfgcopy.h"
#include "foundation/files/whole_file.h"
#include "standins/configuration_service/kept_changes.h"
#include "standins/configuration_service/objects.h"
#include "standins/configuration_service/service.h"

using namespace quorvane;

namespace {

// Beyond this number publish drops the oldest, and replay_changes refuses a client that would need
// it.
constexpr size_t most_changes = 1000;

// The copy has an owner of its own, whose deleter carries the same type, so it may outlive the
// original or be altered without touching it.
Item copy_of(const Item& item) {
    const Type type = item.get_deleter().type;
    return {copy_item(type, item.get(), CM_COPYALL), {type}};
}

// The delta between two objects, or null. Of copies, as comparing sorts their lists.
Item difference(int type, const Item& before, const Item& after) {
    void* delta = nullptr;
    ConfDiffObject(type, copy_of(before).get(), copy_of(after).get(), &delta);
    return own(*find_record(Family::delta, type), delta);
}

}  // namespace

// Puts the newly read description in place and publishes how it differs from the former: first
// what is gone, then what is new or changed, in the order of the new objects. If reading fails,
// the former one stays in service.
void Service::reload() {
    std::optional<Description> read = read_file();
    if (!read) return;
    // The new description must be in place before anything is published, as tell takes the form of
    // its messages from served_.
    const Description old = std::exchange(served_, std::move(*read));
    // Each publish counts last_change_ up, so an equal number after both loops means that nothing
    // differed.
    const int before_reload = last_change_;
    store_port();
    check_security();
    for (const ServedObject& object : old.objects)
        if (!served_.find(object.type, object.dbid)) publish({Change::deleted, object.type, object.dbid, {}});
    // A new object is published as a whole copy, a changed one as a delta, and an equal one not at
    // all.
    for (const ServedObject& object : served_.objects) {
        const ServedObject* before = old.find(object.type, object.dbid);
        if (!before)
            publish({Change::added, object.type, object.dbid, copy_of(object.item)});
        else if (Item delta = difference(object.type, before->item, object.item))
            publish({Change::changed, object.type, object.dbid, std::move(delta)});
    }
    if (last_change_ == before_reload) printf("%s: no changes to tell\n", file_.c_str());
}

unsigned long Service::subscribe(Client& client, const cfg_message& request) {
    const int type = request.get_int(IATRCFG_OBJECTTYPE);
    if (!find_record(Family::object, type)) return CFGUnsupportedObject;
    client.session->is_behind = false;  // who subscribes again reads again, and asks for nothing missed
    // A type that is there already keeps its earlier number. replay_changes leaves out what came
    // up to that number: who subscribed at 7 gets changes from 8 on.
    client.session->subscriptions.emplace(type, last_change_);
    cfg_message answer = answer_to(request, MSGCFG_OBJECTTYPEREGISTERED);
    answer.set_int(IATRCFG_OBJECTTYPE, type);
    send(client, answer);
    return CFGNoError;
}

// Applies a client's delta to a copy, writes the result to the changes file and only then replaces
// the served object, so a failed write leaves the object as it was. The other subscribers hear
// through publish, the author through tell with the number of its request.
unsigned long Service::change_object(Client& client, const cfg_message& request) {
    const int type = request.get_int(IATRCFG_OBJECTTYPE);
    if (!find_record(Family::object, type)) return CFGUnsupportedObject;
    std::vector<Item> deltas;
    if (!unpack_items(request, SATRCFG_OBJECT, client.protocol, deltas) || deltas.size() != 1)
        return CFGIncompleteObjectData;
    Item& delta = deltas.front();
    ServedObject* const object = served_.find(type, dbid_of(*delta.get_deleter().type.record, delta.get()));
    if (!object) return CFGObjectNotFound;

    Item after = copy_of(object->item);
    ConfUpdateObject(type, after.get(), delta.get());
    fill_in_defaults(object->record(), after.get());
    // The delta is worked out anew from the two objects, as the client may send values that are
    // there already: version "2" over "2" leaves nothing to publish.
    Item changes = difference(type, object->item, after);
    if (changes && !keep(*object, after)) return CFGDBError;
    object->item = std::move(after);
    if (changes) {
        publish({Change::changed, type, object->dbid, std::move(changes)}, &client);
        // publish has moved the delta into changes_, so the author's message is made from the last
        // entry there, which also has the number and time by now.
        return tell(client, changes_.back(), request.get_int(IATRCFG_REQUESTID)) ? CFGNoError
                                                                                 : CFGObjectPackingError;
    }
    // Nothing is new in it, for whoever applies it either.
    const Change nothing{Change::changed, type, object->dbid, std::move(delta), last_change_, time(nullptr)};
    // It carries the number of the latest change without counting up and isn't stored, so no other
    // client hears of it.
    return tell(client, nothing, request.get_int(IATRCFG_REQUESTID)) ? CFGNoError : CFGObjectPackingError;
}

// A missing file means that no change has been kept yet and reads as empty text. Other failures
// give nothing and leave errno for the message in keep.
std::optional<std::string> Service::read_changes() const {
    std::optional<std::string> text = read_whole_file(changes_file());
    if (!text && errno == ENOENT) return "";
    return text;
}

// Adds the new state of the object to the text of the changes file and replaces the file as a
// whole. False means that the change must not take effect.
bool Service::keep(const ServedObject& object, const Item& after) const {
    const std::optional<std::string> old = read_changes();
    const std::optional<std::string> text = old ? add_change(*old, object, after.get()) : std::nullopt;
    // Passwords may be among them. Whoever edits the file may make it anew, for everybody.
    constexpr mode_t for_its_owner = 0600;
    struct stat status;
    if (text && stat(changes_file().c_str(), &status) == 0 && S_ISREG(status.st_mode))
        chmod(changes_file().c_str(), for_its_owner);
    if (text && replace_file(changes_file(), *text, for_its_owner) == ReplaceResult::done) return true;
    // If the old text could be read but no new one came of it, add_change has declined; otherwise
    // reading or replacing failed and errno tells why.
    const char* const reason =
        old && !text ? "a line of the file is wrong, or the new value is none for a line" : strerror(errno);
    printf("%s: can't keep a change of %s %lu, which is refused: %s\n", changes_file().c_str(),
           object.record().name, object.dbid, reason);
    return false;
}

// Gives the change its number and time, tells the subscribers of its type and stores it for those
// who come back. The author is left out, as change_object answers it. A client that is behind is
// passed over until it asks for a replay or subscribes again.
void Service::publish(Change change, const Client* author) {
    change.number = ++last_change_;
    change.time = time(nullptr);
    int told = 0;
    for (const auto& [fd, client] : clients_)
        if (&client != author && client.session && !client.session->is_behind &&
            client.session->subscriptions.count(change.type))
            told += tell(client, change);
    // Indexed by the kind of change, as are the two tables in tell, so their order must follow
    // that of the kinds.
    constexpr const char* words[] = {"added", "changed", "deleted"};
    printf("%s %lu %s, clients told: %d\n", find_record(Family::object, change.type)->name, change.dbid,
           words[change.kind], told);
    // Comes last, since moving the change away empties the one that the lines above still read.
    changes_.push_back(std::move(change));
    if (changes_.size() > most_changes) changes_.pop_front();
}

bool Service::tell(const Client& client, const Change& change, int request, bool is_missed) const {
    constexpr int plain[] = {MSGCFG_OBJECTADDED, MSGCFG_OBJECTCHANGED, MSGCFG_OBJECTDELETED};
    constexpr int tagged[] = {MSGCFG_OBJECTADDED2, MSGCFG_OBJECTCHANGED2, MSGCFG_OBJECTDELETED};
    cfg_message message((served_.tagged ? tagged : plain)[change.kind]);
    message.set_int(IATRCFG_REQUESTID, request);
    message.set_int(IATRCFG_OBJECTTYPE, change.type);
    message.set_int(IATRCFG_DBID, static_cast<int>(change.dbid));
    message.set_int(IATRCFG_UNSOLEVENTNUM, change.number);
    message.set_int(IATRCFG_TIMESTAMP, static_cast<int>(change.time));
    if (is_missed) message.set_int(IATRCFG_HISTORYLOG, 1);
    // A deletion from reload has no item, so its message carries just the type and the DBID. If
    // packing fails, nothing is sent and publish doesn't count the client.
    const void* const item = change.item.get();
    if (item && !pack_items(message, SATRCFG_OBJECT, client.protocol, {&item, 1})) {
        printf("client %d: change %d can't be packed; for passwords VTRX_CFG_KEY must be set\n", client.fd,
               change.number);
        return false;
    }
    send(client, message);
    return true;
}

unsigned long Service::replay_changes(Client& client, const cfg_message& request) {
    Session& session = *client.session;
    // Cleared before the checks, so the client hears of new changes from now on even if its missed
    // ones are refused.
    session.is_behind = false;
    // The numbers held run without gaps up to last_change_. After 1200 changes with 1000 held they
    // are 201 to 1200: a client that has seen 200 misses nothing, but for one at 199 change 200 is
    // lost. A number above last_change_ can't come from this count.
    const int seen = request.get_int(IATRCFG_UNSOLEVENTNUM);
    if (request.get_int(IATRCFG_SESSIONNUMBER) != session.number || seen > last_change_ ||
        seen < last_change_ - static_cast<int>(changes_.size()))
        return CFGHistoryLogExpired;
    // Sends what is newer than both the last change seen and the subscription: seen 7 and
    // subscribed at 10 starts at 11. The request number is 0, as these are no answers; the end
    // message below carries the answer.
    for (const Change& change : changes_)
        if (const auto subscription = session.subscriptions.find(change.type);
            subscription != session.subscriptions.end() &&
            change.number > std::max(seen, subscription->second))
            tell(client, change, 0, true);
    send(client, answer_to(request, MSGCFG_ENDHISTORYLOG));
    return CFGNoError;
}
