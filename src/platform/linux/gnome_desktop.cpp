#include "platform/linux/gnome_desktop.h"

#include "platform/linux/gnome_capture.h"
#include "platform/linux/gnome_input.h"
#include "platform/linux/pulse_inputs.h"
#include "platform/linux/x_display_modes.h"

namespace quillomar::platform {
namespace {

class GnomeScreens : public Screens {
 public:
    explicit GnomeScreens(std::shared_ptr<GnomeSessions> sessions) : sessions_(std::move(sessions)) {}

    bool permitted() override { return GnomeSession::available(); }
    std::expected<std::vector<Display>, CaptureError> displays() override {
        TRY(const auto found, watch_.displays());
        std::vector<Display> displays;
        displays.reserve(found.size());
        for (const GnomeDisplay& each : found) displays.push_back(each.display);
        return displays;
    }
    std::expected<std::unique_ptr<ScreenCapture>, CaptureError> capture(std::uint32_t display,
                                                                        const Settings& settings) override {
        return std::make_unique<GnomeCapture>(sessions_, display, settings);
    }

 private:
    const std::shared_ptr<GnomeSessions> sessions_;
    GnomeDisplayWatch watch_;
};

/// GnomeSession::open() explains why the pointer is unknown.
class UnknownPointer : public Pointer {
 public:
    std::optional<PointerPosition> position() override { return std::nullopt; }
    std::shared_ptr<const PointerPicture> picture() override { return nullptr; }
};

}  // namespace

std::expected<std::shared_ptr<GnomeSession>, CaptureError> GnomeSessions::open(std::uint32_t display,
                                                                               std::uint32_t frame_rate) {
    std::lock_guard lock(opening_lock_);
    for (const auto& each : sessions_.get()) {
        if (auto session = each.lock(); session && session->display() == display && !session->end())
            return session;
    }
    TRY(auto session, GnomeSession::start(display, frame_rate));
    sessions_.change([&](auto& sessions) {
        std::erase_if(sessions, [](const auto& each) { return each.expired(); });
        sessions.push_back(session);
    });
    return session;
}

std::shared_ptr<GnomeSession> GnomeSessions::newest() {
    const auto sessions = sessions_.get();
    for (auto each = sessions.rbegin(); each != sessions.rend(); ++each) {
        if (auto session = each->lock()) return session;
    }
    return nullptr;
}

Desktop gnome_desktop() {
    const auto sessions = std::make_shared<GnomeSessions>();
    return {.screens = std::make_shared<GnomeScreens>(sessions),
            .pointer = std::make_shared<UnknownPointer>(),
            .input = std::make_shared<GnomeInput>(sessions),
            .sound = std::make_shared<PulseInputs>(),
            .modes = std::make_shared<XDisplayModes>(),  // changes modes only after a login to an X desktop
            .wayland = true};
}

}  // namespace quillomar::platform
