#pragma once

#include <memory>

#include "base/channel.h"
#include "host/desktop/platform_backend.h"
#include "platform/sound_inputs.h"

namespace quillomar::host {

/// What the computer plays, as a session takes it. While there is no sound server, as when it starts again,
/// it is silent.
class DesktopAudioStream : public AudioStream {
 public:
    static std::expected<std::unique_ptr<AudioStream>, CaptureError> start(
        std::shared_ptr<platform::SoundInputs> sound, const AudioConfig& config);

    /// Waits for a moment only: the error is OsError::kTimedOut when no sound came.
    std::expected<AudioChunk, CaptureError> next_chunk() override;

 private:
    DesktopAudioStream(std::shared_ptr<platform::SoundInputs> sound, const AudioConfig& config)
        : sound_(std::move(sound)), config_(config) {}
    bool listen(Instant deadline);

    using Opened = base::Channel<std::expected<std::unique_ptr<platform::SoundCapture>, CaptureError>>;

    const std::shared_ptr<platform::SoundInputs> sound_;
    const AudioConfig config_;
    std::unique_ptr<platform::SoundCapture> capture_;  ///< none while there is no server
    std::shared_ptr<Opened> opening_;                  ///< will hold the next one
    bool complained_ = false;
};

}  // namespace quillomar::host
