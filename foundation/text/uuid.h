// Identifiers of 16 bytes made from the time, a clock sequence and the host, unique across the platform; and
// ids of 20 bytes that count on from one of them.
#pragma once

#include <cstddef>
#include <cstdint>

struct _G_UUID {
    uint32_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];
};
using G_UUID = _G_UUID;
using g_uuid_t = _G_UUID;

enum TGUUIDResult : int {
    G_UUIDRES_OK = 0,
    G_UUIDRES_ERROR = 1,
    G_UUIDRES_INVALID_PARAMETER = 2,
    G_UUIDRES_NOT_SUPPORTED = 3,
    G_UUIDRES_LOCAL_ONLY = 4,
    G_UUIDRES_NO_ADDRESS = 5,
    G_UUIDRES_OUT_OF_MEMORY = 6,
};

// The node part comes from UUID_BASE, as in 0a:1b:2c:3d:4e:5f, else from the host's first IPv4 address.
int g_uuid_create(g_uuid_t* uuid);
int g_uuid_create_nil(g_uuid_t* uuid);
int g_uuid_is_nil(const g_uuid_t* uuid);                           // 1 or 0
int g_uuid_compare(const g_uuid_t* uuid1, const g_uuid_t* uuid2);  // -1, 0 or 1
int uuid_hash(const g_uuid_t* uuid);                               // 16 bits
int operator%(const g_uuid_t& uuid, int base);                     // the hash modulo `base`

constexpr size_t g_uuid_text_size = 37;  // with the terminator
int g_uuid_to_string(const g_uuid_t* uuid, char* text);
int g_uuid_from_string(g_uuid_t* uuid, const char* text);  // no text: the nil UUID; on failure unchanged

// The 16 bytes in network order; both give 16, or 0 when `size` is less.
size_t g_uuid_export(const g_uuid_t* uuid, void* buf, size_t size);
size_t g_uuid_import(g_uuid_t* uuid, const void* buf, size_t size);

struct g_uniqid_t {
    uint8_t id[20];  // an exported UUID and a sequence number
};

// All give 0, or -1 and leave their output as it was.
int g_uniqid_init(g_uniqid_t* id);
int g_uniqid_next(g_uniqid_t* id);
int g_uniqid_to_string(const g_uniqid_t* id, char* buf, size_t size);  // 32 characters and a terminator
int g_uniqid_from_string(const char* text, g_uniqid_t* id);
