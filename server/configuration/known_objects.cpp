#include "server/configuration/known_objects.h"

#include <algorithm>

#include "foundation/lists/kvlist.h"
#include "server/events.h"

namespace {

constexpr int news_delay = 10;          // milliseconds, as changes seldom come alone
constexpr int retry_interval = 10'000;  // between questions for what is refused or missing
constexpr int pulse_interval = 60'000;  // between questions to a Kestrin that has nothing to tell
constexpr auto longest_silence = std::chrono::minutes(1);  // after a question, before it is asked again
constexpr auto patience = std::chrono::seconds(5);         // with a first answer, before all go on without it

std::shared_ptr<void> copy_of(int type, const void* object) {
    if (!object) return nullptr;
    return {ConfCopyObject(type, const_cast<void*>(object), 0),
            [type](void* copy) { ConfFreeObject(type, copy, 0); }};
}

std::shared_ptr<void> changed(int type, const void* object, void* delta) {
    std::shared_ptr<void> after = copy_of(type, object);
    ConfUpdateObject(type, after.get(), delta);
    return after;
}

std::string reason_of(const _CfgEvent& refusal, const std::string& reader) {
    // Only what was read here has a type.
    if (refusal.cfgObjectType) return "it makes no sense; is VTRX_CFG_KEY the key of its passwords?";
    int error = 0;
    ConfGetErrorInfo(refusal.cfgErrorCode, &error, nullptr, nullptr);
    std::string reason = ConfGetErrorDesc(error);
    reason.erase(reason.find_last_not_of(". ") + 1);
    return std::string(ConfGetErrorName(error)) + ", " + reason + "; let application '" + reader +
           "' read it";
}

}  // namespace

// ---- looking up -----------------------------------------------------------------------------------------

SharedApplication KnownObjects::application(const std::string& name, int type) {
    own_name_ = name;
    own_type_ = type;
    return std::static_pointer_cast<const CfgApplication>(find({CFGApplication, own_dbid_}));
}
SharedApplication KnownObjects::application(unsigned long dbid) {
    return dbid ? std::static_pointer_cast<const CfgApplication>(find({CFGApplication, dbid})) : nullptr;
}
SharedHost KnownObjects::host(unsigned long dbid) {
    return dbid ? std::static_pointer_cast<const CfgHost>(find({CFGHost, dbid})) : nullptr;
}

KnownObjects::Object KnownObjects::find(const Key& key) {
    const auto [found, is_new] = entries_.try_emplace(key);
    if (is_new) ask(key);
    Entry& entry = found->second;
    entry.is_looked_up = true;
    lack_ = std::max(lack_, entry.lack());
    return entry.object.value_or(nullptr);
}

void KnownObjects::begin_round() {
    std::erase_if(entries_, [](const auto& each) { return !each.second.is_looked_up; });
    for (auto& [key, entry] : entries_) entry.is_looked_up = false;
}

// ---- asking ---------------------------------------------------------------------------------------------

void KnownObjects::follow(int handle, bool is_restored) {
    handle_ = handle;
    ConfSetCallMode(handle, CFGAsync);
    for (Subscription& each : subscriptions_) {  // first: no change between them gets lost
        if (each.state == Subscription::registered) each.state = Subscription::asked;
        subscribe(each);
    }
    for (auto& [key, entry] : entries_)
        if (!is_restored || !entry.is_current()) ask(key);
    retry_ = quorvane::Loop::every(retry_interval, [this] { ask_for_the_missing(); });
    // A Kestrin that hangs keeps its connections. It loses this one by not answering.
    pulse_ = quorvane::Loop::every(pulse_interval, [this] { ask({CFGApplication, own_dbid_}); });
}

void KnownObjects::pause() {
    retry_.stop();
    pulse_.stop();
}

void KnownObjects::subscribe(Subscription& subscription) {
    subscription.request = ConfRegisterObjectType(handle_, subscription.type, 0, nullptr);
}

void KnownObjects::ask(const Key& key) {
    const KVListOwner filter(TKVListCreate());
    if (key.dbid) {
        TKVListAddInt(filter.get(), "dbid", static_cast<int>(key.dbid));
    } else {
        TKVListAddString(filter.get(), "name", ConfGetLoginName(handle_));
        TKVListAddInt(filter.get(), "app_type", own_type_);
    }
    Entry& entry = entries_[key];
    // Without a connection it counts as asked, too: the next one asks again.
    entry.question = ConfGetObjectInfo(handle_, key.type, filter.get(), nullptr, nullptr);
    entry.is_overtaken = false;
    entry.asked_at = Clock::now();
}

