// Reading and writing the bytes of a protocol: big-endian, bounded, with one mark for "it did not fit".
// Whoever reads a length from outside reads it and what it announces here, and nowhere else.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace quorvane {

// Messages are read by the million each second: one load, where a loop over the bytes takes several.
template <class T>
constexpr T from_big_endian(T value) {
    if constexpr (std::endian::native == std::endian::big || sizeof value == 1) return value;
    if constexpr (sizeof value == 2) return __builtin_bswap16(value);
    if constexpr (sizeof value == 4) return __builtin_bswap32(value);
    if constexpr (sizeof value == 8) return __builtin_bswap64(value);
}

// Once a read asks for more than is left, the reader has failed: that read and all later ones give zero
// or nothing, so a caller may read a whole record and ask failed() once, before it believes any of it.
class ByteReader {
public:
    ByteReader(const void* data, size_t size)
        : begin_(static_cast<const uint8_t*>(data)), at_(begin_), end_(begin_ + (data ? size : 0)) {}

    uint8_t u8() { return number<uint8_t>(); }
    uint16_t u16() { return number<uint16_t>(); }
    uint32_t u32() { return number<uint32_t>(); }
    uint64_t u64() { return number<uint64_t>(); }

    // The next `count` bytes, in place; nothing when fewer are left.
    const uint8_t* take(size_t count) {
        if (failed_ || count > left()) {
            failed_ = true;
            return nullptr;
        }
        const uint8_t* taken = at_;
        at_ += count;
        return taken;
    }
    std::string_view text(size_t count) {
        const uint8_t* taken = take(count);
        return taken ? std::string_view(reinterpret_cast<const char*>(taken), count) : std::string_view();
    }

    size_t left() const { return static_cast<size_t>(end_ - at_); }
    size_t offset() const { return static_cast<size_t>(at_ - begin_); }
    bool failed() const { return failed_; }
    void fail() { failed_ = true; }  // for a caller that found the bytes to be nonsense

private:
    template <class T>
    T number() {
        T value = 0;
        if (const uint8_t* from = take(sizeof value)) std::memcpy(&value, from, sizeof value);
        return from_big_endian(value);
    }

    const uint8_t* begin_;
    const uint8_t* at_;
    const uint8_t* end_;
    bool failed_ = false;
};

// The counterpart over a caller's buffer: a write that does not fit writes nothing and marks the writer
// as failed for good.
class ByteWriter {
public:
    ByteWriter(void* buffer, size_t size)
        : begin_(static_cast<uint8_t*>(buffer)), at_(begin_), end_(begin_ + (buffer ? size : 0)) {}

    void u8(uint8_t value) { number(value, 1); }
    void u16(uint16_t value) { number(value, 2); }
    void u32(uint32_t value) { number(value, 4); }
    void u64(uint64_t value) { number(value, 8); }
    void bytes(const void* data, size_t count) {
        uint8_t* to = skip(count);
        if (to && count) std::memcpy(to, data, count);
    }

    // Room for `count` bytes that the caller fills in; nothing when they don't fit.
    uint8_t* skip(size_t count) {
        if (failed_ || count > left()) {
            failed_ = true;
            return nullptr;
        }
        uint8_t* room = at_;
        at_ += count;
        return room;
    }

    size_t left() const { return static_cast<size_t>(end_ - at_); }
    size_t size() const { return static_cast<size_t>(at_ - begin_); }  // bytes written so far
    bool failed() const { return failed_; }
    void fail() { failed_ = true; }  // for a caller whose value the layout can't carry

private:
    void number(uint64_t value, size_t bytes) {
        if (uint8_t* to = skip(bytes))
            while (bytes--) {
                to[bytes] = static_cast<uint8_t>(value);
                value >>= 8;
            }
    }

    uint8_t* begin_;
    uint8_t* at_;
    uint8_t* end_;
    bool failed_ = false;
};

}  // namespace quorvane
