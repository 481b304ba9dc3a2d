// The base of the layers that have to agree with the peer before they let data pass: TLS and the SOCKS proxy.
// While a client's handshake runs, its connection is still connecting; one that takes too long fails.
#pragma once

#include <string>

#include "connection/core/port.h"

namespace quorvane {

class HandshakePort : public ConnPort {
public:
    int Control(int command, void* arg, int size) override;
    PORT_STATE GetState() const override;
    void HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) override;

protected:
    enum class Handshake { none, as_client, as_server, done, failed };

    void begin_handshake(Handshake role);
    void end_handshake(bool agreed);
    int wait_for_handshake();  // for a blocking connect: 0, 1006 when it failed, or why it can't go on
    Handshake handshake() const { return handshake_; }
    bool running() const { return handshake_ == Handshake::as_client || handshake_ == Handshake::as_server; }
    // Input for the layers above, which goes up with pass_on(). While it waits behind an event that the
    // application has yet to hear, all but keep-alives at its head stays here.
    void keep(const void* data, size_t size) { kept_.append(static_cast<const char*>(data), size); }
    void pass_on();

    bool blocking_ = false;  // the caller of the connect waits: he gets the result, and no event

private:
    Handshake handshake_ = Handshake::none;
    PortTimer limit_;
    std::string kept_;
};

}  // namespace quorvane
