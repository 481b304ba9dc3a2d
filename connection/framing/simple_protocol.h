// Messages with their length before them.
#pragma once

#include "connection/core/port.h"
#include "connection/framing/frame_parser.h"

namespace quorvane {

class ConnSimpleProtocol : public ConnProtocol {
public:
    ConnSimpleProtocol() : ConnSimpleProtocol(false) {}
    ~ConnSimpleProtocol() override { count_unfinished(0); }

    const char* GetName() const override { return "simple"; }
    int Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) override;
    int HandleInput(const void* data, size_t size, const CONN_ADDRESS* from) override;
    std::unique_ptr<ConnPort> Clone() const override { return std::make_unique<ConnSimpleProtocol>(); }
    bool sends_plain_packets() const override { return true; }
    bool holds_input() const override { return parser_.holds_input(); }
    int64_t unfinished_since() const override { return unfinished_ ? unfinished_since_ : INT64_MAX; }
    void drop_input() override;

protected:
    explicit ConnSimpleProtocol(bool control_packets) : parser_(control_packets) {}
    virtual void HandleControlPacket(std::span<const uint8_t> /*packet*/) {}

private:
    class Messages;
    void queue_messages(ByteReader& input);
    void show_messages(ByteReader& input);
    int report_fault();
    void count_unfinished(size_t size);

    FrameParser parser_;
    size_t unfinished_ = 0;  // bytes that it holds
    int64_t unfinished_since_ = 0;
    ConnLib* counted_in_ = nullptr;
};

}  // namespace quorvane
