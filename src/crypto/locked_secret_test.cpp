#include "crypto/locked_secret.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>

#include "crypto/secret_buffer.h"

namespace quillomar::crypto {
namespace {

std::expected<LockedSecret, MemoryLockFailed> lock_up(std::uint8_t fill, SecretArena& arena) {
    std::array<std::uint8_t, 32> source;
    source.fill(fill);
    auto secret = LockedSecret::new_from_mut(source, arena);
    EXPECT_EQ(source, (std::array<std::uint8_t, 32>{})) << "the source must be wiped, with or without a slot";
    return secret;
}

template <typename T>
concept Printable = requires(base::DebugWriter writer, const T& value) { base::write_debug(writer, value); };
static_assert(Printable<Bytes> && !Printable<SecretBuffer>);

TEST(LockedSecret, MovesInAndIsWipedWhenReleased) {
    SecretArena arena;
    const std::uint8_t* place = nullptr;
    {
        LockedSecret secret = lock_up(7, arena).value();
        LockedSecret moved = std::move(secret);
        place = moved->data();
        EXPECT_EQ(std::count(place, place + 32, 7), 32);
    }
    EXPECT_EQ(std::count(place, place + 32, 0), 32);
    EXPECT_EQ(lock_up(8, arena).value()->data(), place) << "the slot is free again";
}

TEST(LockedSecret, FailsWhenEverySlotIsTaken) {
    SecretArena arena;
    const std::size_t capacity = SecretArena::kPageCount * sysconf(_SC_PAGESIZE) / SecretArena::kSlotSize;
    std::vector<LockedSecret> secrets;
    for (std::size_t i = 0; i < capacity; ++i) secrets.push_back(lock_up(1, arena).value());
    EXPECT_EQ(base::debug(lock_up(1, arena).error()), "MemoryLockFailed");
    secrets.pop_back();
    EXPECT_TRUE(lock_up(1, arena));
}

TEST(SecretArena, IgnoresAddressesThatAreNotItsSlots) {
    SecretArena arena;
    arena.free(&arena);  // NOLINT(clang-analyzer-unix.Malloc): not the free() of C
    std::uint8_t* slot = arena.alloc();
    slot[1] = 5;
    arena.free(slot + 1);
    arena.free(slot + SecretArena::kSlotSize);
    arena.free(slot - SecretArena::kSlotSize);
    arena.free(nullptr);
    EXPECT_EQ(slot[1], 5);
    EXPECT_NE(arena.alloc(), slot);
}

}  // namespace
}  // namespace quillomar::crypto
