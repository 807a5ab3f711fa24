#include "platform/linux/gnome_input.h"

#include <linux/input-event-codes.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>
#include <array>

namespace quillomar::platform {
namespace {

/// The kernel's codes of the keys, by virtual key code.
constexpr std::array<std::uint16_t, 132> kKeys = [] {
    std::array<std::uint16_t, 132> keys{};
    const auto put = [&](std::size_t first, std::initializer_list<std::uint16_t> codes) {
        std::copy(codes.begin(), codes.end(), keys.begin() + static_cast<std::ptrdiff_t>(first));
    };
    put(0, {KEY_A, KEY_S, KEY_D, KEY_F, KEY_H, KEY_G, KEY_Z, KEY_X, KEY_C, KEY_V, KEY_102ND});
    put(11, {KEY_B, KEY_Q, KEY_W, KEY_E, KEY_R, KEY_Y, KEY_T});
    put(18, {KEY_1, KEY_2, KEY_3, KEY_4, KEY_6, KEY_5, KEY_EQUAL, KEY_9, KEY_7, KEY_MINUS, KEY_8, KEY_0});
    put(30, {KEY_RIGHTBRACE, KEY_O, KEY_U, KEY_LEFTBRACE, KEY_I, KEY_P, KEY_ENTER, KEY_L, KEY_J,
             KEY_APOSTROPHE, KEY_K, KEY_SEMICOLON});
    put(42, {KEY_BACKSLASH, KEY_COMMA, KEY_SLASH, KEY_N, KEY_M, KEY_DOT, KEY_TAB, KEY_SPACE, KEY_GRAVE,
             KEY_BACKSPACE, 0, KEY_ESC});
    put(54, {KEY_RIGHTMETA, KEY_LEFTMETA, KEY_LEFTSHIFT, KEY_CAPSLOCK, KEY_LEFTALT, KEY_LEFTCTRL,
             KEY_RIGHTSHIFT, KEY_RIGHTALT, KEY_RIGHTCTRL});
    put(65, {KEY_KPDOT, 0, KEY_KPASTERISK, 0, KEY_KPPLUS, 0, KEY_NUMLOCK});
    put(72, {KEY_VOLUMEUP, KEY_VOLUMEDOWN, KEY_MUTE, KEY_KPSLASH, KEY_KPENTER, 0, KEY_KPMINUS});
    put(81, {KEY_KPEQUAL, KEY_KP0, KEY_KP1, KEY_KP2, KEY_KP3, KEY_KP4, KEY_KP5, KEY_KP6, KEY_KP7, 0, KEY_KP8,
             KEY_KP9});
    put(93, {KEY_YEN, KEY_RO, KEY_KPCOMMA});
    put(96, {KEY_F5, KEY_F6, KEY_F7, KEY_F3, KEY_F8, KEY_F9, KEY_HANJA, KEY_F11, KEY_HANGEUL, KEY_SYSRQ, 0,
             KEY_SCROLLLOCK, 0, KEY_F10, KEY_COMPOSE});
    put(111, {KEY_F12, 0, KEY_PAUSE, KEY_INSERT, KEY_HOME, KEY_PAGEUP, KEY_DELETE, KEY_F4, KEY_END, KEY_F2,
              KEY_PAGEDOWN, KEY_F1});
    put(123, {KEY_LEFT, KEY_RIGHT, KEY_DOWN, KEY_UP, KEY_KATAKANAHIRAGANA, KEY_HENKAN, KEY_MUHENKAN,
              KEY_KATAKANA, KEY_HIRAGANA});
    return keys;
}();

struct Modifier {
    std::uint8_t flag;  ///< bit of KeyModifier
    std::uint16_t left, right;
};
constexpr Modifier kModifiers[] = {{KeyModifier::kShift, KEY_LEFTSHIFT, KEY_RIGHTSHIFT},
                                   {KeyModifier::kControl, KEY_LEFTCTRL, KEY_RIGHTCTRL},
                                   {KeyModifier::kOption, KEY_LEFTALT, KEY_RIGHTALT},
                                   {KeyModifier::kCommand, KEY_LEFTMETA, KEY_RIGHTMETA}};

bool is_modifier(std::uint16_t key) {
    return key == KEY_CAPSLOCK || key == KEY_NUMLOCK ||
           std::ranges::any_of(kModifiers,
                               [&](const Modifier& each) { return key == each.left || key == each.right; });
}
bool is_keypad_digit(std::uint16_t key) { return key >= KEY_KP7 && key <= KEY_KPDOT; }

}  // namespace

bool GnomeInput::key(std::uint16_t key_code, bool down, std::uint8_t modifiers) {
    const std::uint16_t key = key_code < kKeys.size() ? kKeys[key_code] : 0;
    const auto session = sessions_->newest();
    if (key == 0 || !session) return false;
    // Programs on Wayland repeat held keys themselves.
    if (!down || is_modifier(key) || session->is_pressed(key)) return session->press(key, down);

    const auto set_lock = [&](std::uint16_t lock, bool on) {
        if (session->is_locked(lock) == on) return;
        session->press(lock, true);
        session->press(lock, false);
    };
    set_lock(KEY_CAPSLOCK, modifiers & KeyModifier::kCapsLock);
    if (is_keypad_digit(key)) set_lock(KEY_NUMLOCK, modifiers & KeyModifier::kNumLock);
    // Only the flag is set if the user has pressed the modifier before the remote desktop had the focus.
    std::vector<std::uint16_t> missing;
    for (const auto& [flag, left, right] : kModifiers) {
        if (modifiers & flag && !session->is_pressed(left) && !session->is_pressed(right))
            missing.push_back(left);
    }
    for (const std::uint16_t modifier : missing) session->press(modifier, true);
    const bool pressed = session->press(key, true);
    for (const std::uint16_t modifier : missing) session->press(modifier, false);
    return pressed;
}

bool GnomeInput::text(char32_t character) {
    const std::uint32_t symbol = xkb_utf32_to_keysym(character == '\n' ? '\r' : character);
    const auto session = sessions_->newest();
    return session && session->notify("NotifyKeyboardKeysym", "ub", symbol, 1) &&
           session->notify("NotifyKeyboardKeysym", "ub", symbol, 0);
}

bool GnomeInput::pointer(PointerEvent event, std::int32_t x, std::int32_t y) {
    const auto session = sessions_->newest();
    if (!session || !session->move_pointer(x, y)) return false;
    const auto button = [&](std::int32_t code, int down) {
        return session->notify("NotifyPointerButton", "ib", code, down);
    };
    switch (event) {
        case PointerEvent::LeftDown: return button(BTN_LEFT, 1);
        case PointerEvent::LeftUp: return button(BTN_LEFT, 0);
        case PointerEvent::RightDown: return button(BTN_RIGHT, 1);
        case PointerEvent::RightUp: return button(BTN_RIGHT, 0);
        case PointerEvent::MiddleDown: return button(BTN_MIDDLE, 1);
        case PointerEvent::MiddleUp: return button(BTN_MIDDLE, 0);
        case PointerEvent::BackDown: return button(BTN_SIDE, 1);
        case PointerEvent::BackUp: return button(BTN_SIDE, 0);
        case PointerEvent::ForwardDown: return button(BTN_EXTRA, 1);
        case PointerEvent::ForwardUp: return button(BTN_EXTRA, 0);
        case PointerEvent::Moved:
        case PointerEvent::LeftDragged:
        case PointerEvent::RightDragged: break;
    }
    return true;
}

bool GnomeInput::wheel(std::int32_t vertical, std::int32_t horizontal) {
    // GNOME counts 10 units per click of a mouse wheel, and X programs 50 pixels.
    constexpr double kPixelsPerUnit = 5;
    constexpr std::uint32_t kMouseWheel = 2;
    const auto session = sessions_->newest();
    return session && session->notify("NotifyPointerAxis", "ddu", horizontal / kPixelsPerUnit,
                                      -vertical / kPixelsPerUnit, kMouseWheel);
}

}  // namespace quillomar::platform
