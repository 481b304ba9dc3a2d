// A stand-in for Stavik: shows what the applications of this host report, and switches them between primary
// and backup.
#include <poll.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <sstream>
#include <string>

#include "foundation/text/print_hook.h"
#include "foundation/threads/process_end.h"
#include "peers/agent_client.h"
#include "standins/agent/agent.h"

namespace {

constexpr char help[] =
    "agent PORT     (2000 or more; the host object's SVKPort names it)\n\n"
    "Commands, for all applications or those of that name:\n"
    "  primary [NAME]\n  backup [NAME]\n  exit [NAME]\n  check [NAME]\n\n"
    "primary and backup also count whenever that application registers from then on.\n";

const std::map<int, const char*> statuses = {
    {ODW_APP_STATUS_RUNNING, "running"},       {ODW_APP_STATUS_INITIALIZING, "initializing"},
    {ODW_APP_STATUS_SUSPENDING, "suspending"}, {ODW_APP_STATUS_SERVICE_UNAVAILABLE, "service unavailable"},
    {ODW_APP_STATUS_SUSPENDED, "suspended"},
};
const std::map<std::string, TAppRunMode> run_modes = {
    {"primary", APP_RUNMODE_PRIMARY},
    {"backup", APP_RUNMODE_BACKUP},
    {"exit", APP_RUNMODE_EXIT},
};

// Filled by hear and emptied when a connection goes; obey walks it to find whom to ask.
std::map<CONN_HANDLE*, std::string> applications;  // their names
// Holds primary and backup but not exit, as otherwise an application would be told to end whenever
// it came back.
std::map<std::string, TAppRunMode> kept_modes;  // what was last said of each name, also of one that is away

std::string status_in(const message* told) {
    const int status = static_cast<int>(msg_get_int_attrib_value(told, SVKATTR_STATUS));
    const auto known = statuses.find(status);
    // A status that the table doesn't know is shown by its number.
    return known == statuses.end() ? "status " + std::to_string(status) : known->second;
}

// What a message says, as the end of a sentence that begins with the application's name.
std::string said(const message* told) {
    switch (told->msg_id) {
        // A run mode other than primary is shown as backup here, whatever its value.
        case SVK_REGISTER:
            return "has registered: process " +
                   std::to_string(msg_get_int_attrib_value(told, SVKATTR_PROCESS)) + ", " + status_in(told) +
                   (msg_get_int_attrib_value(told, SVKATTR_RUN_MODE) == APP_RUNMODE_PRIMARY ? ", primary"
                                                                                            : ", backup");
        case SVK_STATUS:
        case SVK_CHECK_ANSWER:
            return "is " + status_in(told);
        case SVK_RUN_MODE_ANSWER:
            // Just the result 1 counts as taken; other values read as a refusal.
            return msg_get_int_attrib_value(told, SVKATTR_RESULT) == 1 ? "has taken the run mode"
                                                                       : "refuses the run mode";
        case SVK_EXIT:
            return "ends in order";
        default:
            return "says " + std::to_string(told->msg_id);
    }
}

// Called for each message that an application sends, and with a null message when its connection
// is gone. Prints one line, then either forgets the application or, when it registers, repeats the
// mode that was kept for its name.
void hear(StandInAgent& agent, CONN_HANDLE* application, const message* told) {
    if (!told && !applications.contains(application)) return;  // never said who it is
    const char* name = msg_get_string_attrib_value(told, SVKATTR_NAME);
    if (name) applications[application] = name;
    // The index makes an entry with an empty name for a connection that has sent something but no
    // name yet. Such a one is still reached by commands without a name. The line is printed before
    // the entry is erased below, as it needs the name.
    std::printf("%s %s\n", applications[application].c_str(), told ? said(told).c_str() : "has left");
    if (!told) {
        applications.erase(application);
    } else if (told->msg_id == SVK_REGISTER) {
        // Asks just where the two differ: with primary kept, an application that registers as
        // backup is sent primary, and one that registers as primary is left alone.
        const auto kept = kept_modes.find(applications[application]);
        if (kept != kept_modes.end() && kept->second != msg_get_int_attrib_value(told, SVKATTR_RUN_MODE))
            agent.ask(application, SVK_SET_RUN_MODE, kept->second);
    }
}

// Splits the line at blanks into a command and a name, and ignores further words. An empty line is
// no command either and shows the help.
void obey(StandInAgent& agent, const std::string& line) {
    std::string command, name;
    std::istringstream(line) >> command >> name;
    const auto mode = run_modes.find(command);
    if (mode == run_modes.end() && command != "check") {
        std::fputs(help, stdout);
        return;
    }
    // From here on, the end of run_modes stands for check, the one command that sets no mode.
    const bool is_kept = mode != run_modes.end() && mode->second != APP_RUNMODE_EXIT;
    int asked = 0;
    for (const auto& [application, its_name] : applications) {
        if (!name.empty() && name != its_name) continue;
        mode == run_modes.end() ? agent.ask(application, SVK_CHECK)
                                : agent.ask(application, SVK_SET_RUN_MODE, mode->second);
        // Kept under the name of each application asked, even if the command gave none. So a bare
        // "primary" lasts for those registered now, not for names that turn up later.
        if (is_kept) kept_modes[its_name] = mode->second;
        asked++;
    }
    if (asked) return;
    // With nobody of that name, "backup Foo" is kept until Foo registers, when hear sends it.
    // Without a name, or for exit and check, there is nothing to keep.
    if (is_kept && !name.empty()) {
        kept_modes[name] = mode->second;
        std::printf("%s is told as soon as it registers\n", name.c_str());
    } else {
        std::puts("No such application has registered");
    }
}

// Adds what was typed; false at the end of the input.
bool read_input(std::string& typed) {
    // The timeout of 0 lets poll return at once, so the loop in main goes on serving connections.
    // A failed poll counts as nothing typed.
    pollfd input{STDIN_FILENO, POLLIN, 0};
    if (poll(&input, 1, 0) <= 0) return true;
    char more[1000];
    // Takes at most 1000 bytes a round; the rest waits for the next one. An error ends the input
    // just as its end does.
    const ssize_t size = read(STDIN_FILENO, more, sizeof more);
    if (size > 0) typed.append(more, static_cast<size_t>(size));
    return size > 0;
}

}  // namespace

