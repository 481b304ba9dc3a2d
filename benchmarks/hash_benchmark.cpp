// Looks up present and absent keys in the tables of the system, with the standard library's as the measure.
#include <benchmark/benchmark.h>

#include <random>
#include <unordered_map>
#include <vector>

#include "foundation/containers/GHashExT.h"
#include "foundation/containers/GHashT.h"
#include "foundation/containers/GSafeHashT.h"

namespace {

using Key = unsigned long;

struct Plain : CGHash<Key, int, 100, 100> {};
struct Locked : CGSafeHash<Key, int, 100, 100> {};
struct Hooked : CGHashEx<Key, int> {
    Hooked() : CGHashEx(100, 0.5, 1) {}
};
// Gives the standard table the two calls that look_up uses. A key that is absent yields null, and
// a second push_back of the same key leaves the first value in place.
struct Standard : std::unordered_map<Key, int> {
    void push_back(Key key, int value) { emplace(key, value); }
    const int* find_node(Key key) {
        const auto found = find(key);
        return found == end() ? nullptr : &found->second;
    }
};

template <class Table>
void look_up(benchmark::State& state) {
    Table table;
    std::vector<Key> keys;
    // The fixed seed gives each table the same sequence of keys for the same size.
    std::mt19937 random(1);
    const long entries = state.range(0);
    for (long i = 0; i < entries; i++) table.push_back(100 + i, static_cast<int>(i));
    // With 100 entries the table holds 100 to 199 and the keys are drawn from 100 to 224, so 25 of
    // the 125 possible ones are absent.
    for (int i = 0; i < 4096; i++)
        keys.push_back(100 + random() % (entries + entries / 4));  // one in five is absent

    // Walks through the 4,096 prepared keys and starts over, which keeps the random generator out
    // of the measured time.
    size_t next = 0;
    for (auto _ : state) benchmark::DoNotOptimize(table.find_node(keys[next++ % keys.size()]));
}
BENCHMARK(look_up<Plain>)->Arg(100)->Arg(10000)->Arg(100000);
BENCHMARK(look_up<Locked>)->Arg(100)->Arg(10000)->Arg(100000);
BENCHMARK(look_up<Hooked>)->Arg(100)->Arg(10000)->Arg(100000);
BENCHMARK(look_up<Standard>)->Arg(100)->Arg(10000)->Arg(100000);

}  // namespace
