#include "foundation/text/uuid.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "foundation/testing.h"
#include "foundation/text/print_hook.h"
#include "foundation/text/uuid_time.h"

using namespace quorvane;

static std::atomic<bool> dns_is_silent = false;

// In place of the system's.
int getaddrinfo(const char* host, const char* service, const addrinfo* wanted, addrinfo** found) {
    wait_until([] { return !dns_is_silent; });
    return reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"))(host, service, wanted,
                                                                                     found);
}

bool operator<(const g_uuid_t& a, const g_uuid_t& b) {
    return g_uuid_compare(&a, &b) < 0;
}

namespace {

std::string text_of(const g_uuid_t& uuid) {
    char text[g_uuid_text_size];
    EXPECT_EQ(g_uuid_to_string(&uuid, text), G_UUIDRES_OK);
    return text;
}

TEST(Uuid, ManyThreadsGetNoNumberTwice) {
    std::vector<std::vector<g_uuid_t>> made(4, std::vector<g_uuid_t>(50000));
    std::vector<std::thread> makers;
    for (auto& own : made)
        makers.emplace_back([&own] {
            for (g_uuid_t& uuid : own) g_uuid_create(&uuid);
        });
    for (auto& maker : makers) maker.join();

    std::set<g_uuid_t> all;
    for (auto& own : made) all.insert(own.begin(), own.end());
    EXPECT_EQ(all.size(), 200000u);
}

TEST(Uuid, AForkedProcessHasAClockSequenceOfItsOwn) {
    const auto sequence = [] {  // its lower half
        g_uuid_t uuid;
        g_uuid_create(&uuid);
        return int{uuid.Data4[1]};
    };
    std::set<int> sequences = {sequence()};
    for (int i = 0; i < 5; i++) {
        const pid_t child = fork();
        if (child == 0) _exit(sequence());
        int status;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        sequences.insert(WEXITSTATUS(status));
    }
    EXPECT_GT(sequences.size(), 1u);
}

TEST(Uuid, TimesNeverRepeatWithinAClockSequence) {
    UuidTimes times(16383);
    UuidTime time;
    ASSERT_TRUE(times.next({100, 50}, time));
    ASSERT_TRUE(times.next({100, 50}, time));
    EXPECT_EQ(time.ticks, 51u);

    // Far more than the ten ticks of a microsecond, then the next microsecond.
    for (int i = 0; i < 30; i++) ASSERT_TRUE(times.next({100, 50}, time));
    ASSERT_TRUE(times.next({100, 60}, time));
    EXPECT_EQ(time.ticks, 82u);

    int more = 0;
    while (times.next({100, 60}, time)) more++;
    EXPECT_EQ(time.ticks, 60u + 0x8000u);
    EXPECT_EQ(more, 0x7FFF - 22);
    ASSERT_TRUE(times.next({100, 70}, time));

    EXPECT_EQ(times.clock_sequence(), 16383);
    ASSERT_TRUE(times.next({99, 0}, time));
    EXPECT_EQ(time.seconds, 99u);
    EXPECT_EQ(times.clock_sequence(), 1);
}

TEST(Uuid, Forms) {
    const g_uuid_t uuid = {0x80000001, 0x2345, 0x1678, {0x9A, 0xBC, 1, 2, 3, 4, 5, 0xFF}};
    EXPECT_EQ(text_of(uuid), "80000001-2345-1678-9ABC-0102030405FF");

    uint8_t bytes[16];
    EXPECT_EQ(g_uuid_export(&uuid, bytes, 15), 0u);
    ASSERT_EQ(g_uuid_export(&uuid, bytes, 16), 16u);
    EXPECT_EQ(bytes[0], 0x80);
    g_uuid_t read;
    ASSERT_EQ(g_uuid_import(&read, bytes, 16), 16u);
    EXPECT_EQ(g_uuid_compare(&uuid, &read), 0);

    ASSERT_EQ(g_uuid_from_string(&read, "80000001-2345-1678-9abc-0102030405ff"), G_UUIDRES_OK);
    EXPECT_EQ(g_uuid_compare(&uuid, &read), 0);
    for (const char* wrong :
         {"80000001-2345-1678-9ABC-0102030405", "80000001-2345-1678-E0BC-0102030405FF", ""})
        EXPECT_EQ(g_uuid_from_string(&read, wrong), G_UUIDRES_INVALID_PARAMETER) << wrong;
    EXPECT_EQ(g_uuid_compare(&uuid, &read), 0);
    EXPECT_EQ(g_uuid_from_string(&read, nullptr), G_UUIDRES_OK);
    EXPECT_TRUE(g_uuid_is_nil(&read));
    const g_uuid_t smaller = {0x7FFFFFFF, 0xFFFF, 0xFFFF, {}};
    EXPECT_EQ(g_uuid_compare(&uuid, &smaller), 1);
}

TEST(Uuid, Hash) {
    g_uuid_t uuid = {};
    auto* bytes = reinterpret_cast<uint8_t*>(&uuid);
    EXPECT_EQ(uuid_hash(&uuid), 0);
    bytes[0] = 1;
    EXPECT_EQ(uuid_hash(&uuid), 4079);
    bytes[0] = 0xFF;
    EXPECT_EQ(uuid_hash(&uuid), 61456);
    for (int i = 0; i < 16; i++) bytes[i] = static_cast<uint8_t>(i);
    EXPECT_EQ(uuid_hash(&uuid), 12885);
    EXPECT_EQ(uuid % 100, 85);
    EXPECT_EQ(uuid % 0, 0);
}

// The node is read once in a process, so each case has one of its own.
TEST(UuidDeathTest, NodeComesFromTheEnvironment) {
    const auto node_is = [](const char* base, const char* expected) {
        setenv("UUID_BASE", base, 1);
        g_uuid_t uuid;
        const bool made = g_uuid_create(&uuid) == G_UUIDRES_OK;
        _exit(made && text_of(uuid).substr(24).find(expected) != std::string::npos ? 0 : 1);
    };
    EXPECT_EXIT(node_is("0a:1b:2c:3d:4e:5f", "0A1B2C3D4E5F"), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(node_is("0a:1b:2c:3d:4e", ""), testing::ExitedWithCode(0), "");
}

TEST(UuidDeathTest, WhoeverIsToldThatDnsIsSilentMayMakeOne) {
    const auto make_two = [] {
        alarm(60);  // or it would hang for good
        unsetenv("UUID_BASE");
        dns_is_silent = true;
        static g_uuid_t told = {};
        comlib_set_print_func(nullptr, [](void*, int, const char*, va_list) {
            dns_is_silent = false;
            return g_uuid_create(&told);
        });
        g_uuid_t uuid;
        const bool made = g_uuid_create(&uuid) == G_UUIDRES_OK;
        _exit(made && !g_uuid_is_nil(&told) && g_uuid_compare(&told, &uuid) != 0 ? 0 : 1);
    };
    EXPECT_EXIT(make_two(), testing::ExitedWithCode(0), "");
}

// Texts by `basenc --base32hex`.
TEST(UniqueId, TextForm) {
    const struct {
        g_uniqid_t id;
        const char* text;
    } known[] = {
        {{}, "00000000000000000000000000000000"},
        {{{0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 110, 120, 130, 140, 150, 160, 170, 180, 190}},
         "005187H868U4CK2QCHN7H0KCIQGALD5U"},
        {{{0x61, 0x31, 0x21, 0x8d, 0x7b, 0x31, 0x1e, 0xc8, 0x74, 0xec,
           0x84, 0x65, 0x0c, 0x99, 0x18, 0x6a, 0x5e, 0xbd, 0x5e, 0xd0}},
         "C4OI33BR64FCGT7CGHIGP68OD9FBQNMG"},
    };
    for (const auto& [id, text] : known) {
        char written[33];
        ASSERT_EQ(g_uniqid_to_string(&id, written, sizeof written), 0);
        EXPECT_STREQ(written, text);
        g_uniqid_t read;
        ASSERT_EQ(g_uniqid_from_string(text, &read), 0);
        EXPECT_TRUE(std::equal(read.id, std::end(read.id), id.id));
    }
    char small[32];
    EXPECT_EQ(g_uniqid_to_string(&known[0].id, small, sizeof small), -1);
    g_uniqid_t read;
    for (const char* wrong : {"C4OI33BR64FCGT7CGHIGP68OD9FBQNM", "c4OI33BR64FCGT7CGHIGP68OD9FBQNMG",
                              "W4OI33BR64FCGT7CGHIGP68OD9FBQNMG", "C4OI33BR64FCGT7CGHIGP68OD9FBQNMGG"})
        EXPECT_EQ(g_uniqid_from_string(wrong, &read), -1) << wrong;
}

TEST(UniqueId, CountsOnAndStartsAnewWhenTheSequenceIsUsedUp) {
    g_uniqid_t id;
    ASSERT_EQ(g_uniqid_init(&id), 0);
    const g_uniqid_t first = id;
    ASSERT_EQ(g_uniqid_next(&id), 0);
    EXPECT_EQ(id.id[19], 1);
    EXPECT_TRUE(std::equal(id.id, id.id + 16, first.id));
    std::fill(id.id + 16, std::end(id.id), 0xFF);
    ASSERT_EQ(g_uniqid_next(&id), 0);
    EXPECT_EQ(id.id[19], 0);
    EXPECT_FALSE(std::equal(id.id, id.id + 16, first.id));
}

}  // namespace
