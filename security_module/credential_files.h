// Credentials as the files of a configuration are now. What is renewed counts from the next connection on; as
// long as it can't be used, what was there before stays, and the log says so.
#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <vector>

#include "security_module/credentials.h"

namespace quorvane {

class CredentialFiles {
public:
    explicit CredentialFiles(TlsWishes wishes) : wishes_(std::move(wishes)) {}

    // The same for all who have the same wishes. Any thread.
    static std::shared_ptr<CredentialFiles> of(const TlsWishes& wishes);

    // Looks at the files once a second at most. Nothing when they could never be used; the log says why.
    std::shared_ptr<const Credentials> current();

    const TlsWishes& wishes() const { return wishes_; }

private:
    // Tells a file from what it was before, and from one that took its place.
    struct Mark {
        bool operator==(const Mark&) const = default;
        uint64_t device, file;
        int64_t size, second, nanosecond;  // of the last change
    };
    using Marks = std::vector<Mark>;

    Marks look() const;

    const TlsWishes wishes_;
    std::mutex lock_;
    std::shared_ptr<const Credentials> credentials_;  // null: none yet
    Marks seen_;                                      // when the files were last loaded, or found useless
    std::chrono::steady_clock::time_point next_look_;
};

}  // namespace quorvane
