#pragma once

#include <expected>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "base/json_record.h"
#include "codec/size_fitting.h"
#include "host/desktop/platform_backend.h"
#include "platform/display_modes.h"
#include "protocol/control/display_resolution.h"

namespace quillomar::host {

struct OriginalDisplayModeBackup {
    std::uint32_t width;
    std::uint32_t height;
    bool prefer_hidpi;
    JSON_RECORD(OriginalDisplayModeBackup, width, height, prefer_hidpi)
};
/// `display_modes.json`
using DisplayModesFile = std::map<std::string, OriginalDisplayModeBackup>;

/// Returns the file with the modes that displays must return to, or std::nullopt if there is no home folder.
std::optional<std::filesystem::path> display_mode_state_path();

/// Switches displays to other modes while sessions run, and restores the original modes afterwards. The
/// original modes are also saved in a file, so that they can be restored even if the daemon is killed. There
/// is one instance per process. Thread-safe. Errors are messages for the log.
class DisplayModeSwitch {
 public:
    explicit DisplayModeSwitch(std::shared_ptr<platform::DisplayModes> displays,
                               std::optional<std::filesystem::path> file = display_mode_state_path())
        : displays_(std::move(displays)), file_(std::move(file)) {}

    /// Restores the modes that an earlier run of the daemon has left changed. Call at startup, before there
    /// are sessions.
    void restore_display_modes_from_disk();

    /// Returns the message that tells a controller which modes a display supports. `request` is the id of the
    /// controller's request, or 0 if there was none. `backend` maps the index to a display.
    std::expected<protocol::SupportedResolutionsBody, std::string> supported_resolutions(
        PlatformBackend& backend, std::uint8_t display_index, std::uint16_t request);

    /// The numbers of the displays that one session has switched.
    using SwitchedDisplays = std::set<std::uint32_t>;
    /// Switches the display and returns its new size in pixels.
    std::expected<codec::Size, std::string> apply_display_resolution(
        PlatformBackend& backend, const protocol::SetDisplayResolutionBody& request,
        SwitchedDisplays& switched);
    /// Call at the end of a session. Restores its displays, except those that another running session has
    /// switched, too.
    void restore_session_display_modes(const SwitchedDisplays& switched, std::string_view label);

 private:
    using Backups = std::map<std::uint32_t, OriginalDisplayModeBackup>;

    // Call all of these with modes_lock_ held.
    std::expected<platform::DisplayMode, CaptureError> current_display_mode(std::uint32_t display) const;
    std::expected<std::vector<platform::DisplayMode>, CaptureError> committable_display_modes(
        std::uint32_t display) const;
    std::expected<platform::DisplayMode, CaptureError> apply_native_display_mode(
        std::uint32_t display, const OriginalDisplayModeBackup& requested) const;
    Outcome<std::string> restore_display_modes(const Backups& entries);
    Outcome<std::string> restore_from_file();
    Outcome<std::string> save_display_mode_backup() const;

    const std::shared_ptr<platform::DisplayModes> displays_;
    const std::optional<std::filesystem::path> file_;

    std::mutex modes_lock_;  ///< guards the fields below and the modes of all displays
    Backups backups_;
    /// number of running sessions that have switched the display, by display
    std::map<std::uint32_t, std::uint64_t> sessions_;
};

/// One session's access to DisplayModeSwitch. The destructor restores the displays.
class SessionDisplayModes {
 public:
    explicit SessionDisplayModes(std::shared_ptr<DisplayModeSwitch> modes) : modes_(std::move(modes)) {}
    SessionDisplayModes(const SessionDisplayModes&) = delete;
    SessionDisplayModes& operator=(const SessionDisplayModes&) = delete;
    ~SessionDisplayModes() { restore("on worker exit"); }

    std::expected<codec::Size, std::string> apply(PlatformBackend& backend,
                                                  const protocol::SetDisplayResolutionBody& request) {
        return modes_->apply_display_resolution(backend, request, switched_);
    }
    /// Restores the displays before the destructor does, as soon as the stream has ended. Further calls have
    /// no effect.
    void restore(std::string_view label) {
        if (!switched_.empty()) modes_->restore_session_display_modes(std::exchange(switched_, {}), label);
    }

 private:
    const std::shared_ptr<DisplayModeSwitch> modes_;
    DisplayModeSwitch::SwitchedDisplays switched_;
};

}  // namespace quillomar::host
