#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "crypto/suite.h"

namespace quillomar::crypto {

/// A small pool of memory that is never swapped to disk. Locks a page only while it contains secrets, because
/// the system limits how much memory a process may lock.
class SecretArena {
 public:
    static constexpr std::size_t kPageCount = 2;
    static constexpr std::size_t kSlotSize = 64;

    /// Returns a slot of kSlotSize zero bytes, or nullptr if the pool is exhausted.
    std::uint8_t* alloc();
    /// Wipes and releases a slot. Ignores any other address.
    void free(const void* address);

 private:
    bool map();
    std::uint8_t* take_slot_of(std::size_t page);

    std::mutex slots_lock_;         // guards all members below
    std::uint8_t* base_ = nullptr;  // mapped at first use, and never unmapped
    std::size_t page_size_ = 0;
    std::vector<bool> used_;  // one per slot
    std::array<std::size_t, kPageCount> slots_used_{};
};

/// Returns the arena that all secrets of the process share.
SecretArena& process_secret_arena();

struct MemoryLockFailed {
    DEBUG_NAME(MemoryLockFailed)
};

/// A secret of 32 bytes in locked memory. Move-only. Wipes its memory when it is destroyed.
class LockedSecret {
 public:
    /// Moves a secret into locked memory. Wipes `source`, even on failure.
    static std::expected<LockedSecret, MemoryLockFailed> new_from_mut(
        std::span<std::uint8_t, 32> source, SecretArena& arena = process_secret_arena());

    const Secret32& operator*() const { return *secret_; }
    const Secret32* operator->() const { return secret_.get(); }

 private:
    struct Release {
        SecretArena* arena;
        void operator()(Secret32* secret) const;
    };
    LockedSecret(Secret32* secret, SecretArena& arena) : secret_(secret, Release{&arena}) {}

    std::unique_ptr<Secret32, Release> secret_;
};

}  // namespace quillomar::crypto
