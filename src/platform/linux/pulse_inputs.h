#pragma once

#include "platform/sound_inputs.h"

namespace quillomar::platform {

class PulseInputs : public SoundInputs {
 public:
    std::expected<std::vector<SoundInput>, CaptureError> list() override;
    std::expected<std::unique_ptr<SoundCapture>, CaptureError> capture_played(
        const SoundFormat& format) override;
};

}  // namespace quillomar::platform
