#include <X11/extensions/scrnsaver.h>

#include "platform/desktop.h"
#include "platform/keep_awake.h"
#include "platform/linux/pulse_inputs.h"
#include "platform/linux/x_display_modes.h"
#include "platform/linux/x_input_poster.h"
#include "platform/linux/x_pointer.h"
#include "platform/linux/x_screens.h"

namespace quillomar::platform {
namespace {

/// The server lets its displays sleep again once the connection ends.
class XKeepAwake : public KeepAwake {
 public:
    explicit XKeepAwake(XConnection connection) : connection_(std::move(connection)) {}
    std::uint32_t id() const override { return static_cast<std::uint32_t>(connection_.descriptor()); }

 private:
    XConnection connection_;
};

}  // namespace

Desktop own_desktop() {
    return {.screens = std::make_shared<XScreens>(),
            .pointer = std::make_shared<XPointer>(),
            .input = std::make_shared<XInputPoster>(),
            .sound = std::make_shared<PulseInputs>(),
            .modes = std::make_shared<XDisplayModes>()};
}

std::unique_ptr<KeepAwake> keep_displays_awake() {
    auto connection = XConnection::open();
    int events = 0, errors = 0;
    if (!connection || !XScreenSaverQueryExtension(connection->get(), &events, &errors)) return nullptr;
    XScreenSaverSuspend(connection->get(), True);
    if (!connection->done()) return nullptr;
    return std::make_unique<XKeepAwake>(*std::move(connection));
}

}  // namespace quillomar::platform
