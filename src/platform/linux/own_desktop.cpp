#include "platform/desktop.h"
#include "platform/linux/gnome_desktop.h"
#include "platform/linux/pulse_inputs.h"
#include "platform/linux/x_display_modes.h"
#include "platform/linux/x_input_poster.h"
#include "platform/linux/x_pointer.h"
#include "platform/linux/x_screens.h"

namespace quillomar::platform {

Desktop own_desktop() {
    if (!XScreens().permitted() && GnomeSession::available()) return gnome_desktop();
    return {.screens = std::make_shared<XScreens>(),
            .pointer = std::make_shared<XPointer>(),
            .input = std::make_shared<XInputPoster>(),
            .sound = std::make_shared<PulseInputs>(),
            .modes = std::make_shared<XDisplayModes>()};
}

}  // namespace quillomar::platform
