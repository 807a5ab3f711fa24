#include "platform/linux/gnome_desktop.h"

#include "platform/linux/gnome_capture.h"
#include "platform/linux/gnome_input.h"
#include "platform/linux/pulse_inputs.h"
#include "platform/linux/x_display_modes.h"

namespace quillomar::platform {
namespace {

using capture_error::DeviceUnavailable;

class GnomeScreens : public Screens {
 public:
    explicit GnomeScreens(std::shared_ptr<SharedGnomeSession> session) : session_(std::move(session)) {}

    bool permitted() override { return GnomeSession::available(); }
    std::expected<std::vector<Display>, CaptureError> displays() override {
        TRY(const auto found, find_displays());
        std::vector<Display> displays;
        displays.reserve(found.size());
        for (const GnomeDisplay& each : found) displays.push_back(each.display);
        return displays;
    }
    std::expected<std::unique_ptr<ScreenCapture>, CaptureError> capture(std::uint32_t display,
                                                                        const Settings& settings) override {
        return GnomeCapture::start(session_, display, settings);
    }

 private:
    std::expected<std::vector<GnomeDisplay>, CaptureError> find_displays() {
        // A busy GNOME can take long to answer, and sessions call this every second.
        if (const auto session = session_->current()) return session->displays();
        auto bus = Bus::session();
        if (!bus) return fail(DeviceUnavailable{"no desktop"});
        return gnome_displays(*bus);
    }

    const std::shared_ptr<SharedGnomeSession> session_;
};

/// GnomeSession::record() explains why the pointer is unknown.
class UnknownPointer : public Pointer {
 public:
    std::optional<PointerPosition> position() override { return std::nullopt; }
    std::shared_ptr<const PointerPicture> picture() override { return nullptr; }
};

}  // namespace

std::expected<std::shared_ptr<GnomeSession>, CaptureError> SharedGnomeSession::open() {
    std::lock_guard lock(opening_lock_);
    if (auto session = current(); session && !session->end()) return session;
    TRY(auto session, GnomeSession::start());
    session_.set(session);
    return session;
}

Desktop gnome_desktop() {
    const auto session = std::make_shared<SharedGnomeSession>();
    return {.screens = std::make_shared<GnomeScreens>(session),
            .pointer = std::make_shared<UnknownPointer>(),
            .input = std::make_shared<GnomeInput>(session),
            .sound = std::make_shared<PulseInputs>(),
            .modes = std::make_shared<XDisplayModes>(),  // changes modes only after a login to an X desktop
            .wayland = true};
}

}  // namespace quillomar::platform
