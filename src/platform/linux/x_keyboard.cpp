#include "platform/linux/x_keyboard.h"

#include <X11/extensions/XInput2.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>

#include <algorithm>
#include <array>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include "platform/input_poster.h"

namespace quillomar::platform {
namespace {

/// Time until a key may get another meaning after it was pressed. Programs look up its meaning with a delay.
constexpr Duration kRemapDelay = 250ms;

/// The XKB names of the keys, by virtual key code. Codes above 126 are our own, for Japanese keys.
constexpr std::array<std::string_view, 132> kKeyNames = [] {
    std::array<std::string_view, 132> key_names;
    const auto put = [&](std::size_t first, std::initializer_list<std::string_view> names) {
        std::copy(names.begin(), names.end(), key_names.begin() + static_cast<std::ptrdiff_t>(first));
    };
    put(0, {"AC01", "AC02", "AC03", "AC04", "AC06", "AC05", "AB01", "AB02", "AB03", "AB04", "LSGT"});
    put(11, {"AB05", "AD01", "AD02", "AD03", "AD04", "AD06", "AD05"});
    put(18, {"AE01", "AE02", "AE03", "AE04", "AE06", "AE05", "AE12", "AE09", "AE07", "AE11", "AE08", "AE10"});
    put(30, {"AD12", "AD09", "AD07", "AD11", "AD08", "AD10", "RTRN", "AC09", "AC07", "AC11", "AC08", "AC10"});
    put(42, {"BKSL", "AB08", "AB10", "AB06", "AB07", "AB09", "TAB", "SPCE", "TLDE", "BKSP", "", "ESC"});
    put(54, {"RWIN", "LWIN", "LFSH", "CAPS", "LALT", "LCTL", "RTSH", "RALT", "RCTL"});
    put(65, {"KPDL", "", "KPMU", "", "KPAD", "", "NMLK"});
    put(72, {"VOL+", "VOL-", "MUTE", "KPDV", "KPEN", "", "KPSU"});
    put(81, {"KPEQ", "KP0", "KP1", "KP2", "KP3", "KP4", "KP5", "KP6", "KP7", "", "KP8", "KP9"});
    put(93, {"AE13", "AB11", "I129"});
    put(96, {"FK05", "FK06", "FK07", "FK03", "FK08", "FK09", "HJCV", "FK11", "HNGL", "PRSC", "", "SCLK", "",
             "FK10", "COMP"});
    put(111, {"FK12", "", "PAUS", "INS", "HOME", "PGUP", "DELE", "FK04", "END", "FK02", "PGDN", "FK01"});
    put(123, {"LEFT", "RGHT", "DOWN", "UP", "HKTG", "HENK", "MUHE", "KATA", "HIRA"});
    return key_names;
}();

constexpr std::uint16_t kNumLockKey = 71;
bool is_modifier(std::uint16_t key_code) {
    return (key_code >= 54 && key_code <= 62) || key_code == kNumLockKey;
}
bool is_keypad_digit(std::uint16_t key_code) { return key_code == 65 || (key_code >= 82 && key_code <= 92); }

KeySym symbol_of(char32_t character) {
    if (character == '\n') return XK_Return;
    if (character < 0x20) return 0xFF00 | character;
    if (character == 0x7F) return XK_Delete;
    return character <= 0xFF ? character : 0x01000000 | character;
}

/// The names of a keyboard layout's components, such as "pc+de+inet(evdev)" for the symbols.
struct LayoutNames {
    std::string keycodes, types, compat, symbols;
    bool operator==(const LayoutNames&) const = default;
};

LayoutNames layout_of(const XConnection& connection, unsigned keyboard) {
    XkbDescPtr keys = XkbAllocKeyboard();
    if (!keys) return {};
    keys->device_spec = static_cast<unsigned short>(keyboard);
    LayoutNames layout;
    if (XkbGetNames(connection.get(), XkbComponentNamesMask, keys) == Success) {
        const auto text = [&](Atom atom) {
            char* name = atom == None ? nullptr : XGetAtomName(connection.get(), atom);
            std::string copy(name ? name : "");
            if (name) XFree(name);
            return copy;
        };
        layout = {text(keys->names->keycodes), text(keys->names->types), text(keys->names->compat),
                  text(keys->names->symbols)};
    }
    XkbFreeKeyboard(keys, XkbAllComponentsMask, True);
    return layout;
}

void set_layout(const XConnection& connection, unsigned keyboard, LayoutNames layout) {
    if (layout.symbols.empty() || layout == layout_of(connection, keyboard)) return;
    XkbComponentNamesRec names{.keymap = nullptr,
                               .keycodes = layout.keycodes.data(),
                               .types = layout.types.data(),
                               .compat = layout.compat.data(),
                               .symbols = layout.symbols.data(),
                               .geometry = nullptr};
    XkbDescPtr loaded = XkbGetKeyboardByName(connection.get(), keyboard, &names, XkbGBN_AllComponentsMask,
                                             XkbGBN_AllComponentsMask & ~XkbGBN_GeometryMask, True);
    if (loaded) XkbFreeKeyboard(loaded, XkbAllComponentsMask, True);
}

/// Prepares the keyboard that the server simulates for XTEST. The local keyboards aren't affected.
///
/// It gets the layout of the local keyboards, unless these differ from each other. Without a desktop
/// environment, only the local ones have the layout that is configured for the computer.
///
/// Automatic key repeat is disabled. The controller sends the repetitions, and a delayed release would
/// otherwise type many extra characters.
void prepare_simulated_keyboard(const XConnection& connection) {
    int count = 0;
    XIDeviceInfo* devices = XIQueryDevice(connection.get(), XIAllDevices, &count);
    std::optional<unsigned> simulated;
    std::vector<LayoutNames> local_layouts;
    for (const XIDeviceInfo& device : std::span(devices, static_cast<std::size_t>(count))) {
        if (device.use != XISlaveKeyboard) continue;
        const auto id = static_cast<unsigned>(device.deviceid);
        if (std::string_view(device.name).ends_with("XTEST keyboard")) {
            simulated = id;
        } else {
            local_layouts.push_back(layout_of(connection, id));
        }
    }
    if (devices) XIFreeDeviceInfo(devices);
    if (!simulated) return;
    const bool differ = std::ranges::adjacent_find(local_layouts, std::not_equal_to()) != local_layouts.end();
    if (!local_layouts.empty() && !differ) set_layout(connection, *simulated, local_layouts.front());
    XkbChangeEnabledControls(connection.get(), *simulated, XkbRepeatKeysMask, 0);
}

}  // namespace

XKeyboard::XKeyboard(XConnection& connection) : connection_(connection) {
    int opcode = 0, errors = 0, major = XkbMajorVersion, minor = XkbMinorVersion;
    XkbQueryExtension(connection.get(), &opcode, &keymap_events_, &errors, &major, &minor);
    XkbSelectEvents(connection.get(), XkbUseCoreKbd, XkbMapNotifyMask | XkbNewKeyboardNotifyMask,
                    XkbMapNotifyMask | XkbNewKeyboardNotifyMask);
    number_lock_ = XkbKeysymToModifiers(connection.get(), XK_Num_Lock);
    prepare_simulated_keyboard(connection);
}

XKeyboard::~XKeyboard() {
    if (temporary_keys_.empty()) return;
    std::this_thread::sleep_until(temporary_keys_.back().last_used + kRemapDelay);
    (void)keymap();  // otherwise keys of a new layout could lose their meaning
    for (TemporaryKey& place : temporary_keys_) {
        if (std::exchange(place.symbol, NoSymbol) != NoSymbol) remap_key(place.keystroke.key);
    }
    connection_.sync();
}

bool XKeyboard::key(std::uint16_t key_code, bool down, std::uint8_t modifiers) {
    const XKeymap* keys = keymap();
    if (!keys || key_code >= kKeyNames.size() || kKeyNames[key_code].empty()) return false;
    const auto key = keys->key_named(kKeyNames[key_code]);
    const auto types_other_character = [&](const TemporaryKey& place) {
        return place.keystroke.key == *key && place.symbol != NoSymbol;
    };
    if (!key || (down && std::ranges::any_of(temporary_keys_, types_other_character))) return false;

    if (!down) {
        release(*key);
    } else if (is_modifier(key_code)) {
        press(*key, 0, 0);
    } else {
        const bool alt_graph = state().base_mods & Mod5Mask;  // the layout uses the held Option key as AltGr
        unsigned pressed = 0, affected = LockMask;
        if (modifiers & KeyModifier::kShift) pressed |= ShiftMask;
        if (modifiers & KeyModifier::kControl) pressed |= ControlMask;
        if (modifiers & KeyModifier::kOption && !alt_graph) pressed |= Mod1Mask;
        if (modifiers & KeyModifier::kCommand) pressed |= Mod4Mask;
        if (modifiers & KeyModifier::kCapsLock) pressed |= LockMask;
        if (is_keypad_digit(key_code)) {
            affected |= number_lock_;
            if (modifiers & KeyModifier::kNumLock) pressed |= number_lock_;
        }
        press(*key, pressed, pressed | affected);
    }
    return connection_.sync();
}

bool XKeyboard::type(char32_t character) {
    const auto keystroke = keystroke_for(symbol_of(character));
    if (!keystroke) return false;
    press(keystroke->key, keystroke->modifiers, 0xFF & ~number_lock_);
    release(keystroke->key);
    return connection_.sync();
}

void XKeyboard::press(KeyCode key, unsigned pressed, unsigned affected) {
    const XkbStateRec now = state();
    const unsigned locked = (now.locked_mods & ~affected) | (pressed & ~now.base_mods);
    const auto lock = [&](unsigned modifiers) {
        if (locked != now.locked_mods) XkbLockModifiers(connection_.get(), XkbUseCoreKbd, 0xFF, modifiers);
    };
    if (down_[key]) release(key);
    lock(locked);
    XTestFakeKeyEvent(connection_.get(), key, True, CurrentTime);
    lock(now.locked_mods);
    down_[key] = true;
}

void XKeyboard::release(KeyCode key) {
    XTestFakeKeyEvent(connection_.get(), key, False, CurrentTime);
    down_[key] = false;
}

const XKeymap* XKeyboard::keymap() {
    while (XPending(connection_.get()) > 0) {
        XEvent event;
        XNextEvent(connection_.get(), &event);
        if (event.type == keymap_events_) keymap_.reset();
    }
    if (keymap_) return &*keymap_;
    keymap_ = XKeymap::read(connection_);
    if (!keymap_) return nullptr;
    // If another program has loaded a new layout, the layout may use the keys, and they are no longer ours.
    const auto is_lost = [&](const TemporaryKey& place) {
        return place.symbol != NoSymbol && !keymap_->has_symbol(place.keystroke.key, place.symbol);
    };
    if (std::ranges::any_of(temporary_keys_, is_lost)) temporary_keys_.clear();
    return &*keymap_;
}

XkbStateRec XKeyboard::state() {
    XkbStateRec state{};
    XkbGetState(connection_.get(), XkbUseCoreKbd, &state);
    return state;
}

std::optional<XKeystroke> XKeyboard::keystroke_for(KeySym symbol) {
    const XKeymap* keys = keymap();
    if (!keys) return std::nullopt;
    const auto keystroke = keys->keystroke_for(symbol, state().group);
    const auto borrowed = std::ranges::find(temporary_keys_, symbol, &TemporaryKey::symbol);
    if (keystroke && borrowed != temporary_keys_.end()) {
        borrowed->last_used = base::monotonic_now();
        std::rotate(borrowed, borrowed + 1, temporary_keys_.end());
    }
    return keystroke ? keystroke : assign_temporary_key(*keys, symbol);
}

std::optional<XKeystroke> XKeyboard::assign_temporary_key(const XKeymap& keys, KeySym symbol) {
    if (temporary_keys_.empty()) {
        for (const unsigned modifiers : {0, ShiftMask}) {
            for (const KeyCode key : keys.spare_keys()) {
                temporary_keys_.push_back({.keystroke = {.key = key, .modifiers = modifiers}});
            }
        }
        if (temporary_keys_.empty()) return std::nullopt;
    }
    TemporaryKey place = temporary_keys_.front();
    std::this_thread::sleep_until(place.last_used + kRemapDelay);
    place.symbol = symbol;
    place.last_used = base::monotonic_now();
    temporary_keys_.erase(temporary_keys_.begin());
    temporary_keys_.push_back(place);
    remap_key(place.keystroke.key);
    return place.keystroke;
}

void XKeyboard::remap_key(KeyCode key) {
    KeySym symbols[] = {NoSymbol, NoSymbol};
    for (const TemporaryKey& place : temporary_keys_) {
        if (place.keystroke.key == key) symbols[place.keystroke.modifiers ? 1 : 0] = place.symbol;
    }
    // Otherwise the server would add the letter in the other case.
    if (symbols[1] == NoSymbol) symbols[1] = symbols[0];
    XChangeKeyboardMapping(connection_.get(), key, 2, symbols, 1);
}

}  // namespace quillomar::platform
