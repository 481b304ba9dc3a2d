// Messages with their length before them.
#pragma once

#include <optional>
#include <string>

#include "connection/core/port.h"
#include "connection/framing/frame_parser.h"

namespace quorvane {

class ConnSimpleProtocol : public ConnProtocol {
public:
    ConnSimpleProtocol() : ConnSimpleProtocol(false) {}

    const char* GetName() const override { return "simple"; }
    int Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) override;
    void take_input(const void* data, size_t size) override;
    std::unique_ptr<ConnPort> Clone() const override { return std::make_unique<ConnSimpleProtocol>(); }
    bool sends_plain_packets() const override { return true; }
    size_t held_input() const override {
        return parser_.held_input() + put_back_ + (held_ ? held_->size() : 0);
    }
    void drop_input() override;

protected:
    explicit ConnSimpleProtocol(bool control_packets) : parser_(control_packets) {}
    virtual void HandleControlPacket(std::span<const uint8_t> /*packet*/) {}
    // For the handler of a control packet: what comes behind it waits until it is released.
    void hold_input();
    bool holds_input() const { return held_.has_value(); }
    void release_input();  // like a call upwards
    const FrameParser& parser() const { return parser_; }

private:
    class Messages;
    void take_control_packet(std::span<const uint8_t> packet, ByteReader& rest);
    void queue_messages(ByteReader& input);
    void show_messages(ByteReader& input);
    void report_fault();

    FrameParser parser_;
    size_t put_back_ = 0;              // bytes that the transport has again
    std::optional<std::string> held_;  // input that is not to be read yet
};

}  // namespace quorvane
