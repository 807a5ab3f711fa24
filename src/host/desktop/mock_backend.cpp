#include "host/desktop/mock_backend.h"

#include <algorithm>
#include <thread>

#include "base/clock.h"

namespace quillomar::host {
namespace {

using namespace platform::capture_error;

constexpr std::uint64_t kFrameIntervalUs = 33'333;

class MockCaptureStream : public VideoStream {
 public:
    explicit MockCaptureStream(const CaptureConfig& config) : config_(config) {}

    std::expected<CapturedFrame, CaptureError> next_frame() override {
        ++frame_seq_;
        const std::size_t bytes_per_pixel = config_.format == PixelFormat::Bgra8 ? 4 : 2;
        CapturedFrame frame;
        frame.pixels =
            std::make_shared<const Bytes>(std::size_t{config_.width} * config_.height * bytes_per_pixel,
                                          static_cast<std::uint8_t>(frame_seq_));
        frame.width = config_.width;
        frame.height = config_.height;
        frame.format = config_.format;
        frame.captured_at_us = frame_seq_ * kFrameIntervalUs;
        if (config_.include_cursor) frame.cursor_position = {100, 100};
        ++stats_.frames_delivered;
        stats_.last_capture_latency_us = 1000;
        return frame;
    }

    Outcome<CaptureError> set_frame_rate(std::uint32_t fps) override {
        config_.frame_rate = fps;
        return {};
    }
    Outcome<CaptureError> set_resolution(std::uint32_t width, std::uint32_t height) override {
        config_.width = width;
        config_.height = height;
        return {};
    }
    CaptureStats stats() const override { return stats_; }

 private:
    CaptureConfig config_;
    std::uint64_t frame_seq_ = 0;
    CaptureStats stats_;
};

class MockAudioStream : public AudioStream {
 public:
    explicit MockAudioStream(const AudioConfig& config) : config_(config) {}

    std::expected<AudioChunk, CaptureError> next_chunk() override {
        const std::size_t count = std::size_t{config_.buffer_samples} * config_.channels;
        std::this_thread::sleep_until(due_);
        due_ = std::max(due_, base::monotonic_now()) +
               Duration(1s) * config_.buffer_samples / config_.sample_rate;
        AudioChunk chunk;
        if (config_.format == AudioSampleFormat::I16) {
            chunk.samples = std::vector<std::int16_t>(count);
        } else {
            chunk.samples = std::vector<float>(count);
        }
        chunk.captured_at_us = ++chunk_seq_ * 1000;
        chunk.sample_rate = config_.sample_rate;
        chunk.channels = config_.channels;
        return chunk;
    }

 private:
    AudioConfig config_;
    Instant due_;
    std::uint64_t chunk_seq_ = 0;
};

template <typename Device>
bool listed(const std::vector<Device>& devices, std::string_view id) {
    return std::ranges::any_of(devices, [&](const Device& device) { return device.id.text == id; });
}

}  // namespace

MockBackend::MockBackend()
    : state_{
          .displays = {{.id = {"mock-display-0"},
                        .name = "Mock Display 0",
                        .width = 1920,
                        .height = 1080,
                        .pixel_width = 3840,
                        .pixel_height = 2160,
                        .scale = 2,
                        .refresh_hz = 60,
                        .primary = true},
                       {.id = {"mock-display-1"},
                        .name = "Mock Display 1",
                        .width = 1280,
                        .height = 720,
                        .pixel_width = 1280,
                        .pixel_height = 720,
                        .scale = 1,
                        .refresh_hz = 60,
                        .primary = false}},
          .audio_inputs = {{.id = {std::string(kAudioInput)},
                            .name = "Mock Audio 0",
                            .sample_rates = {44100, 48000},
                            .formats = {AudioSampleFormat::F32, AudioSampleFormat::I16},
                            .channels = 2}},
          .granted = {CaptureResource::Screen, CaptureResource::Audio, CaptureResource::InputInject},
      } {}

MockBackend::State MockBackend::state() const {
    std::lock_guard lock(state_lock_);
    return state_;
}

Outcome<CaptureError> MockBackend::require(CaptureResource resource) const {
    if (std::ranges::find(state_.granted, resource) != state_.granted.end()) return {};
    return fail(PermissionDenied{resource});
}

template <typename Event>
Outcome<CaptureError> MockBackend::record(std::vector<Event> State::* log, const Event& event) {
    std::lock_guard lock(state_lock_);
    TRY_DO(require(CaptureResource::InputInject));
    (state_.*log).push_back(event);
    return {};
}

std::expected<std::vector<DisplayInfo>, CaptureError> MockBackend::list_displays() {
    return state().displays;
}

std::expected<std::unique_ptr<VideoStream>, CaptureError> MockBackend::start_video(
    const DisplayId& display, const CaptureConfig& config) {
    std::lock_guard lock(state_lock_);
    TRY_DO(require(CaptureResource::Screen));
    if (!listed(state_.displays, display.text)) {
        return fail(DeviceUnavailable{"unknown display id " + display.text});
    }
    return std::make_unique<MockCaptureStream>(config);
}

std::expected<std::vector<AudioInputInfo>, CaptureError> MockBackend::list_audio_inputs() {
    return state().audio_inputs;
}

std::expected<std::unique_ptr<AudioStream>, CaptureError> MockBackend::start_audio(
    const AudioDeviceId& device, const AudioConfig& config) {
    std::lock_guard lock(state_lock_);
    TRY_DO(require(CaptureResource::Audio));
    if (!listed(state_.audio_inputs, device.text)) {
        return fail(DeviceUnavailable{"unknown audio device " + device.text});
    }
    return std::make_unique<MockAudioStream>(config);
}

Outcome<CaptureError> MockBackend::keyboard(const KeyInjection& event) { return record(&State::keys, event); }
Outcome<CaptureError> MockBackend::mouse(const MouseInjection& event) { return record(&State::mouse, event); }
Outcome<CaptureError> MockBackend::scroll(const ScrollInjection& event) {
    return record(&State::scrolls, event);
}
Outcome<CaptureError> MockBackend::touch(const TouchInjection& event) {
    return record(&State::touches, event);
}
Outcome<CaptureError> MockBackend::pen(const PenInjection& event) { return record(&State::pens, event); }

Outcome<CaptureError> MockBackend::set_input_mode(std::uint8_t mode) {
    std::lock_guard lock(state_lock_);
    state_.input_mode = mode;
    return {};
}

BackendCapabilities MockBackend::system_info() {
    const State now = state();
    return {.os = "MockOS 1.0",
            .backend = CaptureBackendKind::Mock,
            .displays = now.displays,
            .audio_devices = now.audio_inputs,
            .pixel_formats = {PixelFormat::Bgra8, PixelFormat::Nv12, PixelFormat::Yuv420p},
            .audio_formats = {AudioSampleFormat::F32, AudioSampleFormat::I16},
            .granted_permissions = now.granted};
}

}  // namespace quillomar::host
