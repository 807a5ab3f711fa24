#pragma once

#include <sodium.h>

#include <algorithm>
#include <array>
#include <span>

#include "base/bytes.h"

namespace quillomar::crypto {

/// A secret of N bytes: a key, a seed or a shared secret. Wipes its memory when it is destroyed. Has no debug
/// form, so it can't be logged by accident.
template <std::size_t N>
class SecretBytes {
 public:
    SecretBytes() = default;
    explicit SecretBytes(std::span<const std::uint8_t, N> bytes) {
        std::copy(bytes.begin(), bytes.end(), data());
    }
    SecretBytes(const SecretBytes&) = default;
    SecretBytes& operator=(const SecretBytes&) = default;
    ~SecretBytes() { sodium_memzero(bytes_.data(), N); }

    static constexpr std::size_t size() { return N; }
    std::uint8_t* data() { return bytes_.data(); }
    const std::uint8_t* data() const { return bytes_.data(); }
    std::span<const std::uint8_t, N> view() const { return bytes_; }
    std::span<std::uint8_t, N> mutable_view() { return bytes_; }

    /// Compares in constant time.
    bool operator==(const SecretBytes& other) const { return sodium_memcmp(data(), other.data(), N) == 0; }

 private:
    std::array<std::uint8_t, N> bytes_{};
};

}  // namespace quillomar::crypto
