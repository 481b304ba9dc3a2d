/*
 * Runs a line writer on a thread of its own, so that threads that log only append packed records
 * to a shared buffer. write(), configure() and end() leave their news and wake the thread; run()
 * then applies options, unpacks and writes the records, and decides whether to flush. The writer
 * is used by that thread alone and needs no lock.
 */
#include "logging/outputs/line_output.h"

#include <pthread.h>

#include <utility>

#include "foundation/containers/spool_file.h"

namespace quorvane {

using std::chrono::steady_clock;

static constexpr auto longest_buffered = std::chrono::seconds(1);

LineOutput::LineOutput(std::unique_ptr<LineWriter> writer, const TLogOptions& options,
                       std::shared_future<void> begin)
    : writer_(std::move(writer)),
      buffering_(options.buffering),
      thread_(&LineOutput::run, this, std::move(begin)) {}

LineOutput::~LineOutput() {
    end();
    thread_.join();
}

void LineOutput::write(const TLogMessage&, std::string_view packed) {
    if (waiting_.add(packed)) wake();
}

void LineOutput::configure(const TLogOptions& options, const TLogCluster*) {
    {
        std::lock_guard guard(lock_);
        // Two calls before the thread wakes leave just the later options.
        next_options_ = options;
    }
    wake();
}

void LineOutput::end() {
    {
        std::lock_guard guard(lock_);
        is_ending_ = true;
    }
    wake();
}

void LineOutput::wake() {
    {
        std::lock_guard guard(lock_);
        // Set under the lock, the flag keeps a wake that comes between the thread's check and its
        // wait.
        is_woken_ = true;
    }
    woken_.notify_one();
}

void LineOutput::run(const std::shared_future<void>& begin) {
    pthread_setname_np(pthread_self(), "log");
    if (begin.valid()) begin.wait();
    writer_->begin();
    constexpr auto never = steady_clock::time_point::max();
    auto flush_time = never;
    for (bool ending = false; !ending;) {
        std::optional<TLogOptions> options;
        {
            std::unique_lock guard(lock_);
            const auto is_woken = [this] { return is_woken_; };
            if (flush_time == never)
                woken_.wait(guard, is_woken);
            else
                woken_.wait_until(guard, flush_time, is_woken);
            is_woken_ = false;
            // Read before the records are taken, so the last round still writes what was added
            // before end().
            ending = is_ending_;
            options.swap(next_options_);
        }
        if (options) {
            writer_->configure(*options);
            buffering_ = options->buffering;
        }
        const auto now = steady_clock::now();
        // write_waiting() stands first because it must run in each round. With buffering, a round
        // at 0.0 s sets the flush for 1.0, one at 0.4 leaves that time alone, and an error flushes
        // at once.
        if (write_waiting() || !buffering_ || now >= flush_time) {
            writer_->flush();
            flush_time = never;
        } else if (flush_time == never) {
            flush_time = now + longest_buffered;
        }
    }
    // Destroying the writer comes before the signal, so whoever waits for the end finds it
    // finished with its output.
    writer_.reset();
    end_.set_value();
}

bool LineOutput::write_waiting() {
    const std::string records = waiting_.take();
    std::string_view rest = records;
    const auto record = std::make_unique<TLogMessage>();
    bool is_urgent = false;
    while (const auto packed = next_spool_record(rest)) {
        if (logUnPackLogMessage(record.get(), packed->data(), packed->size()) != 0) continue;
        writer_->write(*record);
        // One error among many records is enough, even if later ones are minor.
        is_urgent |= record->priority >= LOG_MSG_ERROR;
        logNetFreeMessageData(record.get());
    }
    return is_urgent;
}

}  // namespace quorvane
