/*
 * Fills one process-wide record from the command line and uses it to choose which of the program's
 * callbacks runs. g_startup first plugs missing standard streams, then parses, then branches on
 * the parse result. The record has static storage, so g_startup_info returns the very object that
 * g_run_app gets a pointer to, with whatever the program changed in it.
 */
#include "peers/startup.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "foundation/text/names.h"

using quorvane::same_name;

namespace {

_TGStartupInfo startup_info;

// What a word of the command line decides, if it does.
struct {
    const char* word;
    TGStartupParseResult result;
} const decisions[] = {
    {"-version", CMDLPR_VERSION},   {"-v", CMDLPR_VERSION},          {"-h", CMDLPR_ERROR},
    {"-help", CMDLPR_ERROR},        {"-service", CMDLPR_NTSERIVICE}, {"-sstart", CMDLPR_NTSSELFSTART},
    {"-sstop", CMDLPR_NTSSELFSTOP},
};

// Cuts what doesn't fit and still ends it with a zero: of a host with 300 characters, the first
// 254 stay.
template <size_t size>
void copy_text(char (&target)[size], const char* text) {
    std::snprintf(target, size, "%s", text);
}

// Returns a pointer because CMDLPR_ERROR is a decision too, so only null can mean that the word
// decides nothing.
const TGStartupParseResult* decision_of(const char* word) {
    for (auto& decision : decisions)
        if (same_name(word, decision.word)) return &decision.result;
    return nullptr;
}

// Takes the value of an option that has one here. Other options belong to the libraries.
void take_option(_TGStartupInfo& info, const char* word, const char* value) {
    if (same_name(word, "-host")) {
        copy_text(info.szKestrinHost, value);
        info.iExistsCSHost = 1;
    } else if (same_name(word, "-port")) {
        info.iKestrinPort = std::atoi(value);
        info.iExistsCSPort = 1;
    } else if (same_name(word, "-app")) {
        copy_text(info.szKestrinAppName, value);
        info.iExistsCSApp = 1;
    } else if (same_name(word, "-lmspath")) {
        copy_text(info.szLmsPath, value);
    }
}

void parse(int argc, char** argv) {
    _TGStartupInfo& info = startup_info = {};
    info.argc = argc;
    info.argv = argv;
    const TGStartupParseResult* decided = nullptr;
    for (int i = 1; i < argc; i++) {
        if (auto* decision = decision_of(argv[i])) {
            if (!decided) decided = decision;
        } else if (argv[i][0] == '-' && i + 1 < argc && argv[i + 1][0] != '-') {
            // Options unknown here lose their value as well: in "-log-verbose all", "all" is
            // skipped. In "-quiet -Port 7", "-quiet" stands alone, as a word with a dash is no
            // value.
            take_option(info, argv[i], argv[i + 1]);
            i++;
        }
    }
    const bool complete = info.iExistsCSHost && info.iExistsCSPort && info.iExistsCSApp;
    info.ParseResult = decided ? *decided : complete ? CMDLPR_START : CMDLPR_ERROR;
}

// Without a standard stream, its number would go to a connection, which would then get what is printed.
void open_missing_streams() {
    int descriptor;
    // open() gives the lowest free number. If 0 and 2 are missing, it gives 0, 2 and then 3, which
    // alone is closed again.
    do descriptor = open("/dev/null", O_RDWR);
    while (descriptor >= 0 && descriptor <= STDERR_FILENO);
    if (descriptor >= 0) close(descriptor);
}

}  // namespace

const _TGStartupInfo& g_startup_info() {
    return startup_info;
}

int g_startup(int, int, int argc, char** argv) {
    open_missing_streams();
    parse(argc, argv);
    switch (startup_info.ParseResult) {
        // The program runs even after CMDLPR_ERROR, so g_run_app has to look at ParseResult
        // itself.
        case CMDLPR_ERROR:
        case CMDLPR_START:
        case CMDLPR_NTSERIVICE:
            return g_run_app(argc, argv, &startup_info);
        default:
            g_print_version();
            return 0;
    }
}

void g_shutdown() {
    g_shutdown_app();
}
