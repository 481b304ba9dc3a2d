/*
 * Hands records from the threads that log to one thread that owns the connection to the hub, with
 * a queue between them. write() packs a record and queues it; run() polls the connection and calls
 * send_waiting(), which turns queued records into messages. A record leaves the queue after the
 * connection has accepted it, so a refused one is tried again later. On destruction the thread
 * gets a last chance to empty the queue, and what then remains is reported as lost.
 */
#include "logging/network_output.h"

#include <algorithm>
#include <chrono>

#include "connection/connlib.h"
#include "logging/catalogue.h"
#include "logging/trouble.h"
#include "peers/hub_client.h"

namespace {
using std::chrono::steady_clock;

constexpr auto time_to_close = std::chrono::seconds(2);
constexpr int queue_size = 1000;         // records in memory, and in each file
constexpr size_t most_unsent = 1 << 20;  // bytes; then the queue is the better place to wait
constexpr int poll_time = 50;            // milliseconds

// What these threads log is about the way to the hub. Sent there, it would follow each loss of the connection
// and could bring on the next.
thread_local bool sends_records = false;

// Application "a/b" with the spool folder "/tmp" gives "/tmp/lognet-a_b"; its own slash would
// otherwise name a subfolder.
std::string spool_name(std::string application, const TLogOptions& options) {
    std::replace(application.begin(), application.end(), '/', '_');
    return (options.spool.empty() ? "" : options.spool + '/') + "lognet-" + application;
}
}  // namespace

NetworkOutput::NetworkOutput(const std::string& application, const TLogCluster* hubs,
                             const TLogOptions& options, int retry_time)
    : hubs_(TKVListDup(hubs)), retry_time_(retry_time), queue_(queue_size) {
    queue_.create(queue_size, spool_name(application, options).c_str(), queue_.owns_data);
    thread_ = std::thread(&NetworkOutput::run, this);
}

NetworkOutput::~NetworkOutput() {
    closing_ = true;
    thread_.join();
    if (const int left = queue_.get_count())
        tell_log_trouble("%d records for the hub are lost, it could not be reached", left);
}

void NetworkOutput::write(const TLogMessage& record) {
    if (record.priority == LOG_MSG_DEBUG || record.category == log_category_local || sends_records) return;
    PackedRecord packed{0, nullptr, record.ID, record.appDBID};
    packed.pData = log_pack_on_heap(record, &packed.DataLength);
    // A queue that refuses the record leaves its bytes to this function, so they are freed here.
    if (packed.pData && queue_.put(packed) != 0) free(packed.pData);
}

void NetworkOutput::run() {
    sends_records = true;
    ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);
    {
        // The inner block destroys the connection before ConnCleanup() ends the library it uses.
        QVServerPair hub(hubs_.get(), nullptr, retry_time_);
        auto end = steady_clock::time_point::max();
        while (steady_clock::now() < end) {
            send_waiting(hub);
            if (closing_ && queue_.get_count() == 0 && hub.unsent() == 0) break;
            // The minimum keeps the first deadline: closing seen at 10.00 s sets 12.00, and 12.05
            // a round later changes nothing.
            if (closing_) end = std::min(end, steady_clock::now() + time_to_close);
            if (ConnPoll(CONN_POLL_ALL, poll_time, nullptr) >= 1000)
                std::this_thread::sleep_for(std::chrono::milliseconds(poll_time));
        }
    }
    ConnCleanup(nullptr);
}

void NetworkOutput::send_waiting(QVServerPair& hub) {
    PackedRecord packed;
    while (hub.is_registered() && hub.unsent() < most_unsent && queue_.peek(&packed) == 0) {
        const QVMessageOwner form(qvAllocMessage());
        if (!form) return;
        form->msgType = QVMSG_LOG_RECORD;
        form->msgOrigin = packed.application;
        form->msgKey.iFlags = QVKEY_INT | QVKEY_ULONG;
        form->msgKey.iKeyValue = packed.application;
        form->msgKey.ulKeyValue = static_cast<unsigned long>(packed.id);
        form->pvData = packed.pData;
        form->lDataLength = packed.DataLength;
        if (hub.send(form.get()) != 0) {
            // Still set, the pointer would be freed with the form while the queue holds it too.
            form->pvData = nullptr;  // it stays in the queue
            return;
        }
        queue_.get(&packed);  // the form frees its data
    }
}
