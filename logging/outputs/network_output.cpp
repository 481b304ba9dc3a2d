#include "logging/outputs/network_output.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "foundation/containers/spool_file.h"
#include "foundation/lists/list_text.h"
#include "foundation/threads/process_end.h"
#include "logging/catalogue.h"
#include "logging/outputs/folder.h"
#include "logging/trouble.h"

namespace quorvane {

namespace {
using std::chrono::steady_clock;

// Bytes that the hub hasn't read. Then this is the better place for more: one that hangs may read them, too,
// when another hub has got them.
constexpr size_t most_unread = 256 << 10;
constexpr uint64_t most_on_disk = 1 << 30;  // bytes
// When the log ends: for the files. A hub that is there, or may be, has what comes before.
constexpr auto time_to_spool = std::chrono::milliseconds(500);
constexpr int tick_time = 1000;  // milliseconds
constexpr int soon = 10;         // milliseconds
// At the next hub, for subscribers to come there, too: after a loss they try each second. What waits
// meanwhile is lost when the application crashes.
constexpr auto time_for_subscribers = std::chrono::seconds(1);

std::string spool_name(std::string application, const TLogOptions& options) {
    std::replace(application.begin(), application.end(), '/', '_');
    return (options.spool.empty() ? "" : options.spool + '/') + "lognet-" + application;
}

}  // namespace

// ---- the log's threads ------------------------------------------------------------------------------------

NetworkOutput::NetworkOutput(const std::string& application, const TLogCluster* hubs,
                             const TLogOptions& options, int retry_time,
                             const std::shared_future<void>& begin)
    : application_(application),
      retry_time_(retry_time),
      files_(spool_name(application, options)),
      spool_(files_->name()),
      loop_("log network") {
    loop_.post([this, hubs = kvlist_text(hubs), begin] {
        if (begin.valid()) begin.wait();
        sends_records = true;
        prepare_folder_of(spool_);
        files_->claim();
        follow(hubs);
        tick_ = loop_.every(tick_time, [this] {
            files_->claim();  // another process may have had the name
            if (files_->name() != spool_ && files_->list().empty()) files_->move(spool_);
            can_spool_ = true;
            work();
        });
        look_ = loop_.every(6 * retry_time_, [this] {  // a minute
            // Gives the name free: the next claim also finds what others have left.
            if (files_->list().empty()) files_.emplace(std::string(files_->name()));
        });
    });
}

NetworkOutput::~NetworkOutput() {
    end();
    ended_.wait();
}

void NetworkOutput::write(const TLogMessage& record, std::string_view packed) {
    if (record.priority == LOG_MSG_DEBUG || record.category == log_category_local || sends_records) return;
    if (waiting_.add(packed)) loop_.post([this] { work(); });
}

void NetworkOutput::configure(const TLogOptions& options, const TLogCluster* hubs) {
    loop_.post([this, spool = spool_name(application_, options), hubs = kvlist_text(hubs)] {
        if (!files_) return;
        if (std::exchange(spool_, spool) != spool) {
            prepare_folder_of(spool_);
            use_folder();
        }
        follow(hubs);
    });
}

void NetworkOutput::end() {
    // The time also runs while a former one still has its own.
    loop_.post([this, send_until = end_deadline() - time_to_spool] {
        if (!std::exchange(is_ending_, true) && has_records() && !may_answer()) {
            spool();    // first, as the look-up of its name may take all the time
            connect();  // it may be back by now
        }
        send_until_ = std::min(send_until_, send_until);
        work();
    });
}

// ---- sending ----------------------------------------------------------------------------------------------

void NetworkOutput::follow(const std::string& hubs) {
    if (std::exchange(hubs_, hubs) == hubs) return;
    if (!hub_) return connect();
    has_new_hubs_ = true;
    send_until_ = std::min(send_until_, steady_clock::now());
    work();
}

void NetworkOutput::connect() {
    hub_.reset();
    const KVListOwner hubs(TKVListFromString(hubs_.c_str()));
    hub_ = std::make_unique<QVServerPair>(hubs.get(), this, retry_time_);
    has_new_hubs_ = false;
    send_until_ = steady_clock::time_point::max();
}

void NetworkOutput::OnMessage(_TQVMessage*) {  // the hub confirmed this client
    if (std::exchange(had_hub_, true)) send_from_ = steady_clock::now() + time_for_subscribers;
    loop_.post([this] { work(); });
}

void NetworkOutput::OnLoss(size_t unsent) {
    see_what_left(unsent);
    sent_ = left_;
    ends_.clear();
}

void NetworkOutput::work() {
    if (!files_) return;
    const auto now = steady_clock::now();
    const size_t unread = ends_.size();
    if (hub_->is_registered()) see_what_left(hub_->unsent_messages());
    const bool hub_reads = ends_.size() < unread;
    const bool may_send = now < send_until_ && (now >= send_from_ || is_ending_);
    while (may_send && send_next()) {
    }
    // Nothing else goes to the hub before it has answered.
    if (sent_ == block_.size() && (block_file_ || is_ending_)) hub_->unsent_messages(true);
    if (can_spool_ && (waiting_.size() >= WaitingRecords::many || !newest_.empty())) spool();

    const bool is_done = !has_records();
    const bool may_leave = !may_answer() || now >= send_until_;
    if (is_ending_ && (is_done || may_leave))
        finish();
    else if (has_new_hubs_ && may_leave)
        connect();
    else if (!soon_.is_running() && (is_ending_ || has_new_hubs_ || (!is_done && hub_->is_registered())))
        soon_ = loop_.after(is_full() && hub_reads ? 1 : soon, [this] { work(); });
}

bool NetworkOutput::has_records() const {
    return !block_.empty() || !files_->list().empty() || !newest_.empty() || waiting_.size() > 0;
}

bool NetworkOutput::may_answer() const {
    return hub_->is_registered() || hub_->is_connecting();
}

bool NetworkOutput::is_full() const {
    return sent_ - left_ >= most_unread;
}

bool NetworkOutput::send_next() {
    if (!hub_->is_registered() || is_full()) return false;
    if (sent_ == block_.size() && !take_block()) return false;
    std::string_view rest = std::string_view(block_).substr(sent_);
    const auto packed = next_spool_record(rest);
    if (packed && lost_on_disk_ > 0) send_loss_note(*packed);
    const size_t end = block_.size() - rest.size();
    if (packed && !send(*packed, end)) return false;
    sent_ = end;
    return packed.has_value();
}

void NetworkOutput::see_what_left(size_t unsent) {
    const size_t before = left_;
    for (; ends_.size() > unsent; ends_.pop_front()) left_ = ends_.front();
    if (ends_.empty()) left_ = sent_;
    if (left_ == block_.size())
        drop_block();
    else if (block_file_ && left_ != before)
        files_->set_label(*block_file_, left_);  // whoever reads it after a sudden end goes on there
}

// Makes sure that there is something to send, if there is.
bool NetworkOutput::take_block() {
    if (!block_.empty()) {  // the hub has still to read some of it
        if (!files_->list().empty() || !newest_.empty()) return false;
        if (soon_.is_running()) return false;  // a hundred at once cost the hub little more than one
        if (left_ > block_.size() / 2) {
            block_.erase(0, left_);
            for (size_t& end : ends_) end -= left_;
            sent_ -= std::exchange(left_, 0);
        }
        block_ += waiting_.take();
        return sent_ < block_.size();
    }
    while (!files_->list().empty()) {
        const SpoolFile& oldest = files_->list().front();
        auto records = read_spool_file(oldest.path.c_str());
        if (!records) {
            if (!leave_oldest_file()) return false;
            continue;
        }
        if (records->size() > oldest.label.number) {
            block_ = std::move(*records);
            block_file_ = &oldest;
            sent_ = left_ = oldest.label.number;
            return true;
        }
        files_->remove(oldest);
    }
    block_.swap(newest_);
    if (block_.empty()) block_ = waiting_.take();
    return !block_.empty();
}

bool NetworkOutput::leave_oldest_file() {
    if (is_passing_shortage(errno)) return false;
    const SpoolFile& oldest = files_->list().front();
    if (unreadable_.is_new(oldest.path))
        tell_log_trouble("%s can't be read, and is tried again from time to time: %s", oldest.path.c_str(),
                         strerror(errno));
    files_->leave(oldest);
    return true;
}

void NetworkOutput::drop_block() {
    if (block_file_ && left_ == block_.size()) files_->remove(*block_file_);
    block_file_ = nullptr;
    block_.clear();
    sent_ = left_ = 0;
    ends_.clear();
}

void NetworkOutput::send_loss_note(std::string_view neighbour) {
    std::string note;
    append_loss_note(note, neighbour, lost_on_disk_, "the hub was away for too long");
    std::string_view rest = note;
    if (send(*next_spool_record(rest), sent_)) lost_on_disk_ = 0;
}

bool NetworkOutput::send(std::string_view packed, size_t end) {
    const auto record = std::make_unique<TLogMessage>();
    if (logUnPackLogMessage(record.get(), packed.data(), packed.size()) != 0) return true;
    logNetFreeMessageData(record.get());
    const QVMessageOwner form(qvAllocMessage());
    if (!form) return false;
    form->msgType = QVMSG_LOG_RECORD;
    form->msgOrigin = record->appDBID;
    form->msgKey.iFlags = QVKEY_INT | QVKEY_ULONG;
    form->msgKey.iKeyValue = record->appDBID;
    form->msgKey.ulKeyValue = static_cast<unsigned long>(record->ID);
    form->pvData = reinterpret_cast<unsigned char*>(const_cast<char*>(packed.data()));
    form->lDataLength = static_cast<long>(packed.size());
    const bool sent = hub_->send(form.get()) == 0;
    form->pvData = nullptr;  // it isn't the form's
    if (sent) ends_.push_back(end);
    return sent;
}

// ---- waiting on disk --------------------------------------------------------------------------------------

void NetworkOutput::spool() {
    if (!block_.empty() && !block_file_ && !(block_file_ = store(block_, left_))) return;
    do {
        if (newest_.empty()) newest_ = waiting_.take();
        if (newest_.empty() || !store(newest_)) return;
        newest_.clear();
        // While others log, little has come since, and the hub has to answer for each file before the next.
    } while (is_ending_ || waiting_.size() >= WaitingRecords::many);
}

// Another process of this application may have the name, for as long as it runs. Then the files are called
// NAME~1-... or so: whoever claims NAME next finds them.
bool NetworkOutput::move_files() {
    bool is_moved = files_->move(spool_);
    for (int i = 1; !is_moved && errno == EWOULDBLOCK; i++)
        is_moved = files_->move(spool_ + '~' + std::to_string(i));
    return is_moved;
}

void NetworkOutput::use_folder() {
    if (!move_files())
        tell_log_trouble("records for the hub go on waiting in %s-*, as %s-* can't be used: %s",
                         files_->name().c_str(), spool_.c_str(), strerror(errno));
}

const SpoolFile* NetworkOutput::store(std::string_view records, size_t left) {
    make_folder_of(files_->name());
    if (!files_->claim() && errno == EWOULDBLOCK) move_files();
    if (files_->size() + records.size() > most_on_disk) {
        size_t sent = 0;  // of the oldest file
        if (block_file_) {
            sent = count_spool_records(std::string_view(block_).substr(0, left_));
            drop_block();
        }
        const uint64_t room = most_on_disk - records.size();
        size_t removed = files_->limit(room);
        while (files_->size() > room && leave_oldest_file()) removed += files_->limit(room);
        lost_on_disk_ += removed - std::min(removed, sent);
    }
    const SpoolFile* file = files_->add(records, left);
    const int error = file ? 0 : errno;
    if (error && error != spool_error_)
        tell_log_trouble("records for the hub can't be written to disk: %s", strerror(error));
    spool_error_ = error;
    can_spool_ = file;
    return file;
}

void NetworkOutput::finish() {
    hub_.reset();
    spool();
    if (!files_->name().starts_with(spool_) && !files_->list().empty()) use_folder();
    const std::string_view unsaved = block_file_ ? "" : std::string_view(block_).substr(left_);
    if (const size_t lost = lost_on_disk_ + count_spool_records(unsaved) + count_spool_records(newest_) +
                            count_spool_records(waiting_.take()))
        tell_log_trouble("%zu records for the hub are lost", lost);
    for (Timer* each : {&tick_, &look_, &soon_}) each->stop();
    files_.reset();
    end_.set_value();
}

}  // namespace quorvane
