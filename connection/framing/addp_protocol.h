// Simple framing, and a keep-alive by which each end notices that the other is dead: whoever has a period and
// heard nothing for so long sends a poll, and gives the connection up when as long again nothing came. A peer
// that still has to read what was sent before the poll has more time.
#pragma once

#include <optional>

#include "connection/framing/read_marks.h"
#include "connection/framing/simple_protocol.h"

namespace quorvane {

class ConnADDPProtocol final : public ConnSimpleProtocol {
public:
    ConnADDPProtocol() : ConnSimpleProtocol(true) {}

    const char* GetName() const override { return "addp"; }
    int Connect(const CONN_ADDRINFO& remote, int flags) override;
    int Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) override;
    int Control(int command, void* arg, int size) override;
    void HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) override;
    void take_input(const void* data, size_t size) override;
    void Configure(xkv_list_tag* params) override;
    std::unique_ptr<ConnPort> Clone() const override;
    bool speaks_control_packets() const override { return true; }
    bool sends_plain_packets() const override { return !marks_; }  // which count all messages
    void show_life() override;
    void answer_unread_poll() override;

private:
    void HandleControlPacket(std::span<const uint8_t> packet) override;
    void begin();  // as a client whose connection is established
    void announce(char command);
    void send(char command, unsigned argument);
    void answer(char command, unsigned argument);
    void mark();  // like send()
    void mark_came(unsigned number);
    int XOff(int seconds);
    int XOn();

    void restart(int milliseconds);  // until the next look at what has been heard; 0: there is none
    void start_timer(int milliseconds);
    void timer_expired();
    void poll();  // like send()
    bool input_waits() const;
    unsigned unread_poll() const;  // the number of the peer's last one; 0: none waits
    bool may_expect_answer() const;
    bool is_behind();
    uint64_t bytes_confirmed() const;  // by the peer's system

    bool traced_here() const { return trace_mode_ & 1; }
    void trace(const uint8_t* packet, char direction) const;
    void print_configuration(const char* title) const;

    bool speaks_first_ = false;  // configured as "addp": as a client, announces its wishes when connected
    int period_ = 0;             // of this end, milliseconds; 0: sends no polls
    int peer_info_ = 0;  // the period that the peer is told to use; once it has answered, its port handle
    bool peer_speaks_ = false;  // has sent control packets, or gets some in any case
    int trace_mode_ = 0;        // 1: here, 2: at the peer, 3: both
    unsigned poll_ = 0;         // number of the last poll
    unsigned answered_ = 0;     // number of the peer's poll that was answered last
    int64_t searched_ = 0;      // when waiting input was last searched for a poll

    std::optional<ReadMarks> marks_;  // once somebody has asked what the peer has read
    unsigned mark_ = 0;               // number of the last one
    PortTimer mark_timer_;            // runs from one to the next
    int64_t mark_answered_ = 0;       // when the last one of the peer was; 0: it has sent none
    bool stops_at_mark_ = false;      // of the peer

    bool polled_ = false;     // and heard nothing since
    bool suspended_ = false;  // the peer asked for silence; the timer runs until its end
    int64_t last_heard_ = 0;  // 0: nothing since restart()
    PortTimer timer_;

    // What the peer has to read before the last poll. TLS adds to it, so that this ends a little early.
    uint64_t before_poll_ = 0;  // bytes of output
    uint64_t confirmed_ = 0;    // of these, by the peer's system
    int64_t confirmed_at_ = 0;  // when the last of them were; 0: none waited when the poll was sent
};

}  // namespace quorvane
