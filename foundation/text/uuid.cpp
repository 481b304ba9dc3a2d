#include "foundation/text/uuid.h"

#include <netdb.h>
#include <netinet/in.h>
#include <pthread.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <future>
#include <mutex>
#include <random>
#include <string>
#include <tuple>

#include "foundation/bytes.h"
#include "foundation/text/print_hook.h"
#include "foundation/text/uuid_time.h"

using namespace quorvane;

namespace {

using Node = std::array<uint8_t, 6>;

Node node_of(const std::string& host) {
    addrinfo wanted = {}, *found = nullptr;
    wanted.ai_family = AF_INET;
    if (getaddrinfo(host.c_str(), nullptr, &wanted, &found) != 0) return {};
    uint8_t address[4];
    memcpy(address, &reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr, sizeof address);
    freeaddrinfo(found);
    return {address[3], address[2], address[1], address[0], 0xAA, 0x77};
}

std::string host_name() {
    char name[256] = "";
    gethostname(name, sizeof name - 1);
    return name;
}

std::shared_future<Node> look_for_node() {
    unsigned bytes[6];
    const char* base = getenv("UUID_BASE");
    if (base && sscanf(base, "%2x:%2x:%2x:%2x:%2x:%2x", &bytes[0], &bytes[1], &bytes[2], &bytes[3], &bytes[4],
                       &bytes[5]) == 6) {
        Node node;
        std::copy(std::begin(bytes), std::end(bytes), node.begin());
        std::promise<Node> found;
        found.set_value(node);
        return found.get_future();
    }
    return std::async([host = host_name()] { return node_of(host); });
}

// Nothing is locked while it waits: whoever is told so may make an identifier himself.
const Node& host_node() {
    static const auto& node = *new std::shared_future<Node>(look_for_node());
    static std::atomic<bool> is_told = false;
    if (node.wait_for(std::chrono::seconds(1)) == std::future_status::timeout && !is_told.exchange(true))
        comlib_printf(
            2110,
            "Waiting for the address of this host: DNS doesn't answer, and '%s' is not in /etc/hosts. "
            "UUID_BASE makes it needless\n",
            host_name().c_str());
    return node.get();
}

UuidTime clock_reading() {
    timeval now;
    gettimeofday(&now, nullptr);
    return {static_cast<uint32_t>(now.tv_sec), static_cast<uint32_t>(now.tv_usec) * 10};
}

UuidTimes new_times() {
    return UuidTimes(static_cast<uint16_t>(std::random_device()()));
}

std::mutex uuid_lock;

}  // namespace

int g_uuid_create(g_uuid_t* uuid) {
    if (!uuid) return G_UUIDRES_INVALID_PARAMETER;
    const Node& node = host_node();
    static UuidTimes times = [] {
        // A forked process would go on with the numbers of its parent.
        pthread_atfork(nullptr, nullptr, [] { times = new_times(); });
        return new_times();
    }();

    UuidTime time;
    std::unique_lock guard(uuid_lock);
    while (!times.next(clock_reading(), time)) {
    }
    const uint16_t sequence = times.clock_sequence();
    guard.unlock();

    uuid->Data1 = time.ticks;
    uuid->Data2 = static_cast<uint16_t>(time.seconds);
    uuid->Data3 = static_cast<uint16_t>(0x1000 | (time.seconds >> 16 & 0x0FFF));
    uuid->Data4[0] = static_cast<uint8_t>(0x80 | sequence >> 8);
    uuid->Data4[1] = static_cast<uint8_t>(sequence);
    std::copy(node.begin(), node.end(), uuid->Data4 + 2);
    return G_UUIDRES_OK;
}

int g_uuid_create_nil(g_uuid_t* uuid) {
    if (!uuid) return G_UUIDRES_INVALID_PARAMETER;
    *uuid = {};
    return G_UUIDRES_OK;
}

int g_uuid_is_nil(const g_uuid_t* uuid) {
    const g_uuid_t nil = {};
    return uuid && g_uuid_compare(uuid, &nil) == 0;
}

int g_uuid_compare(const g_uuid_t* uuid1, const g_uuid_t* uuid2) {
    const auto numbers = [](const g_uuid_t* uuid) { return std::tie(uuid->Data1, uuid->Data2, uuid->Data3); };
    if (numbers(uuid1) != numbers(uuid2)) return numbers(uuid1) < numbers(uuid2) ? -1 : 1;
    const int order = memcmp(uuid1->Data4, uuid2->Data4, sizeof uuid1->Data4);
    return order < 0 ? -1 : order > 0;
}