void KnownObjects::ask_anew(const Key& key) {
    Entry& entry = entries_[key];
    if (entry.question)
        entry.is_overtaken = true;
    else
        ask(key);
}

void KnownObjects::ask_all_anew(int type) {
    for (const auto& [key, entry] : entries_)
        if (!type || key.type == type) ask_anew(key);
}

void KnownObjects::ask_for_the_missing() {
    for (const auto& [key, entry] : entries_) {
        const auto silence = Clock::now() - entry.asked_at;
        if (entry.lack() == awaited && silence >= patience) go_on_without(key, "there is no answer yet");
        if (!entry.is_current() && (!entry.question || silence >= longest_silence)) ask(key);
    }
    for (Subscription& each : subscriptions_) {
        if (each.state == Subscription::registered) continue;
        refuse(each);  // also when there is no answer
        subscribe(each);
        ask_all_anew(each.type);  // as nobody tells what changes
    }
}

// ---- what Kestrin tells ---------------------------------------------------------------------------------

void KnownObjects::take(const _CfgEvent& event) {
    if (!event.cfgRequestID) return take_change(event);
    for (Subscription& each : subscriptions_) {
        if (event.cfgRequestID != each.request) continue;
        if (event.cfgEventType == CFGError) return refuse(each);
        events().message(20054);
        if (std::exchange(each.state, Subscription::registered) == Subscription::refused)
            ask_all_anew(each.type);
        return;
    }
    take_answer(event);
}

void KnownObjects::take_answer(const _CfgEvent& event) {
    const auto found = std::find_if(entries_.begin(), entries_.end(), [&](const auto& each) {
        return each.second.question == event.cfgRequestID;
    });
    if (found == entries_.end()) return;  // the end of a list whose object we have
    Key key = found->first;
    const bool is_overtaken = found->second.is_overtaken;
    found->second.question = 0;
    const bool is_object = event.cfgEventType == CFGObjectInfo && event.cfgObjectType == key.type;
    const unsigned long dbid = is_object ? ConfGetEventDBID(&event) : 0;
    if (event.cfgEventType == CFGEndObjectList) {
        put(key, nullptr);
    } else if (!dbid || (key.dbid && key.dbid != dbid)) {
        go_on_without(key, reason_of(event, own_name_));
    } else {
        if (!key.dbid) {
            entries_.erase(found);
            key.dbid = own_dbid_ = dbid;
        }
        put(key, copy_of(key.type, event.cfgObject));
    }
    if (is_overtaken) ask(key);
}

void KnownObjects::take_change(const _CfgEvent& event) {
    if (event.cfgEventType == CFGError) return ask_all_anew(event.cfgObjectType);  // it can't be read
    auto found = entries_.find({event.cfgObjectType, ConfGetEventDBID(&event)});
    // It may be our own application, whose DBID isn't known yet.
    if (found == entries_.end()) found = entries_.find({event.cfgObjectType, 0});
    if (found == entries_.end()) return;
    const auto& [key, entry] = *found;
    if (event.cfgEventType == CFGObjectInfoChanged && entry.is_current()) {
        // An answer may have had the change before its notice came. Texts and lists can be changed twice, but
        // a number that is to become what it is becomes 0: only another look tells.
        const Object once = changed(key.type, entry.object->get(), event.cfgObject);
        const Object twice = changed(key.type, once.get(), event.cfgObject);
        if (ConfIsSameObject(key.type, once.get(), twice.get())) return put(key, once);
    }
    ask_anew(key);
}

void KnownObjects::put(const Key& key, Object object) {
    Entry& entry = entries_[key];
    entry.refusal.clear();
    if (entry.object && ConfIsSameObject(key.type, entry.object->get(), object.get())) return;
    entry.object = std::move(object);
    tell_news();
}

void KnownObjects::refuse(Subscription& subscription) {
    if (std::exchange(subscription.state, Subscription::refused) != Subscription::refused)
        events().message(10053);
}

void KnownObjects::go_on_without(const Key& key, const std::string& reason) {
    Entry& entry = entries_[key];
    const Lack before = entry.lack();
    if (std::exchange(entry.refusal, reason) == reason) return;
    const std::string name = key.dbid ? std::to_string(key.dbid) : "'" + own_name_ + "'";
    events().message(10055, ((key.type == CFGHost ? "host " : "application ") + name).c_str(),
                     reason.c_str());
    if (before == awaited) tell_news();
}

void KnownObjects::tell_news() {
    if (!news_.is_running()) news_ = quorvane::Loop::after(news_delay, on_news_);
}
