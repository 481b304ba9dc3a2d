// The configuration objects that this server needs, as Kestrin told them last. Whoever looks one up gets what
// is known, at once. What is missing is asked for meanwhile, and changes are applied to what is there. A
// refusal stops nothing: the object counts as it was, and is asked for again. Main thread.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "configuration/cfgoper.h"
#include "connection/loop.h"
#include "server/application.h"

class KnownObjects {
public:
    // `on_news` runs when something that was looked up is different now: once for all that comes together.
    explicit KnownObjects(std::function<void()> on_news) : on_news_(std::move(on_news)) {}

    // A new connection. Only one with the old session tells what changed meanwhile.
    void follow(int handle, bool is_restored);
    void take(const _CfgEvent& event);  // all that Kestrin tells there
    void pause();                       // until there is another one

    // Nothing: there is none, or Kestrin has never told it.
    SharedApplication application(const std::string& name, int type);  // our own, whose DBID we don't know
    SharedApplication application(unsigned long dbid);
    SharedHost host(unsigned long dbid);

    // What isn't looked up again from here on makes no news and isn't asked for.
    void begin_round() { round_++; }

    // The worst reason for which look-ups since the last call gave nothing, though there may be an object:
    // Kestrin refuses it or has been silent for long, or the answer is still to come.
    enum Lack { nothing, refused, awaited };
    Lack take_lack() { return std::exchange(lack_, nothing); }

private:
    using Clock = std::chrono::steady_clock;
    using Object = std::shared_ptr<const void>;
    struct Key {
        int type;
        unsigned long dbid;  // 0: our own application, before it is found by its name
        auto operator<=>(const Key&) const = default;
    };
    struct Entry {
        // Only one that is current takes changes, as each holds for the object that was there before it. It
        // stays so while it is asked for.
        enum { doubtful, asked, current, denied } state = doubtful;
        Object object;  // as it was told last; null: there is none
        Lack lack = awaited;
        Clock::time_point asked_at;
        unsigned long refusal = 0;  // the error that the log has named
        unsigned round = 0;         // in which it was looked up last
    };
    struct Question {
        Key key;
        bool is_overtaken = false;  // by a change, than which the answer may be older
    };
    struct Subscription {
        int type;
        int request = 0;  // the last
        enum { asked, refused, registered } state = asked;
    };

    const Object& find(const Key& key);
    void subscribe(Subscription& subscription);
    void refuse(Subscription& subscription);
    void ask(const Key& key);
    void ask_anew(const Key& key);
    void ask_all_anew(int type);  // 0: of any type
    void ask_for_the_missing();

    void take_answer(const _CfgEvent& event);
    void take_change(const _CfgEvent& event);
    void put(const Key& key, const Object& object);
    void refuse(const Key& key, const _CfgEvent& event);
    void go_on_without(const Key& key, const std::string& reason);  // for now; told once
    void tell_news(const Entry& entry);

    const std::function<void()> on_news_;
    std::string own_name_;
    int own_type_ = 0;
    unsigned long own_dbid_ = 0;  // 0: not known yet

    int handle_ = 0;
    Subscription subscriptions_[2] = {{CFGApplication}, {CFGHost}};
    std::map<int, Question> questions_;  // for objects, by the request's id
    std::map<Key, Entry> entries_;
    unsigned round_ = 0;
    Lack lack_ = nothing;
    quorvane::Timer news_, retry_, pulse_;
};
