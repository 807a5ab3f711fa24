#pragma once

#include "platform/input_poster.h"
#include "platform/linux/gnome_desktop.h"

namespace quillomar::platform {

/// Simulates the keyboard and the mouse while a display is being captured.
class GnomeInput : public InputPoster {
 public:
    explicit GnomeInput(std::shared_ptr<GnomeSessions> sessions) : sessions_(std::move(sessions)) {}

    bool permitted() override { return sessions_->newest() || GnomeSession::available(); }
    bool ready() override {
        const auto session = sessions_->newest();
        return session && session->accepts_input();
    }
    bool key(std::uint16_t key_code, bool down, std::uint8_t modifiers) override;
    /// GNOME ignores characters that the keyboard layout doesn't have.
    bool text(char32_t character) override;
    bool pointer(PointerEvent event, std::int32_t x, std::int32_t y) override;
    bool wheel(std::int32_t vertical, std::int32_t horizontal) override;

 private:
    const std::shared_ptr<GnomeSessions> sessions_;
};

}  // namespace quillomar::platform
