#pragma once

#include <mutex>
#include <set>

#include "host/desktop/platform_backend.h"
#include "platform/desktop.h"

namespace quillomar::host {

/// The real desktop of this computer.
class DesktopBackend final : public PlatformBackend {
 public:
    explicit DesktopBackend(platform::Desktop desktop) : desktop_(std::move(desktop)) {}
    ~DesktopBackend() override { release_input(); }

    std::expected<std::vector<DisplayInfo>, CaptureError> list_displays() override;
    std::expected<std::unique_ptr<VideoStream>, CaptureError> start_video(
        const DisplayId& display, const CaptureConfig& config) override;

    std::expected<std::vector<AudioInputInfo>, CaptureError> list_audio_inputs() override;
    std::expected<std::unique_ptr<AudioStream>, CaptureError> start_audio(const AudioDeviceId& device,
                                                                          const AudioConfig& config) override;

    bool ready_for_input() override { return desktop_.input->ready(); }
    Outcome<CaptureError> keyboard(const KeyInjection& event) override;
    bool programs_repeat_keys() const override { return desktop_.wayland; }
    Outcome<CaptureError> mouse(const MouseInjection& event) override;
    std::uint8_t mouse_buttons() override;
    Outcome<CaptureError> move_pointer(std::int32_t x, std::int32_t y) override;
    Outcome<CaptureError> scroll(const ScrollInjection& event) override;
    Outcome<CaptureError> set_input_mode(std::uint8_t) override { return {}; }
    void release_keys() override;
    void release_input() override;

    std::shared_ptr<const platform::PointerPicture> pointer_picture() override {
        return desktop_.pointer->picture();
    }
    BackendCapabilities system_info() override;

 private:
    Outcome<CaptureError> require_input() const;
    // Call both with input_lock_ held.
    Outcome<CaptureError> post_mouse(const MouseInjection& event);
    Outcome<CaptureError> post_wheel(std::int32_t vertical, std::int32_t horizontal);

    const platform::Desktop desktop_;

    std::mutex input_lock_;
    std::set<std::uint16_t> held_keys_;
    MouseInjection last_mouse_;  ///< last buttons and position
    double scroll_remainder_x_ = 0;
    double scroll_remainder_y_ = 0;
};

}  // namespace quillomar::host
