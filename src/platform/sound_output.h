#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "base/debug_form.h"

namespace quillomar::platform {

struct SoundOutputError {
    std::string detail;
    DEBUG_FIELDS(SoundOutputError, detail)
};

/// The current default output device.
struct SoundOutputDevice {
    std::uint32_t sample_rate;
    std::uint16_t channels;
    std::string sample_format;  ///< "F32", "I16" ...
};

/// Callbacks that provide the sound. They are called on the sound system's thread and must not block.
struct SoundSource {
    /// fills the buffer with samples, interleaved by channel
    std::move_only_function<void(std::span<float>)> render;
    /// called after an error; `render` isn't called again
    std::move_only_function<void(std::string)> failed;
};

/// A sound that is being played, until it is destroyed.
class PlayingSound {
 public:
    virtual ~PlayingSound() = default;
};

class SoundOutput {
 public:
    virtual ~SoundOutput() = default;
    virtual std::expected<SoundOutputDevice, SoundOutputError> default_device() = 0;
    /// Starts playing. The rate and the number of channels may differ from the device's.
    virtual std::expected<std::unique_ptr<PlayingSound>, SoundOutputError> play(std::uint32_t sample_rate,
                                                                                std::uint16_t channels,
                                                                                SoundSource source) = 0;
};

std::shared_ptr<SoundOutput> own_sound_output();

}  // namespace quillomar::platform
