// What a server speaks before it knows what its client speaks: the client's first 4 bytes decide.
#pragma once

#include <string>

#include "connection/core/port.h"

namespace quorvane {

class ConnSetupProtocol final : public ConnProtocol {
public:
    const char* GetName() const override { return "setup"; }
    void take_input(const void* data, size_t size) override;
    std::unique_ptr<ConnPort> Clone() const override { return std::make_unique<ConnSetupProtocol>(); }
    size_t held_input() const override { return input_.size() < header_size ? input_.size() : 0; }
    bool speaks_control_packets() const override { return true; }

private:
    void SayHello();
    void SetupProtocol();

    static constexpr size_t header_size = 4;
    std::string input_;  // its start, and the rest once it is known who reads that
};

}  // namespace quorvane
