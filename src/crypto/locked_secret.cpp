#include "crypto/locked_secret.h"

#include <sys/mman.h>
#include <unistd.h>

#include <new>

#include "base/make_leaked.h"
#include "base/result.h"

namespace quillomar::crypto {

static_assert(sizeof(Secret32) <= SecretArena::kSlotSize);

bool SecretArena::map() {
    if (base_) return true;
    long page_size = sysconf(_SC_PAGESIZE);
    if (page_size < static_cast<long>(kSlotSize)) return false;
    page_size_ = static_cast<std::size_t>(page_size);
    void* memory =
        mmap(nullptr, kPageCount * page_size_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) return false;
    base_ = static_cast<std::uint8_t*>(memory);
    used_.assign(kPageCount * page_size_ / kSlotSize, false);
    return true;
}

std::uint8_t* SecretArena::take_slot_of(std::size_t page) {
    const std::size_t slots = page_size_ / kSlotSize;
    for (std::size_t slot = page * slots; slot < (page + 1) * slots; ++slot) {
        if (used_[slot]) continue;
        used_[slot] = true;
        ++slots_used_[page];
        return base_ + slot * kSlotSize;
    }
    return nullptr;
}

std::uint8_t* SecretArena::alloc() {
    std::lock_guard lock(slots_lock_);
    if (!map()) return nullptr;
    for (std::size_t page = 0; page < kPageCount; ++page) {
        if (slots_used_[page] == 0) continue;
        if (std::uint8_t* slot = take_slot_of(page)) return slot;
    }
    for (std::size_t page = 0; page < kPageCount; ++page) {
        if (slots_used_[page] > 0) continue;
        if (mlock(base_ + page * page_size_, page_size_) != 0) return nullptr;
        return take_slot_of(page);
    }
    return nullptr;
}

void SecretArena::free(const void* address) {
    std::lock_guard lock(slots_lock_);
    const std::size_t offset =
        reinterpret_cast<std::uintptr_t>(address) - reinterpret_cast<std::uintptr_t>(base_);
    const std::size_t slot = offset / kSlotSize;
    if (offset % kSlotSize != 0 || slot >= used_.size() || !used_[slot]) return;

    sodium_memzero(base_ + offset, kSlotSize);
    used_[slot] = false;
    const std::size_t page = offset / page_size_;
    if (--slots_used_[page] == 0) munlock(base_ + page * page_size_, page_size_);
}

SecretArena& process_secret_arena() {
    static auto& arena = base::make_leaked<SecretArena>();  // outlives the secrets of static objects
    return arena;
}

std::expected<LockedSecret, MemoryLockFailed> LockedSecret::new_from_mut(std::span<std::uint8_t, 32> source,
                                                                         SecretArena& arena) {
    std::uint8_t* slot = arena.alloc();
    Secret32* secret = slot ? new (slot) Secret32(source) : nullptr;
    sodium_memzero(source.data(), source.size());
    if (!secret) return fail(MemoryLockFailed{});
    return LockedSecret(secret, arena);
}

void LockedSecret::Release::operator()(Secret32* secret) const {
    secret->~Secret32();
    arena->free(secret);
}

}  // namespace quillomar::crypto
