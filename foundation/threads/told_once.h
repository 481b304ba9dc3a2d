// For what is found again at each look, as in a configuration that is read anew: it is told once, as long as
// it stays.
//
//     told.next_look();
//     for (const std::string& fault : faults)
//         if (told.is_new(fault)) tell(fault);
#pragma once

#include <mutex>
#include <set>
#include <string>
#include <utility>

namespace quorvane {

class ToldOnce {  // any thread
public:
    void next_look() {  // what isn't found in it would be new again
        const std::lock_guard guard(lock_);
        before_ = std::exchange(now_, {});
    }
    bool is_new(const std::string& finding) {
        const std::lock_guard guard(lock_);
        return now_.insert(finding).second && !before_.contains(finding);
    }

private:
    std::mutex lock_;
    std::set<std::string> now_, before_;
};

}  // namespace quorvane
