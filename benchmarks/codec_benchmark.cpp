// Objects as text in both forms and back: an application with 200 options, and many small ones, as a client
// reads them when it starts.
#include <benchmark/benchmark.h>

#include <memory>
#include <string>

#include "configuration/codec/cfgpack.h"
#include "configuration/items/cfgtypeproc.h"
#include "foundation/lists/kvlist.h"

namespace {

// The deleter is a plain function pointer with no default target, so each Owned must be given its
// free function along with the object, as make does.
template <class T>
using Owned = std::unique_ptr<T, decltype(&cfg_type_processor<T>::free)>;

template <class T>
Owned<T> make() {
    return {cfg_type_processor<T>::alloc(nullptr, {true, false}), cfg_type_processor<T>::free};
}

// Ten sections of 20 options give the 200. Each section is built as a list of its own and then
// inserted into the application's options under its name.
Owned<CfgApplication> make_application() {
    auto application = make<CfgApplication>();
    application->DBID = 101;
    for (int section = 0; section < 10; section++) {
        TKVList* options = TKVListCreate();
        for (int option = 0; option < 20; option++)
            TKVListAddString(options, ("option-" + std::to_string(option)).c_str(),
                             "some value of a usual length");
        TKVListInsertList(application->options, ("section-" + std::to_string(section)).c_str(), options);
    }
    return application;
}

// The reset starts the packer afresh, so one packer can serve a whole benchmark loop without the
// text of one round running into the next. The result is a string of its own and stays valid when
// the packer is used again.
template <class Packer, class T>
std::string pack(Packer& packer, T* object, int type) {
    packer.set_protocol_id(380);
    packer.reset();
    cfgobj_processor(COCT_OBJECT, type, object).pack(packer);
    return packer.str();
}

template <class Packer>
void pack_application(benchmark::State& state) {
    // Built before the timed loop, so only the packing is measured, with one packer reused
    // throughout.
    const auto application = make_application();
    Packer packer(1024);
    for (auto _ : state) benchmark::DoNotOptimize(pack(packer, application.get(), CFGApplication));
}
BENCHMARK(pack_application<cfg_old_packer>);
BENCHMARK(pack_application<cfg_new_packer>);

// One round unpacks the same text the given number of times, so a reported time covers all these
// objects and the freeing of each.
template <class Packer>
void unpack_objects(benchmark::State& state, const std::string& text, int type, int objects) {
    Packer packer(text.c_str(), text.size());
    packer.set_protocol_id(380);
    for (auto _ : state)
        for (int i = 0; i < objects; i++) {
            // Takes the packer back to the start of the text for the next object.
            packer.reset();
            // No object is passed in: unpack leaves the one it makes in object_data, and it is
            // freed here by hand before the next turn.
            cfgobj_processor object(COCT_OBJECT, type, nullptr);
            if (!object.unpack(packer)) return state.SkipWithError("unreadable");
            ConfFreeObject(type, object.object_data, 0);
        }
}

template <class Packer>
void unpack_application(benchmark::State& state) {
    Packer packer(1024);
    // The temporary string lives until the call returns, which the packer inside needs, as it is
    // built on a pointer into that text.
    unpack_objects<Packer>(state, pack(packer, make_application().get(), CFGApplication), CFGApplication, 1);
}
BENCHMARK(unpack_application<cfg_old_packer>);
BENCHMARK(unpack_application<cfg_new_packer>);

template <class Packer>
void unpack_50000_skills(benchmark::State& state) {
    Packer packer(1024);
    // One skill is packed once and read 50,000 times a round, hence the milliseconds below.
    unpack_objects<Packer>(state, pack(packer, make<CfgSkill>().get(), CFGSkill), CFGSkill, 50000);
}
BENCHMARK(unpack_50000_skills<cfg_old_packer>)->Unit(benchmark::kMillisecond);
BENCHMARK(unpack_50000_skills<cfg_new_packer>)->Unit(benchmark::kMillisecond);

}  // namespace
