#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "base/clock.h"
#include "platform/capture_error.h"

namespace quillomar::platform {

struct SoundFormat {
    std::uint32_t sample_rate = 48000;
    std::uint8_t channels = 2;
    AudioSampleFormat samples = AudioSampleFormat::F32;
};

/// Interleaved by channel, as the format says.
using SoundSamples = std::variant<std::vector<float>, std::vector<std::int16_t>>;

/// A running capture. Belongs to one thread at a time; ends when it is released.
class SoundCapture {
 public:
    virtual ~SoundCapture() = default;
    /// What came since the last call; waits for it until the deadline, then the error is
    /// OsError::kTimedOut. Silence comes as samples too.
    virtual std::expected<SoundSamples, CaptureError> read(Instant deadline) = 0;
};

struct SoundInput {
    std::string id;
    std::string name;
    bool is_default;
};

/// The sounds that can be heard on this computer.
class SoundInputs {
 public:
    virtual ~SoundInputs() = default;
    /// Its microphones, and what its outputs play.
    virtual std::expected<std::vector<SoundInput>, CaptureError> list() = 0;
    /// What the computer plays, never a microphone. Follows the person to another output.
    virtual std::expected<std::unique_ptr<SoundCapture>, CaptureError> capture_played(
        const SoundFormat& format) = 0;
};

}  // namespace quillomar::platform
