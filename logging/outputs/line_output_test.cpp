/*
 * Runs a LineOutput over a writer that keeps its lines in memory. Records go in on the test's
 * thread; the output's own thread hands them to Writer, which collects them in `unflushed` and
 * moves them to `written` when it is flushed. The tests look at `written`, so they see what was
 * flushed and not what was merely handed over.
 */
#include "logging/outputs/line_output.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

#include "logging/testing.h"

using namespace quorvane;

namespace {

// What became of the lines, told by text. It can be made to stand still.
struct Lines {
    std::mutex disk;  // who holds it stops the writer
    std::mutex lock;
    std::string written, unflushed;

    std::string text() {
        const std::lock_guard guard(lock);
        return written;
    }
};

class Writer final : public LineWriter {
public:
    explicit Writer(Lines& lines) : lines_(lines) {}
    void write(const TLogMessage& record) override {
        const std::lock_guard disk(lines_.disk);
        lines_.unflushed += record.text + std::string("\n");
    }
    void flush() override {
        const std::lock_guard guard(lines_.lock);
        lines_.written += std::exchange(lines_.unflushed, {});
    }
    void configure(const TLogOptions& options) override { lines_.unflushed += options.spool + '\n'; }

private:
    Lines& lines_;
};

void write(LineOutput& output, const std::string& text, int priority = LOG_MSG_DEBUG) {
    const TLogMessage record = log_record(text.c_str(), priority);
    output.write(record, log_pack(record));
}

TEST(LineOutput, HoldsUpNobodyAndCountsWhatItHasNoRoomFor) {
    Lines lines;
    constexpr int records = 3000;
    {
        LineOutput output(std::make_unique<Writer>(lines), {});
        // Declared after `output`, so it is released first. The output's destructor waits for its
        // thread, and that would wait for `disk` for ever.
        const std::lock_guard standstill(lines.disk);
        for (int i = 0; i < records; i++) write(output, std::string(9000, 'a'));
    }
    int kept = 0, lost = 0;  // the thread may have come late and met two gaps
    // No lock is needed, as the output and its thread are gone.
    std::istringstream written(lines.written);
    for (std::string line; std::getline(written, line);) {
        kept += line[0] == 'a';
        // atoi gives 0 for a line of a's, so what adds up here are the numbers that begin the
        // notes of loss.
        lost += std::atoi(line.c_str());
    }
    EXPECT_GT(kept, 0);
    EXPECT_GT(lost, 0);
    EXPECT_EQ(kept + lost, records);
}

TEST(LineOutput, BeginsWhenTheFormerOneHasEnded) {
    Lines lines;
    std::promise<void> end_of_former;
    LineOutput output(std::make_unique<Writer>(lines), {}, end_of_former.get_future());
    write(output, "after");
    output.end();
    {
        const std::lock_guard guard(lines.lock);
        lines.written += "before\n";
    }
    end_of_former.set_value();
    EXPECT_TRUE(wait_until([&] { return output.has_ended(); }));
    EXPECT_EQ(lines.text(), "before\nafter\n");
}

TEST(LineOutput, BuffersAsItsOptionsTell) {
    Lines lines;
    TLogOptions options;
    LineOutput output(std::make_unique<Writer>(lines), options);
    write(output, "at once");
    EXPECT_TRUE(wait_until([&] { return lines.text() == "at once\n"; }));
    options.buffering = true;
    options.spool = "configured";
    output.configure(options, nullptr);
    write(output, "debug");
    write(output, "standard", LOG_MSG_ERROR);
    EXPECT_TRUE(wait_until([&] { return lines.text().ends_with("debug\nstandard\n"); })) << lines.text();
    write(output, "debug");
    // No later record pushes this one out of the buffer: the output has to flush by itself.
    EXPECT_TRUE(wait_until([&] { return lines.text().ends_with("standard\ndebug\n"); }))
        << "nothing waits long";
}

}  // namespace
