/*
 * Maps numbers to counted objects through one table for the whole process, under one lock. A
 * handle has the index of its place in the low 16 bits and the place's generation in the high 16,
 * so a handle from an earlier use of the place no longer matches. Places wait in a queue:
 * allocating takes the front one, freeing puts its place at the back, which delays reuse.
 * QueryInterface() and Release() run after the lock is let go, as they may call back into the
 * table.
 */
#include "foundation/threads/handle_table.h"

#include <cstdint>
#include <deque>
#include <exception>
#include <mutex>
#include <utility>
#include <vector>

namespace {

struct Place {
    IGUnknown* object = nullptr;  // none while free
    uint16_t generation = 0;      // of its latest handle; never 0xFFFF, so that no handle is -1
};

struct HandleTable {
    std::mutex lock;
    std::vector<Place> places;
    std::deque<int> free;  // the one that was free longest comes first

    int init(int count) {
        // The first call settles the size: 2000 gives 2000 places, while 65535 or the 0 from
        // AllocHandle() gives 1024.
        if (places.empty()) {
            places.resize(count > 1024 && count < 65535 ? count : 1024);
            for (size_t i = 0; i < places.size(); i++) free.push_back(static_cast<int>(i));
        }
        return static_cast<int>(places.size());
    }
    Place* find(GHANDLE handle) {
        const size_t index = handle & 0xFFFF;
        if (index >= places.size()) return nullptr;
        Place& place = places[index];
        // A freed place keeps its generation until its next use, so the object has to be checked,
        // too.
        return place.object && place.generation == static_cast<uint16_t>(handle >> 16) ? &place : nullptr;
    }
};

// Never destroyed: static objects free their handles when the process ends.
HandleTable& table() {
    static auto* only = new HandleTable;
    return *only;
}

// What the object answers, or `otherwise` when it throws.
template <class Call>
int ask(Call call, int otherwise) {
    try {
        return call();
    } catch (const std::exception&) {
        return otherwise;
    }
}

}  // namespace

int InitHandleTable(int count) {
    std::lock_guard guard(table().lock);
    return table().init(count);
}

GHANDLE AllocHandle(IGUnknown* obj) {
    if (!obj) return -1;
    std::lock_guard guard(table().lock);
    table().init(0);
    if (table().free.empty()) return -1;
    const int index = table().free.front();
    table().free.pop_front();
    Place& place = table().places[index];
    place.object = obj;
    // This runs under the lock, which isn't recursive: AddRef() must not call the table.
    obj->AddRef();
    // Place 5 first gives generation 1 and the handle 0x10005; after 0xFFFE comes 0.
    if (++place.generation == 0xFFFF) place.generation = 0;
    return static_cast<GHANDLE>(static_cast<uint32_t>(place.generation) << 16 | index);
}

int FreeHandle(GHANDLE handle) {
    IGUnknown* object;
    {
        std::lock_guard guard(table().lock);
        Place* place = table().find(handle);
        if (!place) return -1;
        // Emptied under the lock, so that of two threads freeing the same handle just one gets to
        // Release().
        object = std::exchange(place->object, nullptr);
        table().free.push_back(handle & 0xFFFF);
    }
    ask([=] { return object->Release(); }, 0);
    return 0;
}

int GetObjectFromHandle(GHANDLE handle, IGUnknown** object, const _G_UUID& riid) {
    IGUnknown* held;
    {
        std::lock_guard guard(table().lock);
        const Place* place = table().find(handle);
        if (!place) return -1;
        held = place->object;
        held->AddRef();  // another thread may free the handle at any time
    }
    const int result = ask([&] { return held->QueryInterface(riid, reinterpret_cast<void**>(object)); }, -1);
    // Drops the reference taken above; the caller's own is the one that QueryInterface() added.
    ask([=] { return held->Release(); }, 0);
    return result == 0 ? 0 : -1;
}

// The handle isn't looked at, so an object can be given back after its handle was freed.
int ReleaseHandleObject(GHANDLE, IGUnknown* hObject) {
    return hObject ? ask([=] { return hObject->Release(); }, 0) : 0;
}
