#pragma once

#include <vector>

#include "platform/sound_output.h"

namespace quillomar::testing {

/// A sound output that plays only when the test calls receive().
class FakeSoundOutput : public platform::SoundOutput {
 public:
    platform::SoundOutputDevice device{.sample_rate = 48000, .channels = 2, .sample_format = "F32"};
    /// If set, all functions return this error.
    std::optional<platform::SoundOutputError> error;

    std::expected<platform::SoundOutputDevice, platform::SoundOutputError> default_device() override {
        if (error) return std::unexpected(*error);
        return device;
    }
    std::expected<std::unique_ptr<platform::PlayingSound>, platform::SoundOutputError> play(
        std::uint32_t, std::uint16_t channels, platform::SoundSource source) override {
        if (error) return std::unexpected(*error);
        channels_ = channels;
        source_ = std::move(source);
        return std::make_unique<platform::PlayingSound>();
    }

    /// Plays the next samples and returns them, interleaved by channel.
    std::vector<float> receive(std::size_t frames) {
        std::vector<float> buffer(frames * channels_);
        source_.render(buffer);
        return buffer;
    }
    void fail(std::string reason) { source_.failed(std::move(reason)); }

 private:
    std::uint16_t channels_ = 0;
    platform::SoundSource source_;
};

}  // namespace quillomar::testing
