// An application object with 200 options in ten sections, of which a change touches one in ten: building the
// delta, applying it to a copy, and that copy alone as the measure. And a folder of many members that gets
// some more.
#include <benchmark/benchmark.h>

#include <string>

#include "configuration/items/cfgalloc.h"
#include "configuration/items/cfgcopy.h"
#include "configuration/items/cfgupdate.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/kvlist.h"

using namespace quorvane;

namespace {

// Every tenth option has the given value.
CfgApplication* make_application(const char* value) {
    auto* application = static_cast<CfgApplication*>(ConfAllocObjectEx(CFGApplication));
    for (int section = 0; section < 10; ++section) {
        kv_list* options = TKVListCreate();
        for (int option = 0; option < 20; ++option) {
            const std::string key = "some-option-" + std::to_string(option);
            // The remainder is 0 for options 0 and 10, so two of the 20 in each section take the
            // given value: 20 of 200 in the whole object.
            TKVListAddString(options, key.c_str(), option % 10 ? "the value of an option" : value);
        }
        TKVListInsertList(application->options, ("section-" + std::to_string(section)).c_str(), options);
    }
    return application;
}

// Two applications that differ in those 20 options, and the delta between them. Both are built by
// their initializers before the constructor's body compares them. The destructor frees all three,
// the delta with 1 as the last argument where the objects have 0.
struct Versions {
    CfgApplication* before = make_application("before");
    CfgApplication* after = make_application("after");
    void* delta = nullptr;

    Versions() { ConfDiffObject(CFGApplication, before, after, &delta); }
    ~Versions() {
        ConfFreeObject(CFGApplication, before, 0);
        ConfFreeObject(CFGApplication, after, 0);
        ConfFreeObject(CFGApplication, delta, 1);
    }
};

void diff_application(benchmark::State& state) {
    const Versions versions;
    for (auto _ : state) {
        // Starts as null in each round and is freed in the same round, so the measured time
        // includes the freeing.
        void* delta = nullptr;
        ConfDiffObject(CFGApplication, versions.before, versions.after, &delta);
        ConfFreeObject(CFGApplication, delta, 1);
    }
}
BENCHMARK(diff_application);

// Copying and freeing alone. Subtracted from the result of copy_and_update_application, it leaves
// the cost of applying the delta.
void copy_application(benchmark::State& state) {
    const Versions versions;
    for (auto _ : state)
        ConfFreeObject(CFGApplication, ConfCopyObject(CFGApplication, versions.before, 0), 0);
}
BENCHMARK(copy_application);

void copy_and_update_application(benchmark::State& state) {
    const Versions versions;
    for (auto _ : state) {
        // The update changes its target, so each round works on a fresh copy and the original
        // stays as it was.
        void* copy = ConfCopyObject(CFGApplication, versions.before, 0);
        ConfUpdateObject(CFGApplication, copy, versions.delta);
        ConfFreeObject(CFGApplication, copy, 0);
    }
}
BENCHMARK(copy_and_update_application);

// The numbers run from first up to, but not including, first + count: 1000 and 10 give 1000 to
// 1009.
LIST* make_members(unsigned long first, unsigned long count) {
    LIST* list = ListCreate();
    for (unsigned long dbid = first; dbid < first + count; ++dbid) {
        const CfgID member{1, dbid, CFGPerson};
        // The list gets a copy, as member ends with each turn of the loop.
        ListAddTail(list, copy_item(type_of<CfgID>, &member, CM_COPYALL));
    }
    return list;
}

// The present members are numbered from 0 to one below the first argument, and the added ones
// follow on from there, so none of them is in the list already.
void add_members(benchmark::State& state) {
    const Type type = type_of<CfgID>;
    LIST* added = make_members(state.range(0), state.range(1));
    for (auto _ : state) {
        state.PauseTiming();
        // The update lengthens the list, so each round needs a new one; building and freeing it
        // stay outside the timing.
        LIST* members = make_members(0, state.range(0));
        state.ResumeTiming();
        update_list(type, members, added, nullptr, nullptr);
        state.PauseTiming();
        free_list(type, members);
        state.ResumeTiming();
    }
    // One list of additions serves all rounds and is freed only after the last.
    free_list(type, added);
}
BENCHMARK(add_members)
    ->Args({1000, 10})
    ->Args({50'000, 10})
    ->Args({50'000, 1000})
    ->Unit(benchmark::kMillisecond);

}  // namespace