int main(int argc, char** argv) {
    // atoi gives 0 for text that is no number, so this, a missing argument and a port that is too
    // low all end in the same help.
    const int port = argc == 2 ? std::atoi(argv[1]) : 0;
    if (port < 2000) {
        std::fputs(help, stderr);
        return 2;
    }
    for (const int signal : {SIGINT, SIGTERM}) quorvane::end_at_signal(signal);
    // Line by line also into a pipe or a file, where output would otherwise wait for a full
    // buffer.
    setvbuf(stdout, nullptr, _IOLBF, 0);
    comlib_set_print_func(nullptr, nullptr);
    ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);
    StandInAgent agent(port);
    if (agent.port() != port) {
        std::fprintf(stderr, "Port %d is taken\n", port);
        return 1;
    }
    agent.on_message = [&agent](CONN_HANDLE* application, const message* told) {
        hear(agent, application, told);
    };
    std::printf("Waiting for applications on port %d\n", port);

    std::string typed;
    // Waits up to 50 ms for the connections, then looks at what was typed. At the end of the input
    // listens turns false for good, but the agent goes on hearing applications.
    for (bool listens = true; ConnPoll(CONN_POLL_ALL, 50, nullptr) < CONN_ERROR_INIT;) {
        listens = listens && read_input(typed);
        // What was read may hold several lines or half of one: of "check\nback" the first line is
        // obeyed and cut off with its line end, and "back" waits for its rest.
        for (size_t end; (end = typed.find('\n')) != std::string::npos; typed.erase(0, end + 1))
            obey(agent, typed.substr(0, end));
    }
}
