// Sends a log's records to the hub that its options name, as messages of type 1101, from a thread of its own.
// While no hub can be reached they wait, on disk when they are many. What was handed to a connection that
// then breaks is lost, as the protocol has no acknowledgement.
#pragma once

#include <atomic>
#include <thread>

#include "foundation/containers/GSafeSpooledQueueT.h"
#include "logging/log_output.h"

class QVServerPair;

class NetworkOutput : public TLogOutput {
public:
    // After both hubs failed, they are tried again every `retry_time` milliseconds.
    NetworkOutput(const std::string& application, const TLogCluster* hubs, const TLogOptions& options,
                  int retry_time = 10'000);
    ~NetworkOutput() override;  // allows two seconds to send what waits

    // Debug records and events of category 1 stay here: two hubs would go on telling each other of them.
    void write(const TLogMessage& record) override;

private:
    struct PackedRecord {
        long DataLength;
        unsigned char* pData;
        int id;
        int application;
    };

    void run();
    void send_waiting(QVServerPair& hub);

    KVListOwner hubs_;
    int retry_time_;
    CGSafeSpooledQueue<PackedRecord, &PackedRecord::id, &PackedRecord::application> queue_;
    std::atomic<bool> closing_ = false;
    std::thread thread_;
};
