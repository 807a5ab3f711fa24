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
    Moved,
    LeftDragged,
    RightDragged,
};

/// The modifiers that a key event says are held, and the locks that it says are on.
struct KeyModifier {
    static constexpr std::uint8_t kShift = 1, kControl = 2, kOption = 4, kCommand = 8, kCapsLock = 16,
                                  kNumLock = 32;
};

/// Posts events that programs take for those of the person's own keyboard and mouse. An operation answers
/// false when the event couldn't be posted.
class InputPoster {
 public:
    virtual ~InputPoster() = default;

    /// Whether this process may post events now.
    virtual bool permitted() = 0;

    /// `key_code` is a virtual key code, which stands for a place on the keyboard and not for a letter.
    virtual bool key(std::uint16_t key_code, bool down, std::uint8_t modifiers) = 0;
    /// Types one character, whether the keyboard has it or not.
    virtual bool text(char32_t character) = 0;
    /// Positions are points of the whole desktop.
    virtual bool pointer(PointerEvent event, std::int32_t x, std::int32_t y) = 0;
    /// Amounts are pixels; positive ones turn up and to the right.
    virtual bool wheel(std::int32_t vertical, std::int32_t horizontal) = 0;
};

}  // namespace quillomar::platform
