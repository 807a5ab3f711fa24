#pragma once

#include <mutex>

#include "host/desktop/platform_backend.h"

namespace quillomar::host {

/// A desktop that exists only in memory. It produces synthetic frames and silence, and records the injected
/// input. The daemon uses it unless the real desktop is requested.
class MockBackend : public PlatformBackend {
 public:
    static constexpr std::string_view kAudioInput = "mock-audio-0";

    struct State {
        std::vector<DisplayInfo> displays;
        std::vector<AudioInputInfo> audio_inputs;
        std::vector<CaptureResource> granted;

        // The injected events, in order.
        std::vector<KeyInjection> keys = {};
        std::vector<MouseInjection> mouse = {};
        std::vector<TouchInjection> touches = {};
        std::vector<ScrollInjection> scrolls = {};
        std::vector<PenInjection> pens = {};
        std::uint8_t input_mode = 0;
    };

    /// Has two displays, one audio input and all permissions.
    MockBackend();
    explicit MockBackend(State state) : state_(std::move(state)) {}

    /// Returns a copy of the current state.
    State state() const;

    std::expected<std::vector<DisplayInfo>, CaptureError> list_displays() override;
    std::expected<std::unique_ptr<VideoStream>, CaptureError> start_video(
        const DisplayId& display, const CaptureConfig& config) override;
    std::expected<std::vector<AudioInputInfo>, CaptureError> list_audio_inputs() override;
    std::expected<std::unique_ptr<AudioStream>, CaptureError> start_audio(const AudioDeviceId& device,
                                                                          const AudioConfig& config) override;
    Outcome<CaptureError> keyboard(const KeyInjection& event) override;
    Outcome<CaptureError> mouse(const MouseInjection& event) override;
    Outcome<CaptureError> scroll(const ScrollInjection& event) override;
    Outcome<CaptureError> touch(const TouchInjection& event) override;
    Outcome<CaptureError> pen(const PenInjection& event) override;
    Outcome<CaptureError> set_input_mode(std::uint8_t mode) override;
    BackendCapabilities system_info() override;

 private:
    Outcome<CaptureError> require(CaptureResource resource) const;
    template <typename Event>
    Outcome<CaptureError> record(std::vector<Event> State::* log, const Event& event);

    mutable std::mutex state_lock_;
    State state_;
};

}  // namespace quillomar::host
