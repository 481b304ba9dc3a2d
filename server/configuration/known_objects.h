// The configuration objects that this server needs, as Kestrin told them last. Whoever looks one up gets what
// is known, at once. What is missing is asked for meanwhile, and changes are applied to what is there. A
// refusal stops nothing: the object counts as it was, and is asked for again. Main thread.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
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

    // What isn't looked up from here on is forgotten with the next round.
    void begin_round();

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
        std::optional<Object> object;  // as it was told last, null for none; nothing: it never was
        std::string refusal;           // why it isn't told now, as the log has it; "": it is, or is awaited
        int question = 0;              // the last request for it, until it is answered; 0: none
        bool is_overtaken = false;     // by a change that the answer may lack
        Clock::time_point asked_at;
        bool is_looked_up = true;  // in this round

        Lack lack() const { return object ? nothing : refusal.empty() ? awaited : refused; }
        // It is there, and nothing that happened to it was missed.
        bool is_current() const { return object && *object && refusal.empty() && !question; }
    };
    struct Subscription {
        int type;
        int request = 0;  // the last
        enum { asked, refused, registered } state = asked;
    };

    Object find(const Key& key);
    void subscribe(Subscription& subscription);
    void refuse(Subscription& subscription);
    void ask(const Key& key);
    void ask_anew(const Key& key);  // once it is answered, if it is asked for already
    void ask_all_anew(int type);    // 0: of any type
    void ask_for_the_missing();

    void take_answer(const _CfgEvent& event);
    void take_change(const _CfgEvent& event);
    void put(const Key& key, Object object);
    void go_on_without(const Key& key, const std::string& reason);  // for now; told once
    void tell_news();

    const std::function<void()> on_news_;
    std::string own_name_;
    int own_type_ = 0;
    unsigned long own_dbid_ = 0;  // 0: not known yet

    int handle_ = 0;
    Subscription subscriptions_[2] = {{CFGApplication}, {CFGHost}};
    std::map<Key, Entry> entries_;
    Lack lack_ = nothing;
    quorvane::Timer news_, retry_, pulse_;
};
