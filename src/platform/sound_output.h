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

/// The device that the computer plays on, as it is set now.
struct SoundOutputDevice {
    std::uint32_t sample_rate;
    std::uint16_t channels;
    std::string sample_format;  ///< "F32", "I16" ...
};

/// Where sound comes from. Both functions are called on the sound system's thread and never wait.
struct SoundSource {
    std::move_only_function<void(std::span<float>)> render;  ///< fills the buffer, interleaved by channel
    std::move_only_function<void(std::string)> failed;       ///< nothing will be rendered any more
};

/// A sound that is being played; falls silent when it is released.
class PlayingSound {
 public:
    virtual ~PlayingSound() = default;
};

class SoundOutput {
 public:
    virtual ~SoundOutput() = default;
    virtual std::expected<SoundOutputDevice, SoundOutputError> default_device() = 0;
    /// Plays at any rate and with any number of channels, whatever the device has.
    virtual std::expected<std::unique_ptr<PlayingSound>, SoundOutputError> play(std::uint32_t sample_rate,
                                                                                std::uint16_t channels,
                                                                                SoundSource source) = 0;
};

std::shared_ptr<SoundOutput> own_sound_output();

}  // namespace quillomar::platform
