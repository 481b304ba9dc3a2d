#include "logging/printing.h"

#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <mutex>

#include "foundation/threads/broken_pipe.h"

namespace quorvane {

namespace {

// What a thread that is cancelled gives back.
struct StreamLock {
    FILE* stream;
    void lock() { flockfile(stream); }
    void unlock() { funlockfile(stream); }
};

// As many lines as a pipe takes in one piece: nothing of others gets into it.
std::string_view first_piece(std::string_view lines) {
    if (lines.size() <= PIPE_BUF) return lines;
    size_t end = lines.rfind('\n', PIPE_BUF - 1);
    if (end == lines.npos) end = std::min(lines.find('\n'), lines.size() - 1);
    return lines.substr(0, end + 1);
}

}  // namespace

bool print_lines(FILE* stream, std::string_view lines, int patience) {
    const BrokenPipeIsAnError whoever_reads_it_may_end;
    pollfd output{fileno(stream), POLLOUT, 0};
    const bool is_terminal = isatty(output.fd);
    struct stat status;
    const bool is_file = fstat(output.fd, &status) == 0 && S_ISREG(status.st_mode);
    StreamLock stream_lock{stream};
    while (!lines.empty() && output.fd >= 0) {
        if (poll(&output, 1, patience) == 0) return false;
        const std::string_view piece = is_file ? lines : first_piece(lines);
        // The program may have half a line out, and the rest still in the stream: that goes first, and the
        // lock lets nothing come between. A terminal gets whole lines anyway, but may stop in the middle of a
        // piece: then the lock would hold up whoever prints, or wants to end.
        std::unique_lock guard(stream_lock, std::defer_lock);
        if (!is_terminal) guard.lock();
        std::fflush(stream);
        const ssize_t count = poll(&output, 1, 0) > 0 ? write(output.fd, piece.data(), piece.size()) : 0;
        if (count > 0)
            lines.remove_prefix(static_cast<size_t>(count));
        else if (count < 0 && errno != EINTR && errno != EAGAIN)
            return false;
    }
    return lines.empty();
}

}  // namespace quorvane
