// For tests: a hub that knows only the wire, and bytes written by hand.
#pragma once

#include <arpa/inet.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <string>
#include <vector>

#include "connection/testing/polling.h"

// Hexadecimal digits, with blanks and line feeds as one likes.
inline std::string bytes(const std::string& digits) {
    std::string out;
    int half = -1;
    for (const char c : digits) {
        if (c == ' ' || c == '\n') continue;
        const int value = c <= '9' ? c - '0' : c - 'A' + 10;
        if (half >= 0) out += static_cast<char>(half << 4 | value);
        half = half < 0 ? value : -1;
    }
    return out;
}

inline std::vector<int> logged_events;  // their ids
inline std::string logged_reason;       // of the last 4502

// Its calls wait for the client, up to 5 seconds, so a thread of its own plays the hub where both must move.
class StandInHub {
public:
    explicit StandInHub(int port = 0) {
        const int on = 1;
        setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        const timeval patience{30, 0};
        setsockopt(listener_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
        sockaddr_in at{};
        at.sin_family = AF_INET;
        at.sin_port = htons(static_cast<uint16_t>(port));
        at.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof at;
        if (bind(listener_, reinterpret_cast<sockaddr*>(&at), size) == 0) listen(listener_, 5);
        getsockname(listener_, reinterpret_cast<sockaddr*>(&at), &size);
        port_ = ntohs(at.sin_port);
    }
    ~StandInHub() {
        drop();
        close(listener_);
    }
    StandInHub(const StandInHub&) = delete;
    StandInHub& operator=(const StandInHub&) = delete;

    int port() const { return port_; }

    void accept() {
        client_ = ::accept(listener_, nullptr, nullptr);
        const timeval patience{30, 0};
        setsockopt(client_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    }
    bool has_visitor() const {  // whom accept() would let in at once
        pollfd door{listener_, POLLIN, 0};
        return poll(&door, 1, 0) > 0;
    }
    bool was_left() const {
        pollfd client{client_, POLLRDHUP, 0};
        return poll(&client, 1, 0) > 0;
    }
    size_t unread() const {  // bytes that its system has taken for it
        int size = 0;
        return ioctl(client_, FIONREAD, &size) == 0 ? static_cast<size_t>(size) : 0;
    }
    void drop() {
        if (client_ >= 0) close(client_);
        client_ = -1;
    }
    // The next message; empty when none comes.
    std::string read() {
        for (;;) {
            const std::string head = take(4);
            if (head.empty()) return {};
            if (head[0] != 'p') return take(ntohl(*reinterpret_cast<const uint32_t*>(head.data())));
            answer(head + take(2));
        }
    }
    // The client asks behind its last message whether it has been read.
    void say_that_all_is_read() { answer(take(6)); }
    void write(const std::string& message) {
        const uint32_t size = htonl(static_cast<uint32_t>(message.size()));
        const std::string frame = std::string(reinterpret_cast<const char*>(&size), sizeof size) + message;
        send(client_, frame.data(), frame.size(), MSG_NOSIGNAL);
    }
    void ask_for_life() { send(client_, "p2P\0\0\1", 6, MSG_NOSIGNAL); }
    // Accepts a client and confirms its registration; false when it sends something else.
    bool admit() {
        accept();
        const bool registers = read().find(bytes("00000065")) == 1;
        write(bytes("03 00000066  00000004 69 00000066  00000007 69 00000001  00000008 69 00010000"));
        return registers;
    }

private:
    void answer(std::string control) {
        if (control.size() < 6 || control[2] != 'P') return;
        control[2] = 'p';
        send(client_, control.data(), control.size(), MSG_NOSIGNAL);
    }
    std::string take(size_t size) {
        std::string data(size, '\0');
        return recv(client_, data.data(), size, MSG_WAITALL) == static_cast<ssize_t>(size) ? data
                                                                                           : std::string();
    }

    const int listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int port_ = 0;
    int client_ = -1;
};
