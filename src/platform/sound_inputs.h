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

/// Samples in the requested format, interleaved by channel.
using SoundSamples = std::variant<std::vector<float>, std::vector<std::int16_t>>;

/// A running capture, which the destructor ends. Not thread-safe.
class SoundCapture {
 public:
    virtual ~SoundCapture() = default;
    /// Returns the samples since the last call, including silence. Blocks until there are some. After the
    /// deadline, returns OsError::kTimedOut.
    virtual std::expected<SoundSamples, CaptureError> read(Instant deadline) = 0;
};

struct SoundInput {
    std::string id;
    std::string name;
    bool is_default;
};

/// The sound sources of this computer.
class SoundInputs {
 public:
    virtual ~SoundInputs() = default;
    /// Returns the microphones, and the outputs whose sound can be captured.
    virtual std::expected<std::vector<SoundInput>, CaptureError> list() = 0;
    /// Captures what the computer plays, never a microphone. If the user selects another output, the capture
    /// continues with that one.
    virtual std::expected<std::unique_ptr<SoundCapture>, CaptureError> capture_played(
        const SoundFormat& format) = 0;
};

}  // namespace quillomar::platform
