#pragma once

#include <X11/XKBlib.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "platform/linux/x_connection.h"

namespace quillomar::platform {

/// One press of a key with certain modifiers.
struct XStroke {
    KeyCode key;
    unsigned modifiers = 0;
};

/// What the keys of the keyboard are and mean, as the server had it when it was read.
class XKeymap {
 public:
    static std::optional<XKeymap> read(const XConnection& connection);

    /// The key at a place that XKB names, such as "AC01" for the first of the middle row.
    std::optional<KeyCode> key_at(std::string_view place) const;
    /// How to type a symbol with the layout that is chosen.
    std::optional<XStroke> stroke_for(KeySym symbol, unsigned layout) const;
    /// Keys that no layout uses.
    std::vector<KeyCode> spare_keys() const;

 private:
    struct Freed {
        void operator()(XkbDescPtr keys) const { XkbFreeKeyboard(keys, XkbAllComponentsMask, True); }
    };
    explicit XKeymap(XkbDescPtr keys) : keys_(keys) {}

    std::unique_ptr<XkbDescRec, Freed> keys_;
};

}  // namespace quillomar::platform
