#pragma once

#include <sodium.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "base/debug_form.h"

namespace quillomar::crypto {

/// Wipes every block of memory before it is given back, so a vector leaves nothing behind, not even when it
/// grows.
template <typename T>
struct WipingAllocator : std::allocator<T> {
    template <typename U>
    struct rebind {
        using other = WipingAllocator<U>;
    };

    WipingAllocator() = default;
    template <typename U>
    WipingAllocator(const WipingAllocator<U>&) {}

    void deallocate(T* block, std::size_t count) {
        sodium_memzero(block, count * sizeof(T));
        std::allocator<T>::deallocate(block, count);
    }
};

/// A secret whose length isn't fixed, such as a password.
using SecretBuffer = std::vector<std::uint8_t, WipingAllocator<std::uint8_t>>;

}  // namespace quillomar::crypto

/// Secrets can't be printed, neither alone nor as part of another value.
template <>
void quillomar::base::write_debug(DebugWriter& writer, const crypto::SecretBuffer& secret) = delete;
