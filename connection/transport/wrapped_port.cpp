// The transport around a descriptor of the application, which
// reads and writes it itself: the library only tells when it can.
#include <cerrno>

#include "connection/core/engine.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

namespace {

class WrappedPort final : public FDPort {
public:
    explicit WrappedPort(int fd) { descriptor_ = std::make_shared<Descriptor>(fd, false); }

    const char* GetName() const override { return "fd"; }
    Transport GetTransport() const override { return FD; }

    int open(const _CONN_SOCKADDR&, int, bool) override { return CONN_ERROR_INIT; }
    // The descriptor is there from the constructor on, so taking over just marks the port as
    // connected.
    int take_over(int) override {
        set_state(PORT_STATE_CONNECTED);
        return CONN_SUCCESS;
    }

    // Asks for event 18, once.
    int Send(const _CBUFFER*, int, const CONN_ADDRESS*) override {
        // The buffers are ignored: the application writes its data itself once it is told.
        wait_for(WRITABLE);
        return CONN_SUCCESS;
    }

    void handle_ready(int events) override {
        // With READABLE and BROKEN together just the input is told; the application meets the
        // error in its own read.
        if (events & READABLE)
            notify(CONN_EVENT_INPUT);
        else if (events & BROKEN)
            RaiseException(CONN_ERROR_CONNECT, conn_get_socket_error(fd()), nullptr);
        if (events & WRITABLE && in_use()) {
            // Must come before the event: its callback may call Send to ask again, and that wish
            // would be cancelled if this came after.
            stop_waiting_for(WRITABLE);
            notify(CONN_EVENT_WRITABLE);
        }
    }

    void write_output() override {}
    size_t output_size() const override { return 0; }
    // No output is kept here, so fail_oldest passes this port over when it looks for old output.
    int64_t oldest_output() const override { return INT64_MAX; }
    void drop_output() override {}
};

}  // namespace

std::unique_ptr<FDPort> make_wrapped_port(int fd) {
    return std::make_unique<WrappedPort>(fd);
}

}  // namespace quorvane
