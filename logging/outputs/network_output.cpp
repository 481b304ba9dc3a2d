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

constexpr size_t most_unsent = 1 << 20;     // bytes; then this is the better place to wait
constexpr size_t most_in_memory = 1 << 20;  // bytes that wait for a hub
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

size_t count_records(std::string_view records) {
    size_t count = 0;
    while (next_spool_record(records)) count++;
    return count;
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
            if (former_hub_ && former_hub_->unsent() == 0) former_hub_.reset();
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
    former_hub_ = std::move(hub_);
    hub_ = std::make_unique<QVServerPair>(hubs, this, retry_time_);
}

void NetworkOutput::OnMessage(_TQVMessage*) {
    loop_.post([this] { work(); });  // the hub confirmed this client
}

void NetworkOutput::work() {
    if (!files_) return;
    while (send_next()) {
    }
    if (can_spool_ && (waiting_.size() > most_in_memory || !newest_.empty())) spool();

    const bool is_done = block_.empty() && files_->list().empty() && newest_.empty() && waiting_.size() == 0;
    if (send_until_ &&
        (!hub_->is_registered() || steady_clock::now() >= *send_until_ || (is_done && hub_->unsent() == 0)))
        finish();
    else if (send_until_ || (!is_done && hub_->is_registered()))
        soon_ = loop_.after(soon, [this] { work(); });
}

bool NetworkOutput::send_next() {
    if (!hub_->is_registered() || hub_->unsent() >= most_unsent || !take_block()) return false;
    std::string_view rest = std::string_view(block_).substr(sent_);
    const auto packed = next_spool_record(rest);
    if (packed && !send(*packed)) return false;
    sent_ = block_.size() - rest.size();
    if (!rest.empty()) return true;
    if (block_file_) files_->remove(*block_file_);
    drop_block();
    return true;
}

// Makes sure that there is something to send, if there is.
bool NetworkOutput::take_block() {
    while (block_.empty() && !files_->list().empty()) {
        const SpoolFile& oldest = files_->list().front();
        auto records = read_spool_file(oldest.path.c_str());
        if (!records && (errno == EMFILE || errno == ENFILE || errno == ENOMEM)) return false;
        if (records && !records->empty()) {
            if (lost_on_disk_ > 0) {
                std::string_view rest = *records;
                append_loss_note(block_, next_spool_record(rest).value_or(""), lost_on_disk_,
                                 "the hub was away for too long");
                lost_on_disk_ = 0;
            }
            block_ += *records;
            block_file_ = &oldest;
        } else {
            if (!records) tell_log_trouble("%s is lost: %s", oldest.path.c_str(), strerror(errno));
            files_->remove(oldest);
        }
    }
    if (block_.empty()) block_.swap(newest_);
    if (block_.empty()) block_ = waiting_.take();
    return !block_.empty();
}

void NetworkOutput::drop_block() {
    block_.clear();
    block_file_ = nullptr;
    sent_ = 0;
}

bool NetworkOutput::send(std::string_view packed) {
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
    return sent;
}

// ---- waiting on disk --------------------------------------------------------------------------------------

void NetworkOutput::spool() {
    if (!block_.empty() && !block_file_) {
        newest_ = block_.substr(sent_);
        drop_block();
    }
    for (;;) {
        if (newest_.empty()) newest_ = waiting_.take();
        if (newest_.empty()) return;
        if (files_->size() + newest_.size() > most_on_disk) {
            if (block_file_) drop_block();
            lost_on_disk_ += files_->limit(most_on_disk - newest_.size());
        }
        can_spool_ = files_->add(newest_);
        const int error = can_spool_ ? 0 : errno;
        if (error && error != spool_error_)
            tell_log_trouble("records for the hub can't be written to disk: %s",
                             error == EWOULDBLOCK ? "another process has their files" : strerror(error));
        spool_error_ = error;
        if (error) return;
        newest_.clear();
    }
}

void NetworkOutput::finish() {
    if (block_file_) {
        const std::string_view unsent = std::string_view(block_).substr(sent_);
        if (unsent.size() != block_file_->size) files_->split(*block_file_, {{unsent}});
        drop_block();
    }
    spool();
    if (const size_t lost = lost_on_disk_ + count_records(newest_) + count_records(waiting_.take()))
        tell_log_trouble("%zu records for the hub are lost", lost);
    tick_.stop();
    soon_.stop();
    hub_.reset();
    former_hub_.reset();
    files_.reset();
    end_.set_value();
}
