// For tests: another program that runs beside the test, which can write to it and read what it says.
#pragma once

#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

class Program {
public:
    explicit Program(const std::string& command, const std::string& input = "") {
        int in[2], out[2];
        if (pipe2(in, O_CLOEXEC) != 0 || pipe2(out, O_CLOEXEC) != 0) return;
        process_ = fork();
        if (process_ == 0) {
            dup2(in[0], STDIN_FILENO);
            dup2(out[1], STDOUT_FILENO);
            dup2(out[1], STDERR_FILENO);
            execl("/bin/sh", "sh", "-c", ("exec " + command).c_str(), nullptr);
            _exit(127);
        }
        close(in[0]);
        close(out[1]);
        input_ = in[1];
        output_ = out[0];
        fcntl(output_, F_SETFL, O_NONBLOCK);
        tell(input);
    }
    ~Program() {
        close(input_);
        close(output_);
        if (process_ <= 0) return;
        kill(process_, SIGKILL);
        waitpid(process_, nullptr, 0);
    }
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    void tell(const std::string& input) {
        if (!input.empty() && write(input_, input.data(), input.size()) < 0) said_ = "no input";
    }
    // All that it has written until now.
    const std::string& said() {
        char buffer[4096];
        ssize_t count;
        while ((count = read(output_, buffer, sizeof buffer)) > 0)
            said_.append(buffer, static_cast<size_t>(count));
        ended_ = count == 0;
        return said_;
    }
    bool said(const std::string& text) { return said().find(text) != std::string::npos; }
    pid_t id() const { return process_; }
    void signal(int number) {
        if (process_ > 0) kill(process_, number);
    }
    // Its exit code; -1 when it didn't end in time, or not by itself.
    int exit_code(int milliseconds) {
        int status = -1;
        for (; process_ > 0 && waitpid(process_, &status, WNOHANG) == 0; milliseconds -= 5) {
            if (milliseconds <= 0) return -1;
            usleep(5000);
        }
        process_ = -1;
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    bool ended() const { return ended_; }  // when it was last listened to

private:
    pid_t process_ = -1;
    int input_ = -1, output_ = -1;
    std::string said_;
    bool ended_ = false;
};
