#pragma once

#include <X11/XKBlib.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "platform/linux/x_connection.h"

namespace quillomar::platform {

/// A key press with modifiers that types one character.
struct XKeystroke {
    KeyCode key;
    unsigned modifiers = 0;
};

/// A snapshot of the keyboard's keys and their meanings.
class XKeymap {
 public:
    static std::optional<XKeymap> read(const XConnection& connection);

    /// Returns the key with this XKB name. "AC01" is the first letter key of the middle row.
    std::optional<KeyCode> key_named(std::string_view name) const;
    /// Returns how to type a symbol with the active layout.
    std::optional<XKeystroke> keystroke_for(KeySym symbol, unsigned layout) const;
    /// Returns true if the key has this symbol, with any modifiers and in any layout.
    bool has_symbol(KeyCode key, KeySym symbol) const;
    /// Returns the keys that no layout uses.
    std::vector<KeyCode> spare_keys() const;

 private:
    struct KeymapDeleter {
        void operator()(XkbDescPtr keys) const { XkbFreeKeyboard(keys, XkbAllComponentsMask, True); }
    };
    explicit XKeymap(XkbDescPtr keys) : keys_(keys) {}
    std::span<const KeySym> symbols_of(int key) const;

    std::unique_ptr<XkbDescRec, KeymapDeleter> keys_;
};

}  // namespace quillomar::platform
