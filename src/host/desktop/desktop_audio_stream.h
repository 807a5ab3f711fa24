#pragma once

#include <memory>

#include "base/channel.h"
#include "host/desktop/platform_backend.h"
#include "platform/sound_inputs.h"

namespace quillomar::host {

/// Captures what the computer plays, for one session. Without a sound server, for example while it restarts,
/// the stream is silent.
class DesktopAudioStream : public AudioStream {
 public:
    static std::expected<std::unique_ptr<AudioStream>, CaptureError> start(
        std::shared_ptr<platform::SoundInputs> sound, const AudioConfig& config);

    /// Blocks for up to 200 ms. Returns OsError::kTimedOut if there was no sound.
    std::expected<AudioChunk, CaptureError> next_chunk() override;

 private:
    DesktopAudioStream(std::shared_ptr<platform::SoundInputs> sound, const AudioConfig& config)
        : sound_(std::move(sound)), config_(config) {}
    bool connect_to_sound_server(Instant deadline);

    using Opened = base::Channel<std::expected<std::unique_ptr<platform::SoundCapture>, CaptureError>>;

    const std::shared_ptr<platform::SoundInputs> sound_;
    const AudioConfig config_;
    std::unique_ptr<platform::SoundCapture> capture_;  ///< nullptr while there is no sound server
    std::shared_ptr<Opened> opening_;  ///< receives the next capture; nullptr if none is being opened
    bool failure_logged_ = false;
};

}  // namespace quillomar::host
