// For tests of all folders.
#pragma once

#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <string>
#include <thread>

// False when it doesn't come to pass within half a minute. That is counted in looks, of which a machine that
// stands still, as virtual ones do, or is busy misses none.
inline bool wait_until(const std::function<bool()>& is_so) {
    for (int looks = 6000; looks > 0; looks--) {
        if (is_so()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return false;
}

// A new folder that goes with this object, and all that is in it.
class TempFolder {
public:
    explicit TempFolder(const std::filesystem::path& above = std::filesystem::temp_directory_path())
        : path_(above / "quorvane.XXXXXX") {
        if (!mkdtemp(path_.data())) std::abort();
    }
    ~TempFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    const std::string& path() const { return path_; }

private:
    std::string path_;
};

// A pipe whose reader has ended.
inline int broken_pipe() {
    static const int end = [] {
        int ends[2];
        if (pipe(ends) != 0) std::abort();
        close(ends[0]);
        return ends[1];
    }();
    return end;
}

// Leads a standard stream elsewhere for as long as it lives.
class Redirection {
public:
    Redirection(int stream, int to) : stream_(stream), former_(dup(stream)) { dup2(to, stream); }
    ~Redirection() {
        dup2(former_, stream_);
        close(former_);
    }
    Redirection(const Redirection&) = delete;
    Redirection& operator=(const Redirection&) = delete;

private:
    const int stream_, former_;
};
