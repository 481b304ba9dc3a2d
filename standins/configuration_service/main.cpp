// Signals, the connection library and its loop, around the service.
#include <limits.h>
#include <poll.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <charconv>
#include <csignal>
#include <cstdio>
#include <system_error>

#include "connection/connlib.h"
#include "connection/options.h"
#include "foundation/text/print_hook.h"
#include "standins/configuration_service/service.h"

namespace {

constexpr char usage[] =
    "usage: configuration_service FILE DBID [PORT]\n"
    "  FILE  what to serve; configuration_service.md, or README.md, tells how it is written\n"
    "  DBID  of the application in it that is this service\n"
    "  PORT  in place of that application's; 0 takes a free one\n"
    "SIGHUP reads the file again.\n";

template <class T>
bool read_number(std::string_view text, T& number) {
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size() && !text.starts_with('-');
}

Service* service;
bool is_ending;

void on_accepted(int fd) {
    service->add_client(fd);
}
void on_lost(int fd) {
    service->answer();  // what it sent before
    service->drop_client(fd);
}
void on_signal(int fd) {
    signalfd_siginfo signal;
    if (read(fd, &signal, sizeof signal) != sizeof signal) return;
    if (signal.ssi_signo == SIGHUP)
        service->reload();
    else
        is_ending = true;
}

// What the connection library has to say. Its words at the start and end are for larger programs.
int print(void*, int, const char* format, va_list args) {
    return vprintf(format, args);
}
int be_silent(void*, int, const char*, va_list) {
    return 0;
}

// Standard output, to which a line goes whole or not at all: one that nobody reads must not stop the service.
void print_what_fits() {
    const auto write_line = [](void*, const char* line, size_t size) {
        constexpr int patience = 100;  // milliseconds, once, with a reader that is only slow
        static bool is_read = true;
        pollfd output{STDOUT_FILENO, POLLOUT, 0};
        is_read = poll(&output, 1, is_read ? patience : 0) == 1;
        if (is_read) is_read = write(STDOUT_FILENO, line, size) > 0;
        return static_cast<ssize_t>(size);
    };
    if (FILE* const output = fopencookie(nullptr, "w", {nullptr, write_line, nullptr, nullptr}))
        stdout = output;
    static char line[PIPE_BUF];  // what a pipe with room for anything takes without waiting
    setvbuf(stdout, line, _IOLBF, sizeof line);
}

}  // namespace

int main(int argc, char** argv) {
    unsigned long dbid = 0;
    int port = -1;
    if (argc < 3 || argc > 4 || !read_number(argv[2], dbid) || (argc == 4 && !read_number(argv[3], port)))
        return fputs(usage, stderr), 2;
    Service serving(argv[1], dbid, argc == 4 ? std::optional(port) : std::nullopt);
    service = &serving;

    print_what_fits();
    signal(SIGPIPE, SIG_IGN);
    sigset_t handled;
    sigemptyset(&handled);
    for (const int each : {SIGHUP, SIGTERM, SIGINT}) sigaddset(&handled, each);
    sigprocmask(SIG_BLOCK, &handled, nullptr);
    const int signals = signalfd(-1, &handled, SFD_CLOEXEC | SFD_NONBLOCK);

    comlib_set_print_func(nullptr, be_silent);
    conn_startup_ex(0, nullptr, CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED);
    conn_set_rebind_timeout(0);  // a port that another program has is an error
    comlib_set_print_func(nullptr, print);

    const bool is_started = serving.start(on_accepted, on_lost);
    if (is_started) {
        conn_register_input_handler(signals, on_signal);
        while (!is_ending) {
            conn_multi_scan(nullptr, 1000, CONN_POLL_ALL);
            serving.answer();
        }
        serving.stop();
    }
    comlib_set_print_func(nullptr, be_silent);
    conn_cleanup();
    close(signals);
    return is_started ? 0 : 1;
}
