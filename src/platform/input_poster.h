#pragma once

#include <cstdint>

namespace quillomar::platform {

enum class PointerEvent {
    LeftDown,
    LeftUp,
    RightDown,
    RightUp,
    MiddleDown,
    MiddleUp,
    BackDown,
    BackUp,
    ForwardDown,
    ForwardUp,
    Moved,
    LeftDragged,
    RightDragged,
};

/// Bits for the modifier keys that are held during a key event, and the locks that are active.
struct KeyModifier {
    static constexpr std::uint8_t kShift = 1, kControl = 2, kOption = 4, kCommand = 8, kCapsLock = 16,
                                  kNumLock = 32;
};

/// Posts events that programs can't distinguish from those of the local keyboard and mouse. Functions return
/// false if the event couldn't be posted. Thread-safe.
class InputPoster {
 public:
    virtual ~InputPoster() = default;

    /// Returns true if this process can currently post events.
    virtual bool permitted() = 0;
    /// Returns false while the desktop ignores events, for example because a display is changing. Doesn't
    /// block.
    virtual bool ready() { return true; }

    /// `key_code` is a virtual key code. It identifies the key's position on the keyboard, not its letter.
    virtual bool key(std::uint16_t key_code, bool down, std::uint8_t modifiers) = 0;
    /// Types one character, even if the keyboard layout doesn't have it.
    virtual bool text(char32_t character) = 0;
    /// The position is on the whole desktop, in points.
    virtual bool pointer(PointerEvent event, std::int32_t x, std::int32_t y) = 0;
    /// Scrolls by this many pixels. Positive values scroll up and to the right.
    virtual bool wheel(std::int32_t vertical, std::int32_t horizontal) = 0;
};

}  // namespace quillomar::platform
