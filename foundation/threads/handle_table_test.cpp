/*
 * Tests the table with an object that counts its references and releases. The tests that use
 * handles share the one table of the process, so each frees what it took, and two of them rely on
 * its having 1024 places. What depends on the first call is tried in child processes instead.
 */
#include "foundation/threads/handle_table.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <thread>
#include <vector>

#include "foundation/text/uuid.h"

namespace {

struct Object : IGUnknown {
    GS_RESULT QueryInterface(const _G_UUID& riid, void** object) override {
        if (g_uuid_compare(&riid, &IID_IGLog) != 0) return -1;
        AddRef();
        *object = this;
        return 0;
    }
    GS_REFCOUNT AddRef() override { return ++references; }
    // Deletes nothing at zero, since the tests keep their objects on the stack.
    GS_REFCOUNT Release() override { return ++releases, --references; }
    std::atomic<int> references = 0;
    std::atomic<int> releases = 0;
};

int exit_code(bool good) {
    return good ? 0 : 1;
}

// GoogleTest runs suites whose names end in DeathTest before the others, so each child starts
// without a table, and what it makes ends with it.
TEST(HandleTableDeathTest, HasTheSizeThatWasAskedForFirst) {
    EXPECT_EXIT(_exit(exit_code(InitHandleTable(2000) == 2000 && InitHandleTable(3000) == 2000)),
                testing::ExitedWithCode(0), "");
    EXPECT_EXIT(_exit(exit_code(InitHandleTable(65535) == 1024)), testing::ExitedWithCode(0), "");
}

TEST(HandleTable, HoldsItsObjectsAndRefusesStaleHandles) {
    Object object;
    IGUnknown* found = nullptr;
    const GHANDLE first = AllocHandle(&object);
    EXPECT_EQ(object.references, 1);
    EXPECT_EQ(GetObjectFromHandle(first, &found, IID_IGLog), 0);
    EXPECT_EQ(found, &object);
    EXPECT_EQ(ReleaseHandleObject(first, found), 1);
    EXPECT_EQ(GetObjectFromHandle(first, &found, {}), -1);  // not an interface of this object
    // The query failed, yet the reference that the table held meanwhile was given back.
    EXPECT_EQ(object.references, 1);

    EXPECT_EQ(FreeHandle(first), 0);
    EXPECT_EQ(object.references, 0);

    std::vector<GHANDLE> all;  // until the place of the first is used again
    // The freed place went to the back of the queue, so the 1023 others are used before it. Its
    // new handle has a generation one higher, which is 0x10000 more.
    for (GHANDLE handle; (handle = AllocHandle(&object)) != -1;) all.push_back(handle);
    EXPECT_EQ(all.size(), 1024u);
    EXPECT_EQ(object.references, 1024);
    EXPECT_EQ(all.back(), first + 0x10000);
    Object refused;  // a release would end an object that nobody has held yet
    EXPECT_EQ(AllocHandle(&refused), -1);
    EXPECT_EQ(refused.releases, 0);
    // Each is refused for its own reason: the first has an old generation, -1 has index 0xFFFF and
    // 5000 is an index, too, both beyond the 1024 places, and the third has generation 0xFFFF,
    // which no place gets.
    for (GHANDLE stale : {first, -1, first | ~0xFFFF, 5000}) {
        EXPECT_EQ(FreeHandle(stale), -1);
        EXPECT_EQ(GetObjectFromHandle(stale, &found, IID_IGLog), -1);
    }
    for (GHANDLE handle : all) EXPECT_EQ(FreeHandle(handle), 0);
    EXPECT_EQ(object.references, 0);
    EXPECT_EQ(AllocHandle(nullptr), -1);
}

TEST(HandleTable, CountsThroughTheGenerationsOfAPlace) {
    Object object;
    std::vector<GHANDLE> others(1023);
    for (GHANDLE& handle : others) handle = AllocHandle(&object);
    const GHANDLE first = AllocHandle(&object);  // of the one place left
    GHANDLE last = first;
    // With 1023 handles held, the queue has a single place, which each round frees and takes
    // again. Generations 0 to 0xFFFE are 0xFFFF different ones, so after as many rounds the first
    // handle comes back.
    for (int i = 0; i < 0xFFFF; i++) {
        FreeHandle(last);
        last = AllocHandle(&object);
        ASSERT_NE(last >> 16, -1);
    }
    EXPECT_EQ(last, first);
    FreeHandle(last);
    for (GHANDLE handle : others) FreeHandle(handle);
}

TEST(HandleTable, KeepsAnObjectAliveWhileAnotherThreadFreesItsHandle) {
    for (int round = 0; round < 50; round++) {
        Object object;
        const GHANDLE handle = AllocHandle(&object);
        std::thread freeing([=] { EXPECT_EQ(FreeHandle(handle), 0); });
        IGUnknown* found;
        // Either thread may be first: the lookup fails if the handle is already freed, otherwise
        // the reference it got keeps the count at 1 or more.
        if (GetObjectFromHandle(handle, &found, IID_IGLog) == 0) {
            EXPECT_GE(object.references, 1);
            ReleaseHandleObject(handle, found);
        }
        freeing.join();
        // Both references must be gone by now, as the object ends with this round.
        EXPECT_EQ(object.references, 0);
    }
}

}  // namespace
