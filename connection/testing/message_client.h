// For tests: a client that exchanges messages with a server, and knows only the bytes on the wire.
#pragma once

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <string>
#include <utility>

// The highest byte comes first. `size` is already one less inside the loop, so 4 bytes are shifted
// by 24, 16, 8 and 0 bits: 28 becomes 0, 0, 0, 28.
inline std::string big_endian(int size, uint64_t value) {
    std::string bytes;
    while (size--) bytes += static_cast<char>(value >> 8 * size);
    return bytes;
}

// What announces a long message, which travels in parts.
inline const std::string extension = big_endian(4, 28) + "$PACKET EXTENSION V1.00$";

// Up to 16380 bytes go as one packet: the length, then the bytes. A message of 40000 is announced
// by the extension and its total size, and follows in packets of 16380, 16380 and 7240, each with
// its own length.
inline std::string frame(const std::string& message) {
    constexpr size_t packet = 16380;
    if (message.size() <= packet) return big_endian(4, message.size()) + message;
    std::string bytes = extension + big_endian(4, message.size());
    for (size_t at = 0; at < message.size(); at += packet) {
        const std::string part = message.substr(at, packet);
        bytes += big_endian(4, part.size()) + part;
    }
    return bytes;
}

class MessageClient {
public:
    // `rate`: of the network between the two, in bytes a second; 0: as fast as it is.
    explicit MessageClient(int port, unsigned rate = 0) {
        // Twenty seconds, after which a silent server makes the call fail instead of hanging the
        // test.
        const timeval patience{20, 0};
        const int on = 1;
        setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
        setsockopt(socket_, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
        // Sends small writes at once rather than holding them back until earlier ones are
        // acknowledged.
        setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        // Set before connecting, as the segment size is announced in the handshake. The large
        // buffer lets write() hand over data faster than the paced network takes it.
        if (rate) {
            const int packet = 700, buffer = 1 << 20;
            setsockopt(socket_, IPPROTO_TCP, TCP_MAXSEG, &packet, sizeof packet);
            setsockopt(socket_, SOL_SOCKET, SO_SNDBUF, &buffer, sizeof buffer);
            setsockopt(socket_, SOL_SOCKET, SO_MAX_PACING_RATE, &rate, sizeof rate);
        }
        sockaddr_in to{};
        to.sin_family = AF_INET;
        to.sin_port = htons(static_cast<uint16_t>(port));
        to.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        is_connected_ = connect(socket_, reinterpret_cast<const sockaddr*>(&to), sizeof to) == 0;
    }
    ~MessageClient() { close(socket_); }
    MessageClient(const MessageClient&) = delete;
    MessageClient& operator=(const MessageClient&) = delete;

    bool is_connected() const { return is_connected_; }

    bool write(const std::string& bytes) {
        for (size_t at = 0; at < bytes.size();) {
            // May take only a part, hence the loop. MSG_NOSIGNAL turns a connection that the
            // server has closed into a failed call instead of a SIGPIPE, which would end the test
            // program.
            const ssize_t sent = ::send(socket_, bytes.data() + at, bytes.size() - at, MSG_NOSIGNAL);
            if (sent <= 0) return false;
            at += static_cast<size_t>(sent);
        }
        return true;
    }
    bool send(const std::string& message) { return write(frame(message)); }

    std::string read() {  // the next message; empty at the end of the connection
        const std::string packet = read_packet();
        // An announcement holds 24 characters of text and 4 bytes of size. `extension` begins with
        // the length that read_packet() has already removed, so only its end is compared. Any
        // other packet of 28 bytes is a message by itself.
        if (packet.size() != 28 || !extension.ends_with(packet.substr(0, 24))) return packet;
        const size_t size = number(packet.substr(24));
        std::string whole;
        while (whole.size() < size) {
            const std::string part = read_packet();
            // An end in the middle gives nothing rather than half a message.
            if (part.empty()) return {};
            whole += part;
        }
        return whole;
    }

private:
    static size_t number(const std::string& bytes) {
        size_t value = 0;
        // Without the cast a byte above 127 could be negative and set all the higher bits. The
        // bytes 0, 0, 1, 4 give 260.
        for (const char byte : bytes) value = value << 8 | static_cast<uint8_t>(byte);
        return value;
    }
    std::string read_packet() {
        const std::string head = take(4);
        return head.empty() ? head : take(number(head));
    }
    // Hands out the next `size` bytes, receiving until there are enough. What one recv brings
    // beyond that stays in received_ for the next call.
    std::string take(size_t size) {
        while (received_.size() - taken_ < size) {
            // Drops what was handed out, and only when more is needed, so many small packets from
            // one recv cost no moving.
            received_.erase(0, std::exchange(taken_, 0));
            char bytes[65536];
            const ssize_t count = recv(socket_, bytes, sizeof bytes, 0);
            if (count <= 0) return {};
            received_.append(bytes, static_cast<size_t>(count));
        }
        // exchange() yields the old position and moves on: at 4 with a size of 28, it takes bytes
        // 4 to 31 and leaves taken_ at 32.
        return received_.substr(std::exchange(taken_, taken_ + size), size);
    }

    // Opened before the constructor's body runs, which sets the options on it.
    int socket_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    bool is_connected_;
    std::string received_;
    size_t taken_ = 0;
};
