#include "app/core/session/keyboard_codes.h"

#include <iterator>

namespace quillomar::app {
namespace {

constexpr int kKeyboardPage = 0x70000;

constexpr std::uint8_t kUsages[] = {  // indexed by the Linux kernel's key codes; 0 for unsupported keys
    0,  41,  30,  31,  32,  33,  34,  35, 36,  37,  38,  39,  45,  46,  42,  43,   //
    20, 26,  8,   21,  23,  28,  24,  12, 18,  19,  47,  48,  40,  224, 4,   22,   //
    7,  9,   10,  11,  13,  14,  15,  51, 52,  53,  225, 49,  29,  27,  6,   25,   //
    5,  17,  16,  54,  55,  56,  229, 85, 226, 44,  57,  58,  59,  60,  61,  62,   //
    63, 64,  65,  66,  67,  83,  71,  95, 96,  97,  86,  92,  93,  94,  87,  89,   //
    90, 91,  98,  99,  0,   148, 100, 68, 69,  135, 146, 147, 138, 136, 139, 140,  //
    88, 228, 84,  70,  230, 0,   74,  82, 75,  80,  79,  77,  81,  78,  73,  76,   //
    0,  127, 129, 128, 102, 103, 0,   72, 0,   133, 144, 145, 137, 227, 231, 101};

/// The bits of the modifier keys in the order of their USB usages: first the left keys, then the right ones.
constexpr int kFirstModifier = kKeyboardPage | 224, kModifiers = 8;
constexpr int kModifierBits[] = {2, 1, 4, 8};

int modifier_bit(int usage) {
    const int place = usage - kFirstModifier;
    return place >= 0 && place < kModifiers ? kModifierBits[place % 4] : 0;
}

}  // namespace

int hid_usage(std::uint32_t kernel_code) {
    if (kernel_code >= std::size(kUsages) || kUsages[kernel_code] == 0) return 0;
    return kKeyboardPage | kUsages[kernel_code];
}

int remote_modifier_mask(std::uint32_t x11_state, int usage, bool down) {
    constexpr struct {
        std::uint32_t x11;
        int bit;
    } kStates[] = {{1, 1}, {4, 2}, {8, 4}, {64, 8}, {2, 16}, {16, 32}};
    int mask = 0;
    for (const auto& state : kStates) {
        if (x11_state & state.x11) mask |= state.bit;
    }
    const int own = modifier_bit(usage);
    return down ? mask | own : mask & ~own;
}

}  // namespace quillomar::app
