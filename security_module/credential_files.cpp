#include "security_module/credential_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <map>
#include <utility>

#include "security_module/log.h"

namespace quorvane {

std::shared_ptr<CredentialFiles> CredentialFiles::of(const TlsWishes& wishes) {
    constexpr size_t many = 100;
    static std::mutex lock;
    // Connections may be made until the process is gone.
    static auto& all = *new std::map<TlsWishes, std::shared_ptr<CredentialFiles>>;
    const std::lock_guard hold(lock);
    if (all.size() > many) std::erase_if(all, [](const auto& each) { return each.second.use_count() == 1; });
    std::shared_ptr<CredentialFiles>& found = all[wishes];
    if (!found) found = std::make_shared<CredentialFiles>(wishes);
    return found;
}

CredentialFiles::Marks CredentialFiles::look() const {
    Marks marks;
    const auto add = [&](const std::string& path) {
        struct stat status;  // of the file that a link leads to; zeros: there is none
        if (stat(path.c_str(), &status) != 0) status = {};
        marks.push_back(
            {status.st_dev, status.st_ino, status.st_size, status.st_ctim.tv_sec, status.st_ctim.tv_nsec});
        return S_ISDIR(status.st_mode);
    };
    for (const std::string* path :
         {&wishes_.certificate, &wishes_.certificate_key, &wishes_.trusted_ca, &wishes_.crl}) {
        if (path->empty() || !add(*path)) continue;
        std::error_code error;  // ends it, too
        for (std::filesystem::directory_iterator file(*path, error), end; file != end; file.increment(error))
            add(file->path());
    }
    return marks;
}

std::shared_ptr<const Credentials> CredentialFiles::current() {
    using namespace std::chrono_literals;
    std::unique_lock hold(lock_);  // others wait, and have the new ones, too
    const auto now = std::chrono::steady_clock::now();
    if (credentials_ && now < next_look_) return credentials_;
    next_look_ = now + 1s;
    const Marks marks = look();
    if (credentials_ && marks == seen_) return credentials_;

    const auto loaded = std::make_shared<const Credentials>(wishes_);
    const std::string& fault = loaded->fault();
    // Perhaps the new certificate is there, and its key about to follow.
    const auto just_changed = [now = time(nullptr)](const Mark& file) {
        return std::abs(now - file.second) < 2;
    };
    if (credentials_ && !fault.empty() && std::any_of(marks.begin(), marks.end(), just_changed))
        return credentials_;
    const bool is_told = std::exchange(seen_, marks) == marks;
    if (fault.empty()) credentials_ = loaded;
    const auto valid = credentials_;
    hold.unlock();  // the log may open a connection with TLS itself
    if (!valid)
        log_failure("Security module: %s\n", fault.c_str());
    else if (!fault.empty() && !is_told)
        log_event(8105, "The files for TLS have changed and can't be used, those from before stay: %s\n",
                  fault.c_str());
    return valid;
}

}  // namespace quorvane
