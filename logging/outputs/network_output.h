// Sends a log's records to the hub that its options name, as messages of type 1101. While no hub can be
// reached they wait, on disk when they are many and also over the end of the process. What the hub hasn't
// said that it has read is sent again after a loss, so that some records may arrive twice.
#pragma once

#include <deque>
#include <optional>

#include "connection/loop.h"
#include "foundation/containers/spool_files.h"
#include "foundation/threads/told_once.h"
#include "logging/outputs/log_output.h"
#include "logging/outputs/waiting_records.h"
#include "peers/hub_client.h"

namespace quorvane {

// What these threads log is about the way to the hub. Sent there, it would follow each loss of the connection
// and could bring on the next.
inline thread_local bool sends_records = false;

class NetworkOutput final : public TLogOutput, public TQVBaseConsumer {
public:
    // After both hubs failed, they are tried again every `retry_time` milliseconds. What comes before
    // `begin`, if that is valid, waits in memory.
    static constexpr int usual_retry_time = 10'000;
    NetworkOutput(const std::string& application, const TLogCluster* hubs, const TLogOptions& options,
                  int retry_time = usual_retry_time, const std::shared_future<void>& begin = {});
    ~NetworkOutput() override;

    // Debug records and events of category 1 stay here: two hubs would go on telling each other of them.
    void write(const TLogMessage& record, std::string_view packed) override;
    void configure(const TLogOptions& options, const TLogCluster* hubs) override;
    void end() override;

private:
    WaitingRecords waiting_;

    // What follows belongs to the thread.
    void follow(const std::string& hubs);
    void connect();
    void use_folder();
    bool move_files();
    void OnMessage(_TQVMessage* form) override;
    void OnLoss(size_t unsent) override;  // those are sent again
    void work();  // sends what the hub takes, and moves to disk what is too much for memory
    bool has_records() const;
    bool may_answer() const;  // the hub is there, or being tried
    bool is_full() const;     // the hub has to read first
    bool send_next();
    void see_what_left(size_t unsent);  // so many records that were sent last haven't been read
    bool take_block();
    bool leave_oldest_file();  // when it can't be read; false: try again later
    void drop_block();
    void send_loss_note(std::string_view neighbour);
    bool send(std::string_view packed, size_t end);  // in block_
    void spool();
    const SpoolFile* store(std::string_view records, size_t left = 0);
    void finish();

    const std::string application_;
    const int retry_time_;
    std::string hubs_;           // as text
    bool has_new_hubs_ = false;  // hub_ isn't one of them, and has still to read what it got
    std::unique_ptr<QVServerPair> hub_;

    // From the oldest record to the newest: block_, files_, newest_, waiting_.
    std::string block_;                      // is being sent, and stays until the hub has read it
    size_t sent_ = 0;                        // bytes of it that the connection was given
    size_t left_ = 0;                        // bytes of it that need no second attempt
    std::deque<size_t> ends_;                // of the records between these two
    const SpoolFile* block_file_ = nullptr;  // where it also stands; null: nowhere
    std::optional<SpoolFiles> files_;        // the label of a file is its left_
    ToldOnce unreadable_;                    // of them
    std::string spool_;                      // the name that they are to have
    std::string newest_;                     // on its way to a file
    bool can_spool_ = true;                  // not again at once after a failure
    int spool_error_ = 0;                    // the one last told
    size_t lost_on_disk_ = 0;                // records that had to make room for later ones

    bool is_ending_ = false;
    bool had_hub_ = false;
    std::chrono::steady_clock::time_point send_from_{};
    std::chrono::steady_clock::time_point send_until_ = std::chrono::steady_clock::time_point::max();
    Timer tick_;
    Timer look_;  // for the files of others
    Timer soon_;
    Loop loop_;
};

}  // namespace quorvane
