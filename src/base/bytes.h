#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace quillomar {

using Bytes = std::vector<std::uint8_t>;
using ByteView = std::span<const std::uint8_t>;

/// Returns a view of the string's bytes.
inline ByteView bytes_of(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

/// Returns a copy of the bytes.
inline Bytes to_bytes(ByteView bytes) { return {bytes.begin(), bytes.end()}; }

/// Returns the bytes as a string view. Doesn't check the encoding.
inline std::string_view text_of(ByteView bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

namespace base {

/// Reads big-endian fields in order.
///
/// A read past the end returns zeros (or an empty view) and clears ok() permanently, so a parser can read all
/// fields first and check once. If each missing field has its own error, check remaining() before the read.
class ByteReader {
 public:
    explicit ByteReader(ByteView bytes) : bytes_(bytes) {}

    std::uint8_t u8() { return integer<std::uint8_t>(); }
    std::uint16_t u16() { return integer<std::uint16_t>(); }
    std::uint32_t u32() { return integer<std::uint32_t>(); }
    std::uint64_t u64() { return integer<std::uint64_t>(); }
    std::int16_t i16() { return static_cast<std::int16_t>(u16()); }
    std::int32_t i32() { return static_cast<std::int32_t>(u32()); }
    std::int64_t i64() { return static_cast<std::int64_t>(u64()); }

    /// Returns the next `count` bytes as a view of the input.
    ByteView take(std::size_t count) {
        if (!ok_ || count > remaining()) {
            ok_ = false;
            return {};
        }
        ByteView taken = bytes_.subspan(position_, count);
        position_ += count;
        return taken;
    }

    /// Returns the next N bytes, or zeros if the input is too short.
    template <std::size_t N>
    std::array<std::uint8_t, N> array() {
        std::array<std::uint8_t, N> result{};
        if (ByteView taken = take(N); !taken.empty()) std::memcpy(result.data(), taken.data(), N);
        return result;
    }

    /// Returns all remaining bytes.
    ByteView rest() { return take(remaining()); }

    std::size_t position() const { return position_; }
    std::size_t remaining() const { return bytes_.size() - position_; }
    bool ok() const { return ok_; }
    /// Returns true if all reads have succeeded and no bytes remain.
    bool finished() const { return ok_ && remaining() == 0; }

 private:
    template <typename Integer>
    Integer integer() {
        ByteView taken = take(sizeof(Integer));
        Integer value = 0;
        for (std::uint8_t byte : taken) value = static_cast<Integer>((std::uint64_t{value} << 8) | byte);
        return value;
    }

    ByteView bytes_;
    std::size_t position_ = 0;
    bool ok_ = true;
};

/// Appends big-endian fields to the caller's buffer.
class ByteWriter {
 public:
    explicit ByteWriter(Bytes& out) : out_(out) {}

    ByteWriter& u8(std::uint8_t value) { return integer(value); }
    ByteWriter& u16(std::uint16_t value) { return integer(value); }
    ByteWriter& u32(std::uint32_t value) { return integer(value); }
    ByteWriter& u64(std::uint64_t value) { return integer(value); }
    ByteWriter& i16(std::int16_t value) { return integer(static_cast<std::uint16_t>(value)); }
    ByteWriter& i32(std::int32_t value) { return integer(static_cast<std::uint32_t>(value)); }
    ByteWriter& i64(std::int64_t value) { return integer(static_cast<std::uint64_t>(value)); }
    ByteWriter& bytes(ByteView bytes) {
        out_.insert(out_.end(), bytes.begin(), bytes.end());
        return *this;
    }
    ByteWriter& text(std::string_view text) { return bytes(bytes_of(text)); }

 private:
    template <typename Integer>
    ByteWriter& integer(Integer value) {
        std::uint8_t encoded[sizeof(Integer)];
        for (std::size_t i = 0; i < sizeof(Integer); ++i) {
            encoded[i] = static_cast<std::uint8_t>(value >> (8 * (sizeof(Integer) - 1 - i)));
        }
        return bytes(encoded);
    }

    Bytes& out_;
};

/// Overwrites existing bytes with a big-endian integer.
template <typename Integer>
void put_big_endian(std::uint8_t* at, Integer value) {
    for (std::size_t i = 0; i < sizeof(Integer); ++i) {
        at[i] = static_cast<std::uint8_t>(value >> (8 * (sizeof(Integer) - 1 - i)));
    }
}

}  // namespace base
}  // namespace quillomar
