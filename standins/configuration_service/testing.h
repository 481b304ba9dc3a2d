// For tests: the service as a program of its own, on a free port.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "connection/testing/program.h"
#include "foundation/files/whole_file.h"
#include "foundation/testing.h"

using namespace quorvane;

class RunningService {
public:
    explicit RunningService(const std::string& file, unsigned long dbid = 100, int port = 0) : dbid_(dbid) {
        write(file);
        start(port);
    }
    ~RunningService() {
        if (port_) {
            program_->signal(SIGTERM);
            EXPECT_EQ(program_->exit_code(30'000), 0) << output();
        }
    }
    RunningService(const RunningService&) = delete;
    RunningService& operator=(const RunningService&) = delete;

    int port() const { return port_; }  // 0: it didn't start
    std::string output() const { return read_whole_file(folder_ + "/output").value_or(""); }
    bool says(const std::string& text) const {  // soon
        return wait_until([&] { return output().find(text) != std::string::npos; });
    }
    std::string changes() const { return folder_ + "/file." + std::to_string(dbid_) + ".changes"; }
    void crash() {  // and start again
        program_->signal(SIGKILL);
        program_->exit_code(30'000);
        port_ = 0;
        start(0);
    }
    void reload(const std::string& file) {
        write(file);
        program_->signal(SIGHUP);
    }

private:
    void write(const std::string& file) { replace_file(folder_ + "/file", file); }

    void start(int port) {
        std::filesystem::remove(folder_ + "/output");
        program_.emplace(CONFIGURATION_SERVICE " " + folder_ + "/file " + std::to_string(dbid_) + ' ' +
                         std::to_string(port) + " >" + folder_ + "/output 2>&1");
        constexpr std::string_view ready = "listening on ";
        wait_until([&] {
            const std::string all = output();
            const size_t at = all.find(ready);
            if (at != all.npos && all.find('\n', at) != all.npos)
                port_ = std::atoi(all.c_str() + at + ready.size());
            return port_ || program_->exit_code(0) != -1;
        });
    }

    const TempFolder own_folder_{"/dev/shm"};  // a disk would make each change slow
    const std::string& folder_ = own_folder_.path();
    unsigned long dbid_;
    std::optional<Program> program_;
    int port_ = 0;
};
