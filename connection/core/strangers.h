// Clients that have not sent a whole message yet. Anybody can be one, and many can come at once. Where the
// limits say that they give way, they get a part of each pass only, and the oldest fails when there is no
// descriptor left for a new one.
#pragma once

#include <chrono>
#include <deque>

#include "connection/core/poller.h"

namespace quorvane {

class ConnectionPort;
class ConnLib;

class Strangers {
public:
    explicit Strangers(ConnLib& lib) : lib_(lib) {}
    Strangers(const Strangers&) = delete;
    Strangers& operator=(const Strangers&) = delete;

    void accepted(int fd);
    bool fail_oldest();                                 // false: there is none
    int most_accepts() const { return most_accepts_; }  // of each server in a pass

    // Their part of a pass. They can cost milliseconds each at will, with the start of a TLS handshake.
    class Turn {
    public:
        explicit Turn(Strangers& strangers) : strangers_(strangers) {}
        ~Turn();
        Turn(const Turn&) = delete;
        Turn& operator=(const Turn&) = delete;

        // Does this for the connection, unless it is a stranger's and their time is over: then the system
        // reports it again.
        template <class Work>
        void serve(const ConnectionPort& port, Work work) {
            if (!strangers_.is_one(port)) return work();
            if (left_.count() <= 0) {
                all_served_ = false;
                return;
            }
            const auto begin = Clock::now();
            work();
            left_ -= Clock::now() - begin;
            ++served_;
        }

    private:
        using Clock = std::chrono::steady_clock;
        Strangers& strangers_;
        Clock::duration left_ = std::chrono::milliseconds(5);
        int served_ = 0;
        bool all_served_ = true;
    };

private:
    bool is_one(const ConnectionPort& port) const;

    static constexpr int accepts_of_a_pass = 64;  // so that others get their turn
    ConnLib& lib_;
    std::deque<DescriptorId> newcomers_;  // oldest first; some have sent a message or left since
    int most_accepts_ = accepts_of_a_pass;
};

}  // namespace quorvane
