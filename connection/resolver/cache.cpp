/*
 * Files records under a type and a lower-cased name, and lends out pointers to them until they
 * expire. What add, remove and sweep displace goes through keep into retired_ instead of being
 * freed at once, so a pointer that find gave out outlives its entry for a while. Nothing here
 * reads the steady clock or takes a lock: the caller passes in the time and has to run sweep
 * regularly, or displaced data piles up.
 */
#include "connection/resolver/cache.h"

#include <algorithm>

#include "connection/resolver/diagnostics.h"

using namespace quorvane;

namespace {

// 604800 seconds. The cap also keeps an answer's expiry from ever equalling `never`, the mark of
// the hosts file.
constexpr uint32_t longest_time_to_live = 7 * 24 * 3600;

}  // namespace

// Letters of other alphabets never travel as such.
std::string gdns_lower(std::string name) {
    for (char& c : name)
        if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
    return name;
}

time_t gdns_cache::calendar_time(time_t expiration_time, time_t now) {
    // With now at 100 and expiry at 150 this is the calendar's time plus 50; `never` passes
    // unchanged, as adding to it would overflow.
    return expiration_time == never ? never : std::time(nullptr) + (expiration_time - now);
}

const gdns_cache::Entry* gdns_cache::find(int type, const std::string& name, time_t now) const {
    const auto found = entries_.find({type, gdns_lower(name)});
    return found != entries_.end() && now < found->second.expiration_time ? &found->second : nullptr;
}

time_t gdns_cache::add(int type, const std::string& name, std::shared_ptr<void> data, uint32_t time_to_live,
                       time_t now) {
    const time_t expiration_time = now + std::min(time_to_live, longest_time_to_live);
    // A new key starts with null data and time 0, so it is neither taken for a hosts entry nor
    // handed to keep.
    Entry& entry = entries_[{type, gdns_lower(name)}];
    // The hosts file wins: the answer isn't filed, yet the caller gets the expiry it would have
    // had.
    if (entry.from_hosts_file()) return expiration_time;
    if (entry.data) keep(std::move(entry.data));
    entry = {std::move(data), expiration_time};
    gdns_trace("gdns: add entry %s", name.c_str());
    return expiration_time;
}

void gdns_cache::add_from_hosts_file(int type, const std::string& name, std::shared_ptr<void> data) {
    const Key key(type, gdns_lower(name));
    if (!entries_.try_emplace(key, Entry{std::move(data), never}).second) return;
    gdns_trace("gdns: add from hostfile entry %s", name.c_str());
}

void gdns_cache::remove(int type, const std::string& name) {
    const auto found = entries_.find({type, gdns_lower(name)});
    if (found == entries_.end() || found->second.from_hosts_file()) return;
    keep(std::move(found->second.data));
    entries_.erase(found);
}

void gdns_cache::keep(std::shared_ptr<void> data) {
    retired_.push_back(std::move(data));
}

void gdns_cache::sweep(time_t now) {
    // Two generations: data retired at second 3 moves to retired_before_ in the sweep at 10 and is
    // freed in the one at 20. Moving them first puts what expires now into the younger list.
    retired_before_ = std::move(retired_);
    retired_.clear();
    for (auto entry = entries_.begin(); entry != entries_.end();) {
        if (now < entry->second.expiration_time) {
            ++entry;
            continue;
        }
        gdns_trace("gdns: cache entry '%s' removed", entry->first.second.c_str());
        keep(std::move(entry->second.data));
        entry = entries_.erase(entry);
    }
}
