// What a server speaks before it knows what its client speaks: the client's first 4 bytes decide.
#pragma once

#include <array>

#include "connection/core/port.h"

namespace quorvane {

class ConnSetupProtocol final : public ConnProtocol {
public:
    const char* GetName() const override { return "setup"; }
    int take_input(const void* data, size_t size, const CONN_ADDRESS* from) override;
    std::unique_ptr<ConnPort> Clone() const override { return std::make_unique<ConnSetupProtocol>(); }
    size_t held_input() const override { return header_size_ < header_.size() ? header_size_ : 0; }
    bool speaks_control_packets() const override { return true; }

private:
    void SayHello();
    int SetupProtocol(const void* rest, size_t rest_size);

    std::array<uint8_t, 4> header_;
    size_t header_size_ = 0;
};

}  // namespace quorvane
