// For the fuzz targets of both text forms. The first two bytes choose a record and a protocol, the rest is
// its text. Whatever can be read must be writable again, and must then be read as the same.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <string>
#include <utility>

#include "configuration/codec/cfgpack.h"
#include "configuration/items/cfgalloc.h"

using namespace quorvane;

template <class Packer>
void fuzz_packed_text(const uint8_t* data, size_t size) {
    constexpr int protocols[] = {300, 304, 353, 354, 360, 364, 365, 380};
    if (size < 3) return;
    aes_crypter = cfg_aes_crypter("000102030405060708090A0B0C0D0E0F");
    const Type type{Kind::record, &records[data[0] % record_count]};

    Packer packer(nullptr, 0);
    packer.set_separators(cfg_std_packer::STD_CFGTEXT_SEPARATORS);
    packer.set_protocol_id(protocols[data[1] % std::size(protocols)]);
    std::string text(reinterpret_cast<const char*>(data) + 2, size - 2), before;
    for (int round = 0; round < 2; round++) {
        packer.set_buffer(text.data(), text.size());
        void* item = nullptr;
        const bool read = unpack_item(packer, type, item);
        if (!read && round > 0) std::abort();

        Packer writer(0);
        writer.set_separators(cfg_std_packer::STD_CFGTEXT_SEPARATORS);
        writer.set_protocol_id(packer.get_protocol_id());
        const bool written = read && pack_item(writer, nullptr, 1, type, item);
        free_item(type, item);
        if (!written) return;
        writer.terminate();
        before = std::exchange(text, writer.str());
    }
    if (text != before) std::abort();
}
