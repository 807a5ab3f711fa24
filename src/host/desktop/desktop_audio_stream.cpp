#include "host/desktop/desktop_audio_stream.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <thread>
#include <utility>

#include "base/clock.h"
#include "base/thread.h"

namespace quillomar::host {
namespace {

using platform::capture_error::CapabilityUnsupported;
using platform::capture_error::OsError;

constexpr std::array<std::uint32_t, 4> kRates = {8000, 16'000, 24'000, 48'000};
constexpr Duration kMaxWait = 200ms;  // maximum delay until the session's thread notices a stop request

}  // namespace

std::expected<std::unique_ptr<AudioStream>, CaptureError> DesktopAudioStream::start(
    std::shared_ptr<platform::SoundInputs> sound, const AudioConfig& config) {
    if (std::ranges::find(kRates, config.sample_rate) == kRates.end()) {
        return fail(CapabilityUnsupported{"ScreenCaptureKit supports 8000, 16000, 24000, and 48000 Hz"});
    }
    if (config.channels < 1 || config.channels > 2) {
        return fail(CapabilityUnsupported{"ScreenCaptureKit supports mono or stereo audio capture"});
    }
    return std::unique_ptr<AudioStream>(new DesktopAudioStream(std::move(sound), config));
}

/// Connects to the sound server on a separate thread. If the server hangs, that takes seconds, and a session
/// that ends must not wait for it.
bool DesktopAudioStream::connect_to_sound_server(Instant deadline) {
    if (!opening_) {
        const platform::SoundFormat format{
            .sample_rate = config_.sample_rate, .channels = config_.channels, .samples = config_.format};
        opening_ = std::make_shared<Opened>();
        auto open = [sound = sound_, format, opened = opening_] {
            opened->send(sound->capture_played(format));
        };
        auto thread = base::Thread::start("sound-start", std::move(open));
        if (thread) {
            thread->detach();
        } else {
            opening_->send(fail(OsError{-1, thread.error().message()}));
        }
    }
    auto opened = opening_->recv_until(deadline);
    if (!opened) return false;
    opening_.reset();
    if (*opened) {
        capture_ = **std::move(opened);
    } else if (!std::exchange(failure_logged_, true)) {
        fmt::print(stderr, "    [audio] start_audio_capture failed (video unaffected): {}\n",
                   base::debug(opened->error()));
    }
    return capture_ != nullptr;
}

std::expected<AudioChunk, CaptureError> DesktopAudioStream::next_chunk() {
    const Instant deadline = base::monotonic_now() + kMaxWait;
    if (!capture_ && !connect_to_sound_server(deadline)) {
        std::this_thread::sleep_until(deadline);
        return fail(OsError{OsError::kTimedOut, "no sound server"});
    }
    auto samples = capture_->read(deadline);
    if (!samples && !platform::is_timeout(samples.error())) {
        fmt::print(stderr, "    [audio] capture interrupted: {}\n", base::debug(samples.error()));
        capture_.reset();
        return fail(OsError{OsError::kTimedOut, "the sound was interrupted"});
    }
    if (!samples) return fail(std::move(samples).error());
    return AudioChunk{.samples = *std::move(samples),
                      .captured_at_us = base::unix_time_us(),
                      .sample_rate = config_.sample_rate,
                      .channels = config_.channels};
}

}  // namespace quillomar::host
