#pragma once

#include <bitset>
#include <vector>

#include "base/clock.h"
#include "platform/linux/x_keymap.h"

namespace quillomar::platform {

/// Types on the X server's keyboard. Must be destroyed before its connection. Not thread-safe.
class XKeyboard {
 public:
    explicit XKeyboard(XConnection& connection);
    ~XKeyboard();
    XKeyboard(const XKeyboard&) = delete;
    XKeyboard& operator=(const XKeyboard&) = delete;

    /// Presses or releases a key. The parameters are the same as in InputPoster::key().
    bool key(std::uint16_t key_code, bool down, std::uint8_t modifiers);
    bool type(char32_t character);

 private:
    /// A temporary place for a character that isn't on the keyboard. Each key that no layout uses provides
    /// two places: with and without Shift.
    struct TemporaryKey {
        XKeystroke keystroke;
        KeySym symbol = NoSymbol;
        Instant last_used = {};
    };

    const XKeymap* keymap();
    XkbStateRec state();
    std::optional<XKeystroke> keystroke_for(KeySym symbol);
    std::optional<XKeystroke> assign_temporary_key(const XKeymap& keys, KeySym symbol);
    void remap_key(KeyCode key);

    /// Presses a key. During the key press, the `affected` modifiers are locked if they are in `pressed`, and
    /// unlocked otherwise.
    void press(KeyCode key, unsigned pressed, unsigned affected);
    void release(KeyCode key);

    XConnection& connection_;
    int keymap_events_ = 0;
    unsigned number_lock_ = 0;
    std::optional<XKeymap> keymap_;
    std::bitset<256> down_;
    std::vector<TemporaryKey> temporary_keys_;  ///< least recently used first
};

}  // namespace quillomar::platform
