#pragma once

#include <memory>

#include "host/desktop/platform_backend.h"
#include "platform/sound_inputs.h"

namespace quillomar::host {

/// What the computer plays, as a session takes it.
class DesktopAudioStream : public AudioStream {
 public:
    static std::expected<std::unique_ptr<AudioStream>, CaptureError> start(platform::SoundInputs& sound,
                                                                           const AudioConfig& config);

    /// Waits for a moment only: the error is OsError::kTimedOut when no sound came.
    std::expected<AudioChunk, CaptureError> next_chunk() override;

 private:
    DesktopAudioStream(std::unique_ptr<platform::SoundCapture> capture, const AudioConfig& config)
        : capture_(std::move(capture)), config_(config) {}

    const std::unique_ptr<platform::SoundCapture> capture_;
    const AudioConfig config_;
};

}  // namespace quillomar::host
