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
    /// A key without a meaning of its own that types a character for the time being.
    struct Borrowed {
        KeyCode key;
        KeySym symbol;
        Instant last_used;
    };

    const XKeymap* keymap();
    XkbStateRec state();
    std::optional<XStroke> stroke_for(KeySym symbol);
    std::optional<KeyCode> borrow_key(const XKeymap& keys, KeySym symbol);
    void give_meaning(KeyCode key, KeySym symbol);

    /// Presses a key while, of the `affected` modifiers, only the `wanted` ones are locked.
    void press(KeyCode key, unsigned wanted, unsigned affected);
    void release(KeyCode key);

    XConnection& connection_;
    int keymap_events_ = 0;
    unsigned number_lock_ = 0;
    std::optional<XKeymap> keymap_;
    std::bitset<256> down_;
    std::vector<Borrowed> borrowed_;  ///< the one used last comes last
};

}  // namespace quillomar::platform
