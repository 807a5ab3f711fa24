#include "app/core/session/keyboard_codes.h"

#include <gtest/gtest.h>
#include <linux/input-event-codes.h>

namespace quillomar::app {
namespace {

TEST(KeyboardCodes, MapsKeysByTheirPosition) {
    const struct {
        std::uint32_t kernel;
        int usage;
    } keys[] = {{KEY_A, 0x70004},
                {KEY_Z, 0x7001D},
                {KEY_0, 0x70027},
                {KEY_ENTER, 0x70028},
                {KEY_ESC, 0x70029},
                {KEY_102ND, 0x70064},
                {KEY_F12, 0x70045},
                {KEY_SYSRQ, 0x70046},
                {KEY_INSERT, 0x70049},
                {KEY_DELETE, 0x7004C},
                {KEY_UP, 0x70052},
                {KEY_LEFT, 0x70050},
                {KEY_NUMLOCK, 0x70053},
                {KEY_KPENTER, 0x70058},
                {KEY_KP0, 0x70062},
                {KEY_COMPOSE, 0x70065},
                {KEY_LEFTCTRL, 0x700E0},
                {KEY_LEFTSHIFT, 0x700E1},
                {KEY_RIGHTALT, 0x700E6},
                {KEY_RIGHTMETA, 0x700E7},
                {KEY_RESERVED, 0},
                {KEY_BRIGHTNESSDOWN, 0},
                {100'000, 0}};
    for (const auto& key : keys) EXPECT_EQ(hid_usage(key.kernel), key.usage) << key.kernel;
}

TEST(KeyboardCodes, ModifiersIncludeTheKeyItself) {
    constexpr int kA = 0x70004, kLeftShift = 0x700E1, kRightAlt = 0x700E6;
    const struct {
        std::uint32_t x11_state;
        int usage;
        bool down;
        int mask;
    } cases[] = {
        {0, kA, true, 0},         {1, kA, true, 1},          {4, kA, true, 2},
        {8, kA, true, 4},         {64, kA, true, 8},         {2 | 16, kA, true, 16 | 32},
        {0, kLeftShift, true, 1}, {1, kLeftShift, false, 0}, {4, kRightAlt, true, 2 | 4},
        {32 | 256, kA, false, 0},
    };
    for (const auto& one : cases)
        EXPECT_EQ(remote_modifier_mask(one.x11_state, one.usage, one.down), one.mask) << one.x11_state;
}

}  // namespace
}  // namespace quillomar::app
