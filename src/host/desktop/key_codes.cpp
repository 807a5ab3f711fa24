#include "host/desktop/key_codes.h"

#include <iterator>

namespace quillomar::host {
namespace {

constexpr std::uint8_t kNone = 255;

// clang-format off
constexpr std::uint16_t kFirstKey = 4;
constexpr std::uint8_t kKeys[] = {
    0, 11, 8, 2, 14, 3, 5, 4, 34, 38, 40, 37, 46,  // A to M
    45, 31, 35, 12, 15, 1, 17, 32, 9, 13, 7, 16, 6,  // N to Z
    18, 19, 20, 21, 23, 22, 26, 28, 25, 29,  // 1 to 9, 0
    36, 53, 51, 48, 49,  // Return, Escape, Backspace, Tab, Space
    27, 24, 33, 30, 42, 42,  // minus, equals, brackets, backslash, and its European counterpart
    41, 39, 50, 43, 47, 44, 57,  // semicolon, quote, grave, comma, period, slash, Caps Lock
    122, 120, 99, 118, 96, 97, 98, 100, 101, 109, 103, 111,  // F1 to F12
    105, 107, 113, 114,  // Print, Scroll Lock, Pause, Insert
    115, 116, 117, 119, 121,  // Home, Page Up, Delete Forward, End, Page Down
    124, 123, 125, 126,  // right, left, down, up
    71, 75, 67, 78, 69, 76,  // keypad: Num Lock, slash, asterisk, minus, plus, Enter
    83, 84, 85, 86, 87, 88, 89, 91, 92, 82, 65,  // keypad: 1 to 9, 0, period
    10, 110, kNone, 81,  // the key next to the left Shift, Menu, Power, keypad equals
};

constexpr std::uint16_t kFirstAdditional = 127;
constexpr std::uint8_t kAdditional[] = {
    74, 72, 73,  // Mute, Volume Up, Volume Down
    kNone, kNone, kNone,
    // Keys that only Brazilian, Japanese and Korean keyboards have:
    95, kNone, 94,  // keypad comma, unused, the key next to the right Shift
    127, 93, 128, 129,  // Hiragana/Katakana, Yen, Henkan, Muhenkan
    kNone, kNone, kNone, kNone,
    104, 102, 130, 131,  // Hangul, Hanja, Katakana, Hiragana
};

constexpr std::uint16_t kFirstModifier = 224;
constexpr std::uint8_t kModifiers[] = {
    59, 56, 58, 55,  // left: Control, Shift, Alt, GUI
    62, 60, 61, 54,  // right
};
// clang-format on

}  // namespace

std::optional<std::uint16_t> key_code_for_usage(std::uint16_t usage) {
    std::uint8_t code = kNone;
    if (usage >= kFirstModifier && usage < kFirstModifier + std::size(kModifiers)) {
        code = kModifiers[usage - kFirstModifier];
    } else if (usage >= kFirstKey && usage < kFirstKey + std::size(kKeys)) {
        code = kKeys[usage - kFirstKey];
    } else if (usage >= kFirstAdditional && usage < kFirstAdditional + std::size(kAdditional)) {
        code = kAdditional[usage - kFirstAdditional];
    }
    return code == kNone ? std::nullopt : std::optional<std::uint16_t>(code);
}

}  // namespace quillomar::host
