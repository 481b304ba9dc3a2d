// For tests: the service as a process of its own, on a free port.
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

#include "foundation/files/whole_file.h"
#include "standins/configuration_service/service.h"

class RunningService {
public:
    // To be started before the test has threads.
    explicit RunningService(const std::string& file, unsigned long dbid = 100, int port = 0) {
        folder_ = testing::TempDir() + "configurationXXXXXX";
        if (!mkdtemp(folder_.data())) std::abort();
        write(file);
        fflush(stdout);
        process_ = fork();
        if (process_ == 0) {
            if (!freopen((folder_ + "/output").c_str(), "w", stdout)) std::abort();
            exit(run_service(folder_ + "/file", dbid, port));
        }
        for (size_t at; is_running(); std::this_thread::sleep_for(std::chrono::milliseconds(5)))
            if (at = output().find("listening on ");
                at != std::string::npos && output().find('\n', at) != std::string::npos) {
                port_ = std::atoi(output().c_str() + at + 13);
                break;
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
