#include "logging/outputs/network_output.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "foundation/containers/spool_file.h"
#include "foundation/threads/process_end.h"
#include "logging/catalogue.h"
#include "logging/trouble.h"

namespace {
using std::chrono::steady_clock;

constexpr size_t most_unsent = 256 << 10;   // bytes; then this is the better place to wait
constexpr uint64_t most_on_disk = 1 << 30;  // bytes
constexpr auto time_to_spool = std::chrono::milliseconds(500);
constexpr int tick_time = 1000;  // milliseconds
constexpr int soon = 10;         // milliseconds

// What these threads log is about the way to the hub. Sent there, it would follow each loss of the connection
// and could bring on the next.
thread_local bool sends_records = false;

std::string spool_name(std::string application, const TLogOptions& options) {
    std::replace(application.begin(), application.end(), '/', '_');
    return (options.spool.empty() ? "" : options.spool + '/') + "lognet-" + application;
}

std::shared_ptr<TLogCluster> copy_of(const TLogCluster* hubs) {
    return {TKVListDup(hubs), TKVListFree};
}
}  // namespace

// ---- the log's threads ------------------------------------------------------------------------------------

NetworkOutput::NetworkOutput(const std::string& application, const TLogCluster* hubs,
                             const TLogOptions& options, int retry_time)
    : retry_time_(retry_time), files_(spool_name(application, options)), loop_("log network") {
    loop_.post([this, hubs = copy_of(hubs)] {
        sends_records = true;
        files_->claim();
        follow(hubs.get());
        tick_ = loop_.every(tick_time, [this] {
            files_->claim();  // another process may have had the name
            can_spool_ = true;
            work();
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

void NetworkOutput::configure(const TLogOptions&, const TLogCluster* hubs) {
    loop_.post([this, hubs = copy_of(hubs)] { follow(hubs.get()); });
}

void NetworkOutput::end() {
    loop_.post([this] {
        if (!send_until_) send_until_ = end_deadline() - time_to_spool;
        work();
    });
}

// ---- sending ----------------------------------------------------------------------------------------------

void NetworkOutput::follow(const TLogCluster* hubs) {
    const std::unique_ptr<char, decltype(&free)> text(TKVListToString(hubs), free);
    if (!files_ || hubs_ == text.get()) return;
    hubs_ = text.get();
    if (hub_) OnLoss(hub_->unsent_messages());
    hub_ = std::make_unique<QVServerPair>(hubs, this, retry_time_);
}

void NetworkOutput::OnMessage(_TQVMessage*) {
    loop_.post([this] { work(); });  // the hub confirmed this client
}

void NetworkOutput::OnLoss(size_t unsent) {
    see_what_left(unsent);
    sent_ = left_;
    ends_.clear();
}

void NetworkOutput::work() {
    if (!files_) return;
    if (hub_->is_registered()) see_what_left(hub_->unsent_messages());
    while (send_next()) {
    }
    if (can_spool_ && (waiting_.size() >= WaitingRecords::many || !newest_.empty())) spool();

    const bool is_done = block_.empty() && files_->list().empty() && newest_.empty() && waiting_.size() == 0;
    if (send_until_ && (!hub_->is_registered() || steady_clock::now() >= *send_until_ || is_done))
        finish();
    else if (send_until_ || (!is_done && hub_->is_registered()))
        soon_ = loop_.after(soon, [this] { work(); });
}

bool NetworkOutput::send_next() {
    if (!hub_->is_registered() || hub_->unsent() >= most_unsent) return false;
    if (block_.empty() && !take_block()) return false;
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
    while (!files_->list().empty()) {
        const SpoolFile& oldest = files_->list().front();
        auto records = read_spool_file(oldest.path.c_str());
        if (!records && (errno == EMFILE || errno == ENFILE || errno == ENOMEM)) return false;
        if (records && records->size() > oldest.label) {
            block_ = std::move(*records);
            block_file_ = &oldest;
            sent_ = left_ = oldest.label;
            return true;
        }
        if (!records) tell_log_trouble("%s is lost: %s", oldest.path.c_str(), strerror(errno));
        files_->remove(oldest);
    }
    block_.swap(newest_);
    if (block_.empty()) block_ = waiting_.take();
    return !block_.empty();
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
    for (;;) {
        if (newest_.empty()) newest_ = waiting_.take();
        if (newest_.empty() || !store(newest_)) return;
        newest_.clear();
    }
}

const SpoolFile* NetworkOutput::store(std::string_view records, size_t left) {
    if (files_->size() + records.size() > most_on_disk) {
        size_t sent = 0;  // of the oldest file
        if (block_file_) {
            sent = count_spool_records(std::string_view(block_).substr(0, left_));
            drop_block();
        }
        const size_t removed = files_->limit(most_on_disk - records.size());
        lost_on_disk_ += removed - std::min(removed, sent);
    }
    const SpoolFile* file = files_->add(records, left);
    const int error = file ? 0 : errno;
    if (error && error != spool_error_)
        tell_log_trouble("records for the hub can't be written to disk: %s",
                         error == EWOULDBLOCK ? "another process has their files" : strerror(error));
    spool_error_ = error;
    can_spool_ = file;
    return file;
}

void NetworkOutput::finish() {
    OnLoss(hub_->unsent_messages());
    spool();
    const std::string_view unsaved = block_file_ ? "" : std::string_view(block_).substr(left_);
    if (const size_t lost = lost_on_disk_ + count_spool_records(unsaved) + count_spool_records(newest_) +
                            count_spool_records(waiting_.take()))
        tell_log_trouble("%zu records for the hub are lost", lost);
    tick_.stop();
    soon_.stop();
    hub_.reset();
    files_.reset();
    end_.set_value();
}
