#include <cerrno>
#include <sstream>

#include "base/environment.h"
#include "base/stored_file.h"
#include "platform/linux/bus.h"
#include "platform/notices.h"

namespace quillomar::platform {
namespace {

using namespace notice_error;

constexpr BusObject kCentre{"org.freedesktop.Notifications", "/org/freedesktop/Notifications",
                            "org.freedesktop.Notifications"};
constexpr Duration kTimeout = 10s;

/// Stores the id of the last notification in a file, so that the next one can replace it, although another
/// process posts it. The id is valid until the notification service restarts.
class LastNotification {
 public:
    explicit LastNotification(std::string centre) : centre_(std::move(centre)) {
        if (auto folder = base::environment("XDG_RUNTIME_DIR"); folder && !folder->empty()) {
            file_ = std::filesystem::path(*folder) / "quillomar-notice";
        }
    }

    /// Returns 0 if there is no notification to replace.
    std::uint32_t id() const {
        std::istringstream text(base::read_text_file(file_, 256).value_or(""));
        std::string centre;
        std::uint32_t id = 0;
        text >> centre >> id;
        return centre == centre_ ? id : 0;
    }
    void store(std::uint32_t id) const {
        if (file_.empty()) return;
        (void)base::store_file(file_, bytes_of(centre_ + " " + std::to_string(id)));
    }

 private:
    const std::string centre_;
    std::filesystem::path file_;
};

NoticeError explained(const BusError& error) {
    switch (error.code) {
        case ETIMEDOUT: return NoAnswer{};
        case EHOSTUNREACH:  // no program provides the service, and the bus can't start one
        case ENOTCONN: return NoNotificationCentre{};
        default: return Refused{error.code, error.reason};
    }
}

}  // namespace

Outcome<NoticeError> post_notice(const std::string& title, const std::string& body) {
    auto bus = Bus::session();
    if (!bus) return fail(NoticeError(NoNotificationCentre{}));
    const auto centre = bus->call(kCentre, "GetServerInformation", Bus::Start::Yes, kTimeout, "");
    if (!centre) return fail(explained(centre.error()));

    const LastNotification last(sd_bus_message_get_sender(centre->get()));
    // If the notification was replaced instead, KDE wouldn't show the new text once the old one has faded.
    if (last.id() != 0)
        (void)bus->call(kCentre, "CloseNotification", Bus::Start::No, kTimeout, "u", last.id());
    constexpr std::uint32_t kReplacesNone = 0;
    constexpr int kNoActions = 0, kNoHints = 0, kDefaultTimeout = -1;
    const auto answer =
        bus->call(kCentre, "Notify", Bus::Start::No, kTimeout, "susssasa{sv}i", "Quillomar", kReplacesNone,
                  "", title.c_str(), body.c_str(), kNoActions, kNoHints, kDefaultTimeout);
    if (!answer) return fail(explained(answer.error()));
    std::uint32_t id = 0;
    if (sd_bus_message_read(answer->get(), "u", &id) > 0) last.store(id);
    return {};
}

}  // namespace quillomar::platform
