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

/// A small pool of memory that is never written to swap. A page is locked only while it holds secrets,
/// because a process may lock little.
class SecretArena {
 public:
    static constexpr std::size_t kPageCount = 2;
    static constexpr std::size_t kSlotSize = 64;

    /// A slot of kSlotSize zero bytes, or nullptr when there is none to be had.
    std::uint8_t* alloc();
    /// Wipes a slot and takes it back. Any other address is ignored.
    void free(const void* address);

 private:
    bool map();
    std::uint8_t* take_slot_of(std::size_t page);

    std::mutex slots_lock_;         // guards all of the below
    std::uint8_t* base_ = nullptr;  // mapped at first use, for the life of the process
    std::size_t page_size_ = 0;
    std::vector<bool> used_;  // by slot
    std::array<std::size_t, kPageCount> slots_used_{};
};

/// The one that all secrets of the process share.
SecretArena& process_secret_arena();

struct MemoryLockFailed {
    DEBUG_NAME(MemoryLockFailed)
};

/// A secret of 32 bytes in locked memory, with one owner. Wiped when released.
class LockedSecret {
 public:
    /// Moves a secret into locked memory. The source is wiped in any case.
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
