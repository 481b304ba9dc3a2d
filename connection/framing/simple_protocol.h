// Messages with their length before them.
#pragma once

#include "connection/core/port.h"
#include "connection/framing/frame_parser.h"

class ConnSimpleProtocol : public ConnProtocol {
public:
    ConnSimpleProtocol() : ConnSimpleProtocol(false) {}

    const char* GetName() const override { return "simple"; }
    int Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) override;
    int HandleInput(const void* data, size_t size, const CONN_ADDRESS* from) override;
    std::unique_ptr<ConnPort> Clone() const override { return std::make_unique<ConnSimpleProtocol>(); }
    bool sends_plain_packets() const override { return true; }
    bool holds_input() const override { return parser_.holds_input(); }

protected:
    explicit ConnSimpleProtocol(bool control_packets) : parser_(control_packets) {}
    virtual void HandleControlPacket(std::span<const uint8_t> /*packet*/) {}

private:
    int report_fault();

    FrameParser parser_;
};
