#pragma once

#include <mutex>
#include <optional>

#include "platform/input_poster.h"
#include "platform/linux/x_keyboard.h"

namespace quillomar::platform {

class XInputPoster : public InputPoster {
 public:
    bool permitted() override;
    bool key(std::uint16_t key_code, bool down, std::uint8_t modifiers) override;
    bool text(char32_t character) override;
    bool pointer(PointerEvent event, std::int32_t x, std::int32_t y) override;
    bool wheel(std::int32_t vertical, std::int32_t horizontal) override;

 private:
    /// Converts pixels to clicks of the mouse wheel, because X doesn't support smaller amounts.
    struct Wheel {
        unsigned forward;  ///< mouse button for clicks in positive direction
        unsigned backward;
        std::int32_t remainder = 0;
    };
    struct Devices {
        explicit Devices(XConnection opened) : connection(std::move(opened)), keyboard(connection) {}
        XConnection connection;
        XKeyboard keyboard;
    };

    bool connect();
    void turn(Wheel& wheel, std::int32_t pixels);

    std::mutex devices_lock_;
    std::unique_ptr<Devices> devices_;
    Wheel vertical_{.forward = 4, .backward = 5};
    Wheel horizontal_{.forward = 7, .backward = 6};
};

}  // namespace quillomar::platform
