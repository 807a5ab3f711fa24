#pragma once

#include "platform/linux/x_connection.h"
#include "platform/screens.h"

namespace quillomar::platform {

/// The displays as the server has them now; a server may have none for a moment.
std::vector<Display> x_displays(const XConnection& connection);

class XScreens : public Screens {
 public:
    bool permitted() override { return XConnection::open().has_value(); }
    std::expected<std::vector<Display>, CaptureError> displays() override;
    std::expected<std::unique_ptr<ScreenCapture>, CaptureError> capture(
        std::uint32_t display, const Settings& settings, std::shared_ptr<FrameQueue> frames) override;
};

}  // namespace quillomar::platform
