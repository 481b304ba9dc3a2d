#include "database/server/child_process.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>

namespace quorvane {

namespace {

constexpr size_t longest_line = 4000;  // of a program that prints without end

struct FileActions {
    FileActions() { posix_spawn_file_actions_init(&actions); }
    ~FileActions() { posix_spawn_file_actions_destroy(&actions); }
    posix_spawn_file_actions_t actions;
};
struct Attributes {
    Attributes() { posix_spawnattr_init(&attributes); }
    ~Attributes() { posix_spawnattr_destroy(&attributes); }
    posix_spawnattr_t attributes;
};

// What the client libraries of databases have to hear unless the operator tells them something else.
char client_settings[][32] = {
    // Oracle and DB2 store texts damaged, as a success, unless these are UTF-8 for them, too.
    "NLS_LANG=.AL32UTF8",
    "DB2CODEPAGE=1208",
    // DB2 renews a lost connection by itself, and then runs a statement again that may have been stored.
    "DB2_MAX_CLIENT_CONNRETRIES=0",
};

// Ours, without the variable that would send the connection back to us through a proxy.
std::vector<char*> environment() {
    constexpr std::string_view proxy = "VTRX_CONN_USE_PROXY=";
    std::vector<char*> result;
    for (char** variable = environ; variable && *variable; ++variable)  // none after clearenv()
        if (std::strncmp(*variable, proxy.data(), proxy.size()) != 0) result.push_back(*variable);
    for (char* setting : client_settings)
        if (!std::getenv(std::string(setting, std::strchr(setting, '=')).c_str())) result.push_back(setting);
    result.push_back(nullptr);
    return result;
}

int spawn(const std::vector<std::string>& words, int output, pid_t& process) {
    FileActions files;
    posix_spawn_file_actions_adddup2(&files.actions, output, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&files.actions, output, STDERR_FILENO);
    posix_spawn_file_actions_addopen(&files.actions, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_addclosefrom_np(&files.actions, STDERR_FILENO + 1);

    Attributes start;
    sigset_t all, none;
    sigfillset(&all);
    sigemptyset(&none);
    posix_spawnattr_setsigdefault(&start.attributes, &all);
    posix_spawnattr_setsigmask(&start.attributes, &none);
    posix_spawnattr_setpgroup(&start.attributes, 0);
    posix_spawnattr_setflags(&start.attributes,
                             POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETPGROUP);

    std::vector<char*> arguments;
    for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
    arguments.push_back(nullptr);
    return posix_spawnp(&process, arguments[0], &files.actions, &start.attributes, arguments.data(),
                        environment().data());
}

}  // namespace

std::unique_ptr<ChildProcess> ChildProcess::start(const std::vector<std::string>& words, Listener& listener,
                                                  int& error) {
    int pipe[2];
    if (pipe2(pipe, O_CLOEXEC) != 0) {
        error = errno;
        return nullptr;
    }
    fcntl(pipe[0], F_SETFL, O_NONBLOCK);
    pid_t process = 0;
    error = spawn(words, pipe[1], process);
    close(pipe[1]);
    // None for a process that has ended and was reaped already, as happens where SIGCHLD is ignored.
    const int descriptor = error ? -1 : int(syscall(SYS_pidfd_open, process, 0));
    if (!error && descriptor < 0) error = errno;
    if (error) {
        close(pipe[0]);
        return nullptr;
    }
    return std::unique_ptr<ChildProcess>(new ChildProcess(listener, process, pipe[0], descriptor));
}

ChildProcess::Watched::Watched(int fd, CONN_EVENT_PROC on_event, ChildProcess* process) : fd_(fd) {
    CONN_CREATE create{};
    create.cookie = process;
    ConnCreateConnection(&create, on_event, fd, 1, 0, &handle_);
}

ChildProcess::Watched::~Watched() {
    if (handle_) ConnClose(handle_, 0);
    close(fd_);
}

ChildProcess::ChildProcess(Listener& listener, int id, int output, int process)
    : listener_(listener), id_(id) {
    const auto on_output = [](CONN_EVENT* event) {
        if (event->event == CONN_EVENT_INPUT) static_cast<ChildProcess*>(event->cookie)->read_output(1);
        return 0;
    };
    const auto on_end = [](CONN_EVENT* event) {
        if (event->event == CONN_EVENT_INPUT) static_cast<ChildProcess*>(event->cookie)->read_end();
        return 0;
    };
    output_ = std::make_unique<Watched>(output, on_output, this);
    process_ = std::make_unique<Watched>(process, on_end, this);
}

ChildProcess::~ChildProcess() = default;

// At most `rounds` reads, for a program may print without end.
void ChildProcess::read_output(int rounds) {
    char bytes[4096];
    while (output_ && rounds--) {
        const ssize_t size = read(output_->fd(), bytes, sizeof bytes);
        if (size < 0) return;
        if (size == 0) output_.reset();  // nobody can write any more
        line_.append(bytes, size_t(size));
        const bool is_all = !output_ || line_.size() > longest_line;
        const size_t whole = is_all ? line_.size() : line_.rfind('\n') + 1;  // 0: there is no end yet
        std::string_view text = std::string_view(line_).substr(0, whole);
        if (text.ends_with('\n')) text.remove_suffix(1);
        if (!text.empty()) listener_.printed(text);
        line_.erase(0, whole);
    }
}

void ChildProcess::read_end() {
    siginfo_t how{};
    const bool is_known = waitid(P_PIDFD, id_t(process_->fd()), &how, WEXITED | WNOHANG) == 0;
    if (is_known && !how.si_pid) return;  // it runs
    read_output(100);
    process_.reset();
    const std::string number = std::to_string(how.si_status);
    if (!is_known) return listener_.ended("an unknown status", -1);
    if (how.si_code == CLD_EXITED) return listener_.ended("status " + number, how.si_status);
    listener_.ended("signal " + number + " (" + strsignal(how.si_status) + ")", 128 + how.si_status);
}

bool ChildProcess::is_running() const {
    return process_ != nullptr;
}

bool ChildProcess::has_ended(int milliseconds) const {
    if (!process_) return true;
    pollfd end{process_->fd(), POLLIN, 0};
    return poll(&end, 1, is_ours() ? milliseconds : 0) > 0;
}

int ChildProcess::ask_to_end() {
    const auto send = [this](int signal) {
        return syscall(SYS_pidfd_send_signal, process_->fd(), signal, nullptr, 0) == 0 ? 0 : errno;
    };
    if (!process_ || !is_ours()) return ESRCH;
    const int refused = send(SIGTERM);
    if (refused && refused != ESRCH) send(SIGKILL);
    send(SIGCONT);  // one that is stopped would keep its locks in the database
    return refused;
}

bool ChildProcess::wait_for_end(int milliseconds) {
    if (!has_ended(milliseconds)) return false;
    if (process_) read_end();
    return true;
}

}  // namespace quorvane
