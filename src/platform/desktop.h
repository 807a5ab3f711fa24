#pragma once

#include <memory>

#include "platform/display_modes.h"
#include "platform/input_poster.h"
#include "platform/pointer.h"
#include "platform/screens.h"
#include "platform/sound_inputs.h"

namespace quillomar::platform {

/// The desktop of the user who runs this process. Thread-safe. Functions that need a display or a sound
/// server fail while there is none.
struct Desktop {
    std::shared_ptr<Screens> screens;
    std::shared_ptr<Pointer> pointer;
    std::shared_ptr<InputPoster> input;
    std::shared_ptr<SoundInputs> sound = nullptr;
    std::shared_ptr<DisplayModes> modes = nullptr;
    bool wayland = false;  ///< true if the frames arrive through PipeWire
};

/// Returns the desktop that the user is logged in to. Call this again for each session, because the user may
/// have logged in to another kind of desktop. Only `modes` stays valid.
Desktop own_desktop();

}  // namespace quillomar::platform