int uuid_hash(const g_uuid_t* uuid) {
    int8_t bytes[sizeof *uuid];
    memcpy(bytes, uuid, sizeof bytes);
    int16_t c0 = 0, c1 = 0;
    for (const int8_t byte : bytes) {
        c0 = static_cast<int16_t>(c0 + byte);
        c1 = static_cast<int16_t>(c1 + c0);
    }
    const auto modulo = [](int value) { return (value % 255 + 255) % 255; };
    return modulo(c1 - c0) * 256 + modulo(-c1);
}

int operator%(const g_uuid_t& uuid, int base) {
    return base == 0 ? 0 : uuid_hash(&uuid) % base;
}

int g_uuid_to_string(const g_uuid_t* uuid, char* text) {
    if (!uuid || !text) return G_UUIDRES_INVALID_PARAMETER;
    const uint8_t* d = uuid->Data4;
    snprintf(text, g_uuid_text_size, "%.8X-%.4X-%.4X-%.2X%.2X-%.2X%.2X%.2X%.2X%.2X%.2X", uuid->Data1,
             uuid->Data2, uuid->Data3, d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
    return G_UUIDRES_OK;
}

int g_uuid_from_string(g_uuid_t* uuid, const char* text) {
    if (!uuid) return G_UUIDRES_INVALID_PARAMETER;
    if (!text) return g_uuid_create_nil(uuid);

    unsigned n[11];
    if (sscanf(text, "%8x-%4x-%4x-%2x%2x-%2x%2x%2x%2x%2x%2x", &n[0], &n[1], &n[2], &n[3], &n[4], &n[5], &n[6],
               &n[7], &n[8], &n[9], &n[10]) != 11)
        return G_UUIDRES_INVALID_PARAMETER;
    constexpr unsigned first_unknown_variant = 0xE0;
    if (n[3] >= first_unknown_variant) return G_UUIDRES_INVALID_PARAMETER;
    *uuid = {n[0], static_cast<uint16_t>(n[1]), static_cast<uint16_t>(n[2]), {}};
    std::copy(n + 3, n + 11, uuid->Data4);
    return G_UUIDRES_OK;
}

size_t g_uuid_export(const g_uuid_t* uuid, void* buf, size_t size) {
    if (!uuid || !buf || size < sizeof *uuid) return 0;
    ByteWriter out(buf, size);
    out.u32(uuid->Data1);
    out.u16(uuid->Data2);
    out.u16(uuid->Data3);
    out.bytes(uuid->Data4, sizeof uuid->Data4);
    return out.size();
}

size_t g_uuid_import(g_uuid_t* uuid, const void* buf, size_t size) {
    if (!uuid || !buf || size < sizeof *uuid) return 0;
    ByteReader in(buf, size);
    uuid->Data1 = in.u32();
    uuid->Data2 = in.u16();
    uuid->Data3 = in.u16();
    memcpy(uuid->Data4, in.take(sizeof uuid->Data4), sizeof uuid->Data4);
    return in.offset();
}

namespace {

// Base32hex of RFC 4648: five bits a character, the most significant first.
constexpr char g_ValidIDChars[] = "0123456789ABCDEFGHIJKLMNOPQRSTUV";
constexpr size_t id_characters = 32;
constexpr size_t sequence_offset = sizeof(g_uuid_t);

}  // namespace

int g_uniqid_init(g_uniqid_t* id) {
    g_uuid_t uuid;
    if (!id || g_uuid_create(&uuid) != G_UUIDRES_OK) return -1;
    *id = {};
    g_uuid_export(&uuid, id->id, sizeof id->id);
    return 0;
}

int g_uniqid_next(g_uniqid_t* id) {
    if (!id) return -1;
    const uint32_t sequence = ByteReader(id->id + sequence_offset, sizeof sequence).u32();
    if (sequence == UINT32_MAX) return g_uniqid_init(id);
    ByteWriter(id->id + sequence_offset, sizeof sequence).u32(sequence + 1);
    return 0;
}

int g_uniqid_to_string(const g_uniqid_t* id, char* buf, size_t size) {
    if (!id || !buf || size <= id_characters) return -1;
    unsigned bits = 0, count = 0;
    for (const uint8_t byte : id->id) {
        bits = bits << 8 | byte;
        for (count += 8; count >= 5; count -= 5) *buf++ = g_ValidIDChars[bits >> (count - 5) & 31];
    }
    *buf = '\0';
    return 0;
}

int g_uniqid_from_string(const char* text, g_uniqid_t* id) {
    if (!text || !id || strlen(text) != id_characters) return -1;
    g_uniqid_t read;
    uint8_t* to = read.id;
    unsigned bits = 0, count = 0;
    for (; *text; text++) {
        const char* character = strchr(g_ValidIDChars, *text);
        if (!character) return -1;
        bits = bits << 5 | static_cast<unsigned>(character - g_ValidIDChars);
        count += 5;
        if (count >= 8) *to++ = static_cast<uint8_t>(bits >> (count -= 8));
    }
    *id = read;
    return 0;
}
