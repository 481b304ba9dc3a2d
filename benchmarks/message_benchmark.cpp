// A log message of about 300 bytes with ten attributes, as it passes through the hub: written and read in
// place, and by way of a chain. "allocations" counts the heap blocks that each message takes.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "foundation/messages/GCMessage.h"

static size_t allocations = 0;
extern "C" void* __libc_malloc(size_t size);
extern "C" void* malloc(size_t size) {
    allocations++;
    return __libc_malloc(size);
}

namespace {

struct LogMessage : GCMessage {
    LogMessage(char* room, size_t size) : GCMessage(7, room, size) {
        add_int_attrib(1, 7);
        add_int_attrib(2, 1766620800);
        add_int_attrib(3, 250);
        add_int_attrib(4, -1);
        add_string_attrib(5, "contact-centre-7.example.com");
        add_string_attrib(6, "call-distributor");
        add_string_attrib(
            7, "Agent 4711 of queue 'support' lost its line to the switch; the call went to another agent");
        add_binary_attrib(8, "0123456789abcdef", 16);
        add_string_attrib(9, "EVENT_AGENT_DISCONNECTED");
        add_string_attrib(300, "site=north;team=3;priority=high");
    }
};

// Runs `pass` for each message; it returns something of its result.
template <class Pass>
void measure(benchmark::State& state, Pass pass) {
    char room[1024];
    const LogMessage message(room, sizeof room);
    const size_t before = allocations;
    for (auto _ : state) benchmark::DoNotOptimize(pass(message.get_buffer(), message.get_size()));
    state.SetItemsProcessed(state.iterations());
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(message.get_size()));
    state.counters["allocations"] = double(allocations - before) / double(state.iterations());
}

void write_in_place(benchmark::State& state) {
    measure(state, [](const char*, size_t) {
        char room[1024];
        return LogMessage(room, sizeof room).get_size();
    });
}
BENCHMARK(write_in_place);

void read_in_place(benchmark::State& state) {
    measure(state, [](const char* data, size_t size) {
        GCIMessage message(data, size);
        int level = 0;
        char host[100];
        message.get_int(1, &level);
        return message.get_string(5, host, sizeof host) + level + message.is_present(300);
    });
}
BENCHMARK(read_in_place);

void read_and_write_a_chain(benchmark::State& state) {
    measure(state, [](const char* data, size_t size) {
        char room[1024];
        return msg_pack(MessageOwner(msg_unpack0(data, size)).get(), room, sizeof room);
    });
}
BENCHMARK(read_and_write_a_chain);

}  // namespace
