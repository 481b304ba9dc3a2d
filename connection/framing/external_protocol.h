// An application's own framing, by its table of operations.
#pragma once

#include <string>

#include "connection/core/port.h"

namespace quorvane {

// Frames a stream by the operations in an application's table. Bytes of the stream gather in
// input_, and cut_ marks how far the packets that have gone up reach.
class ConnExternalProtocol final : public ConnProtocol {
public:
    // The table is held by reference, not copied: it must not be null and has to outlive this
    // layer and its clones.
    explicit ConnExternalProtocol(protocol* table) : table_(*table) {}
    ~ConnExternalProtocol() override;

    const char* GetName() const override { return "ext"; }
    int Listen(const CONN_ADDRESS& address, int backlog, int flags) override;
    int Connect(const CONN_ADDRINFO& remote, int flags) override;
    int Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) override;
    void HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) override;
    void take_input(const void* data, size_t size) override;
    int Control(int command, void* arg, int size) override;
    void Configure(xkv_list_tag* params) override;
    void BeforeReplace() override { Dispose(); }
    void AfterReplace() override;
    std::unique_ptr<ConnPort> Clone() const override {
        // The copy shares the table but nothing else: it starts with no input and with
        // initialized_ false, so it owes the table no proto_dispose for this layer's proto_init.
        return std::make_unique<ConnExternalProtocol>(&table_);
    }
    // Packets that went up may still lie at the front of input_. With 10 bytes there and cut_ at
    // 7, 3 are held.
    size_t held_input() const override { return input_.size() - cut_; }
    void drop_input() override;

private:
    int Init();
    void Dispose();
    struct connection* record() const;
    void refuse(int result, int error);

    protocol& table_;
    std::string input_;
    size_t cut_ = 0;            // bytes of it, in packets that have gone up
    bool initialized_ = false;  // proto_dispose is due
};

}  // namespace quorvane
