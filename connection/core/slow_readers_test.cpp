/*
 * Simulates a hub in steps of 10 ms and checks which readers SlowReaders sends away, and when. In
 * each step run lets new output come unless a reader is waited for, lets the clients take their
 * part, measures the room and asks who goes. Clients keep their state in the vector, so a test
 * reads afterwards from goes who had to leave. No real clock or network is involved, so results
 * repeat exactly.
 */
#include "connection/core/slow_readers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "connection/core/pace.h"

namespace quorvane {
namespace {

// What a reader takes in a second, which may change. Here, all sizes are in MB, and all times in seconds.
using Speed = std::function<double(double time)>;

Speed always(double speed) {
    return [=](double) { return speed; };
}
Speed first(double speed, double until, double later) {
    return [=](double time) { return time < until ? speed : later; };
}
Speed with_pause(double speed, double begin, double end) {
    return [=](double time) { return time < begin || time >= end ? speed : 0; };
}

constexpr double never = 1e9;

struct Client {
    Speed speed;
    double wants = 1;  // of all that is sent
    double comes = 0;
    double has = 0;  // of all that is sent, or didn't want it
    Pace pace = {};
    double goes = never;
};

// A hub with room for 512 MB, which takes all that senders have but while a reader is waited for. They have a
// burst at once, and then a steady load. Returns how long there was little room before the first had to go.
double run(std::vector<Client>& clients, double burst, double load, double end) {
    constexpr double step = 0.01, most_taken = 1000;
    SlowReaders readers;
    Room room{512'000'000, 0};
    double scarce_since = 0, first_goes = never;
    std::vector<double> came = {0};  // all, after each step
    for (double time = step; time < end; time += step) {
        const auto now = static_cast<int64_t>(time * 1000);
        // At most 10 MB come in a step, 1000 a second, however large the burst is. While one is
        // waited for, the last value is repeated, so that the index still counts steps.
        if (!room.is_scarce() || !readers.is_one_waited_for())
            came.push_back(std::min(burst + load * time, came.back() + most_taken * step));
        else
            came.push_back(came.back());
        const auto all = [&] {
            std::vector<Reader> there;
            for (size_t i = 0; i < clients.size(); ++i) {
                const Client& each = clients[i];
                if (time < each.comes || time >= each.goes) continue;
                // Values in came never fall, so a binary search finds the first step that brought
                // more than the client has. If 50 entries remain from there on, his oldest output
                // has waited for 500 ms; if none remains, he counts as having everything.
                const auto oldest = std::upper_bound(came.begin(), came.end(), each.has);
                const auto waits =
                    static_cast<int64_t>(static_cast<double>(came.end() - oldest) * step * 1000);
                there.push_back({{static_cast<int>(i), 0}, each.pace.best(now), waits});
            }
            return there;
        };
        const auto measure = [&] {
            double most = 0;
            // Output is kept once for all, so the client that lacks most decides how much room is
            // used, not the sum.
            for (const Client& each : clients)
                if (time < each.goes) most = std::max(most, (came.back() - each.has) * each.wants);
            room.used = static_cast<size_t>(most * 1e6);
        };
        for (Client& each : clients) {
            if (time < each.comes) each.has = came.back();
            const double taken = std::min(each.speed(time) * step, (came.back() - each.has) * each.wants);
            // A client that wants 0.01 of all and takes 0.01 MB has moved on by 1 MB of the
            // stream.
            each.has += taken / each.wants;
            each.pace.add(static_cast<size_t>(taken * 1e6), now);
        }
        measure();
        if (!scarce_since && room.is_scarce()) scarce_since = time;
        // Room is measured again after each one goes, so the next call judges by what the others
        // still need.
        while (const auto slow = readers.who_goes(room, now, all)) {
            clients[static_cast<size_t>(slow->fd)].goes = time;
            first_goes = std::min(first_goes, time);
            measure();
        }
    }
    return first_goes - scarce_since;
}

TEST(SlowReaders, AreWaitedForOrGo) {
    struct Case {
        std::string what;
        double burst, load;
        std::vector<Client> clients;
        std::vector<size_t> who_goes;
    };
    const Case cases[] = {
        {"quiet and hung, beside a healthy one", 1200, 0, {{always(0), 0.01}, {always(300)}}, {0}},
        {"pauses for five seconds", 1500, 0, {{always(300)}, {with_pause(300, 1, 7.4)}}, {}},
        {"slower, and pauses", 1500, 0, {{always(300)}, {with_pause(150, 1, 7.4)}}, {}},
        {"hangs in the middle", 3000, 0, {{always(300)}, {first(300, 1, 0)}}, {1}},
        {"becomes far slower", 3000, 0, {{always(300)}, {first(300, 1, 10)}}, {1}},
        {"alone, and hung", 1200, 0, {{always(0)}}, {0}},
        {"all are slow", 1200, 0, {{always(15)}, {always(14)}}, {}},
        {"all become slow", 1500, 0, {{first(300, 2, 20)}, {first(250, 2, 18)}}, {}},
        {"slower than the load, and others want little", 0, 12, {{always(6)}, {always(40), 0.01}}, {0}},
        {"slower than the load, as others aren't", 0, 12, {{always(6)}, {always(40)}, {always(4)}}, {0, 2}},
        {"come in a burst", 2000, 0, {{always(200)}, {always(150), 1, 2}, {always(0), 1, 2}}, {2}},
    };
    // By value, since run changes the clients and the cases are const.
    for (Case each : cases) {
        run(each.clients, each.burst, each.load, 400);
        std::vector<size_t> gone;
        for (size_t i = 0; i < each.clients.size(); ++i)
            if (each.clients[i].goes != never) gone.push_back(i);
        EXPECT_EQ(gone, each.who_goes) << each.what;
    }
}

TEST(SlowReaders, HoldUpOthersForAMinuteAndFarSlowerOnesForSeconds) {
    for (const double others_want : {1., 0.01}) {
        // The slower one falls behind by 6.6 MB a second, yet 6 is above the least pace, so he
        // goes only when the minute is used up.
        std::vector<Client> slower = {{always(6)}, {always(40), others_want}};
        EXPECT_NEAR(run(slower, 0, 12.6, 400), 60, 2);
    }
    for (const double then : {1, 8}) {
        // An eighth of 300 is 37.5, so 10 is too little once the faster seconds have left the
        // measure.
        std::vector<Client> far_slower = {{always(300)}, {first(200, then, 10)}};
        EXPECT_LT(run(far_slower, 3000, 0, 400), then + 10);
    }
}

}  // namespace
}  // namespace quorvane
