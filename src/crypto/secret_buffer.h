#pragma once

#include <sodium.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "base/debug_form.h"

namespace quillomar::crypto {

/// Wipes each block of memory before freeing it, so that no secret remains in memory, even after a vector has
/// grown.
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

/// A secret of variable length, such as a password.
using SecretBuffer = std::vector<std::uint8_t, WipingAllocator<std::uint8_t>>;

}  // namespace quillomar::crypto

/// Secrets can't be printed, neither alone nor as part of another value.
template <>
void quillomar::base::write_debug(DebugWriter& writer, const crypto::SecretBuffer& secret) = delete;
