// What the resolver knows: the hosts file, which nothing changes, and the answers of the name servers until
// they expire. Entries are found by record type and name, hosts by their address under the name that a
// reverse look-up asks for.
//
// Callers get bare pointers to the records. Hence data that was replaced or has expired is kept for another
// ten seconds at least.
//
// All times here are seconds on a clock that nobody sets. Callers are told the calendar's.
#pragma once

#include <cstdint>
#include <ctime>
#include <limits>
#include <map>
#include <memory>
#include <string>
#include <vector>

constexpr int gdns_get_cache_check_time() {
    return 10000;
}  // milliseconds between sweeps

namespace quorvane {

class gdns_cache {
public:
    struct Entry {
        std::shared_ptr<void> data;  // the record that callers receive for the type
        time_t expiration_time;
        bool from_hosts_file() const { return expiration_time == never; }
    };
    static time_t calendar_time(time_t expiration_time, time_t now);

    // Nothing when there is none or it has expired.
    const Entry* find(int type, const std::string& name, time_t now) const;

    // Files an answer and returns its time of expiry, at most a week from now.
    time_t add(int type, const std::string& name, std::shared_ptr<void> data, uint32_t time_to_live,
               time_t now);
    void add_from_hosts_file(int type, const std::string& name,
                             std::shared_ptr<void> data);  // the first wins
    void remove(int type, const std::string& name);        // the name turned out to have no such record

    void keep(std::shared_ptr<void> data);  // for a caller, while it copies what it needs
    void sweep(time_t now);                 // every gdns_get_cache_check_time()
    size_t size() const { return entries_.size(); }

private:
    static constexpr time_t never = std::numeric_limits<time_t>::max();
    using Key = std::pair<int, std::string>;

    std::map<Key, Entry> entries_;
    std::vector<std::shared_ptr<void>> retired_;         // since the last sweep
    std::vector<std::shared_ptr<void>> retired_before_;  // between the last two sweeps
};

}  // namespace quorvane

std::string gdns_lower(std::string name);  // names are equal when these are
