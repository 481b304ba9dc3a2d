#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <set>

#include "configuration/cfgdesc.h"
#include "connection/connlib.h"
#include "connection/timer_thread.h"
#include "foundation/text/print_hook.h"
#include "foundation/version.h"
#include "utility/objects.h"
#include "utility/tea.h"

namespace {

using Words = std::vector<std::string>;

constexpr char usage[] =
    "Using for dumping:\n"
    "brislet -h host-name -p port [-t timeout] -al name -u name -pw password \n"
    "           -a app-dbid -at app-type -d [-s]\n"
    "           [-flk filter-key -flv filter-value ..]\n"
    "           [-fn field-name ..]  \n"
    "           [-a app-dbid -at app-type -d [-s]\n"
    "            [-flk filter-key -flv filter-value ..][-fn field-name ..] ..]\n\n"
    "Using for updating:\n"
    "brislet -h host-name -p port [-t timeout] -al name -u name -pw password\n"
    "           -a app-dbid -at app-type -fn field-name -fv field-data\n"
    "            [-fn field-name -fv field-data ..]\n"
    "            [-a app-dbid -at app-type -fn field-name -fv field-data\n"
    "             [-fn field-name -fv field-data ..] ..]\n\n"
    "Using for printing versions:\n"
    "brislet -h host-name -p port [-t timeout] -al name -u name -pw password \n"
    "           -lv\n\n"
    "Using for comparing versions:\n"
    "brislet -cv version1 version2 \n\n"
    "Using for encrypting password:\n"
    "brislet -ep password -pk tea_key\n\n"
    "Sequence of -a app-dbid -at app-type -d [-s] [-flk filter-key -flv \n"
    "filter-value ..] [-fn field-name .. ] for dumping may be replaced with  \n"
    "sequence of -a app-dbid -at app-type -fn field-name -fv field-data [-fn \n"
    "field-name -fv field-data .. ] for updating and vice versa.\n\n"
    "Using local filter for dumping:\n"
    "brislet recognizes complex syntax of filter-key value for dump operation. "
    "Syntax of complex parameter is:\n"
    "\t<namespace>:<operation>(<cfgfilter>)\n"
    "Only 'local' (filter is executed locally) namespace is supported, "
    "only 'ncase' operation (case insensitive comparision) is supported, "
    "only 'name' cfgfilter ('name' object field value) is supported. Example:\n"
    "\tlocal:ncase(name)\n"
    "For details please consult the documentation.\n\n"
    "More of this syntax, and of input files, stands in brislet.md, or utility/README.md.\n";

// The command line is there for every user of the machine to see. A new value may be the database's password.
void hide_passwords(int argc, char** argv) {
    const bool encrypts = argc > 1 && !std::strcmp(argv[1], "-ep");
    const std::set<std::string> secret{"-pw", "-epw", "-pk", "-ep", "-fv"};
    for (int i = argc - 1; i > 1; i--)
        if (encrypts || secret.contains(argv[i - 1])) std::memset(argv[i], 0, std::strlen(argv[i]));
}

int explain(int code) {
    const bool is_known = code >= 0 && code < static_cast<int>(std::size(exit_code_names));
    std::printf("Code '%s'\n", is_known ? exit_code_names[code] : "undefined");
    return urcSuccess;
}

int encrypt(const std::string& password, const std::string& key) {
    const std::optional<std::string> digits = tea_crypter::encrypt(password, key);
    if (!digits) return urcIncorrectCommandLineSyntax;
    std::printf("password=%s\n", digits->c_str());
    return urcSuccess;
}

bool is_output_written() {
    return std::fflush(stdout) == 0 && !std::ferror(stdout);
}

EUtilResultCode carry_out(const std::vector<Operation>& operations) {
    Session session;
    const Credentials* login = nullptr;
    for (const Operation& operation : operations) {
        EUtilResultCode result = urcSuccess;
        if (!login || *login != operation) result = session.log_in(operation);
        login = &operation;
        if (!result)
            result = operation.is_dump          ? dump_objects(session, operation)
                     : operation.lists_versions ? session.print_versions()
                                                : update_object(session, operation);
        if (result) return result;
        if (!is_output_written()) return urcCantOpenOutputFile;
    }
    return urcSuccess;
}

int run(Words words) {
    const size_t count = words.size();
    const std::string first = count ? words[0] : "";
    if (first == "-help" || first == "-v" || first == "-?") {
        std::fprintf(stderr, "\n\nBrislet. Version %s.\n\n%s", system_version, usage);
        return urcSuccess;
    }
    if (first == "-e" && count == 2 && is_number(words[1])) return explain(to_number(words[1]));
    if (first == "-cv" && count == 3)
        return cfg_product_version(words[1].c_str()).compare(cfg_product_version(words[2].c_str()));
    if (first == "-ep") {
        if (count == 2) return encrypt(words[1], tea_crypter::default_key());
        if (count == 4) return encrypt(words[1], words[3]);
        // A list of operations, then, in which these words say nothing.
        std::erase_if(words, [](const std::string& word) { return word == "-ep" || word == "-cv"; });
    }

    const TimeLimit until_first_request(to_number(default_timeout));
    std::vector<Operation> operations;
    if (const EUtilResultCode failure = read_operations(words, operations)) return failure;
    comlib_set_print_func(nullptr, nullptr);
    if (conn_startup() < 0) {
        std::fputs("Cannot conn_startup, EXITing...\n", stderr);
        return 1;
    }
    ConnTimerThread ticks;
    ticks.Start();
    const EUtilResultCode result = carry_out(operations);
    ticks.Stop();
    conn_cleanup();
    return result;
}

}  // namespace

int main(int argc, char** argv) {
    const Words words(argv + (argc > 0), argv + argc);
    hide_passwords(argc, argv);
    std::signal(SIGINT, [](int) { _exit(urcUserBreakCaught); });
    std::signal(SIGPIPE, SIG_IGN);  // whoever read our output is gone: a failed write, like any other
    const int result = run(words);
    return result || is_output_written() ? result : urcCantOpenOutputFile;
}
