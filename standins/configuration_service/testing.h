// For tests: the service as a program of its own, on a free port.
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>

#include "foundation/files/whole_file.h"

class RunningService {
public:
    explicit RunningService(const std::string& file, unsigned long dbid = 100, int port = 0) {
        folder_ = testing::TempDir() + "configurationXXXXXX";
        if (!mkdtemp(folder_.data())) std::abort();
        write(file);
        const std::string name = folder_ + "/file", said = folder_ + "/output";
        process_ = fork();
        if (process_ == 0) {
            const int out = open(said.c_str(), O_WRONLY | O_CREAT, 0600);
            for (const int stream : {STDOUT_FILENO, STDERR_FILENO}) dup2(out, stream);
            const std::string command = "exec " CONFIGURATION_SERVICE " " + name + ' ' +
                                        std::to_string(dbid) + ' ' + std::to_string(port);
            execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
            _exit(127);
        }
        constexpr std::string_view ready = "listening on ";
        for (; port_ == 0 && is_running(); usleep(5000)) {
            const std::string all = output();
            const size_t at = all.find(ready);
            if (at != all.npos && all.find('\n', at) != all.npos)
                port_ = std::atoi(all.c_str() + at + ready.size());
        }
    }
    ~RunningService() {
        if (is_running()) {
            kill(process_, SIGTERM);
            waitpid(process_, &status_, 0);
            EXPECT_EQ(status_, 0) << output();
        }
        std::filesystem::remove_all(folder_);
    }
    RunningService(const RunningService&) = delete;
    RunningService& operator=(const RunningService&) = delete;

    int port() const { return port_; }  // 0: it didn't start
    std::string output() const { return read_whole_file(folder_ + "/output").value_or(""); }
    bool says(const std::string& text) const {  // soon
        for (int i = 0; i < 2000 && output().find(text) == std::string::npos; i++) usleep(5000);
        return output().find(text) != std::string::npos;
    }
    void reload(const std::string& file) {
        write(file);
        kill(process_, SIGHUP);
    }

private:
    void write(const std::string& file) { replace_file(folder_ + "/file", file); }
    bool is_running() {
        if (process_ > 0 && waitpid(process_, &status_, WNOHANG) == process_) process_ = 0;
        return process_ > 0;
    }

    std::string folder_;
    pid_t process_ = 0;
    int status_ = 0, port_ = 0;
};
