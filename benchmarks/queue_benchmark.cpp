// Moves items through the queues: within one thread, and from one thread to another that keeps up or falls
// behind.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <thread>

#include "foundation/containers/GSafeQueueT.h"
#include "foundation/containers/GSafeSpooledQueueT.h"

namespace {

struct Bounded : CGSafeQueue<long> {
    Bounded() { create(1000); }
};

void put_and_take(benchmark::State& state) {
    Bounded queue;
    long item = 1;
    for (auto _ : state) {
        queue.put(item);
        queue.get(&item);
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(put_and_take);

void put_for_another_thread(benchmark::State& state) {
    Bounded queue;
    std::thread consumer([&] {
        for (long item = 1; item != 0;) queue.get(&item);
    });
    for (auto _ : state) queue.put(1);
    queue.put(0);
    consumer.join();
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(put_for_another_thread)->UseRealTime();

// Log messages of 300 bytes, so many at a time: 900 stay in memory, 50000 go through some 50 files.
void spool(benchmark::State& state) {
    CGSafeSpooledQueue<TGSSQueuePackedData> queue(1000);
    queue.create(1000, (std::filesystem::temp_directory_path() / "queue_benchmark").c_str(), 3);
    TGSSQueuePackedData item{300, nullptr};
    for (auto _ : state) {
        for (long i = 0; i < state.range(0); i++) {
            item.pData = static_cast<unsigned char*>(calloc(1, 300));
            queue.put(item);
        }
        while (queue.get_count() > 0) {
            queue.get(&item);
            free(item.pData);
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(spool)->Arg(900)->Arg(50000)->UseRealTime();

}  // namespace
