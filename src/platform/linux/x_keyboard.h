#pragma once

#include <bitset>
#include <vector>

#include "base/clock.h"
#include "platform/linux/x_keymap.h"

namespace quillomar::platform {

/// Types on the X server's keyboard. Must not outlive its connection.
class XKeyboard {
 public:
    explicit XKeyboard(XConnection& connection);
    ~XKeyboard();
    XKeyboard(const XKeyboard&) = delete;
    XKeyboard& operator=(const XKeyboard&) = delete;

    /// The key code and the modifiers are those of InputPoster::key().
    bool key(std::uint16_t key_code, bool down, std::uint8_t modifiers);
    bool type(char32_t character);

 private:
    /// One of the two places, with Shift and without, on a key that no layout uses. It types a character that
    /// no other key has, for the time being.
    struct Borrowed {
        XStroke stroke;
        KeySym symbol = NoSymbol;
        Instant last_used = {};
    };

    const XKeymap* keymap();
    XkbStateRec state();
    std::optional<XStroke> stroke_for(KeySym symbol);
    std::optional<XStroke> borrow(const XKeymap& keys, KeySym symbol);
    void give_meanings(KeyCode key);

    /// Presses a key while, of the `affected` modifiers, only the `wanted` ones are locked.
    void press(KeyCode key, unsigned wanted, unsigned affected);
    void release(KeyCode key);

    XConnection& connection_;
    int keymap_events_ = 0;
    unsigned number_lock_ = 0;
    std::optional<XKeymap> keymap_;
    std::bitset<256> down_;
    std::vector<Borrowed> borrowed_;  ///< in the order of their last use
};

}  // namespace quillomar::platform
