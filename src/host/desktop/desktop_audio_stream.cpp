#include "host/desktop/desktop_audio_stream.h"

#include <algorithm>
#include <array>

#include "base/clock.h"

namespace quillomar::host {
namespace {

using platform::capture_error::CapabilityUnsupported;

constexpr std::array<std::uint32_t, 4> kRates = {8000, 16'000, 24'000, 48'000};
constexpr Duration kLongestWait = 200ms;  // how late the session's thread may see that it shall end

}  // namespace

std::expected<std::unique_ptr<AudioStream>, CaptureError> DesktopAudioStream::start(
    platform::SoundInputs& sound, const AudioConfig& config) {
    if (std::ranges::find(kRates, config.sample_rate) == kRates.end()) {
        return fail(CapabilityUnsupported{"ScreenCaptureKit supports 8000, 16000, 24000, and 48000 Hz"});
    }
    if (config.channels < 1 || config.channels > 2) {
        return fail(CapabilityUnsupported{"ScreenCaptureKit supports mono or stereo audio capture"});
    }
    TRY(auto capture,
        sound.capture_played(
            {.sample_rate = config.sample_rate, .channels = config.channels, .samples = config.format}));
    return std::unique_ptr<AudioStream>(new DesktopAudioStream(std::move(capture), config));
}

std::expected<AudioChunk, CaptureError> DesktopAudioStream::next_chunk() {
    TRY(auto samples, capture_->read(base::monotonic_now() + kLongestWait));
    return AudioChunk{.samples = std::move(samples),
                      .captured_at_us = base::unix_time_us(),
                      .sample_rate = config_.sample_rate,
                      .channels = config_.channels};
}

}  // namespace quillomar::host
