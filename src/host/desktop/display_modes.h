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

/// Where the daemon keeps the modes that displays must get back; nothing without a home folder.
std::optional<std::filesystem::path> display_mode_state_path();

/// Switches displays to other modes for the length of sessions. The mode that a display had before is kept in
/// a file too, so it comes back even when the daemon is killed in between. There is one for the whole
/// process, and any thread may call it; errors are texts for the log.
class DisplayModeSwitch {
 public:
    explicit DisplayModeSwitch(std::shared_ptr<platform::DisplayModes> displays,
                               std::optional<std::filesystem::path> file = display_mode_state_path())
        : displays_(std::move(displays)), file_(std::move(file)) {}

    /// Puts back what an earlier run of the daemon has left; for its start, before there are sessions.
    void restore_display_modes_from_disk();

    /// What a controller is told of a display, after its request or without one (0). `backend` knows which
    /// display the index means.
    std::expected<protocol::SupportedResolutionsBody, std::string> supported_resolutions(
        PlatformBackend& backend, std::uint8_t display_index, std::uint16_t request);

    /// The displays that one session has switched, by their numbers.
    using Touched = std::set<std::uint32_t>;
    /// Gives the display's size in pixels from now on.
    std::expected<codec::Size, std::string> apply_display_resolution(
        PlatformBackend& backend, const protocol::SetDisplayResolutionBody& request, Touched& touched);
    /// For the end of a session: its displays get their modes back, unless another session has switched them
    /// too.
    void restore_session_display_modes(Touched touched, std::string_view label);

 private:
    using Backups = std::map<std::uint32_t, OriginalDisplayModeBackup>;

    // All with the lock held.
    std::expected<platform::DisplayMode, CaptureError> current_display_mode(std::uint32_t display) const;
    std::expected<std::vector<platform::DisplayMode>, CaptureError> committable_display_modes(
        std::uint32_t display) const;
    std::expected<platform::DisplayMode, CaptureError> apply_native_display_mode(
        std::uint32_t display, const OriginalDisplayModeBackup& wanted) const;
    Outcome<std::string> restore_display_modes(const Backups& entries);
    Outcome<std::string> restore_from_file();
    Outcome<std::string> save_display_mode_backup() const;

    const std::shared_ptr<platform::DisplayModes> displays_;
    const std::optional<std::filesystem::path> file_;

    std::mutex modes_lock_;  ///< guards the modes of all displays and what is known of them
    Backups backups_;
    std::map<std::uint32_t, std::uint64_t> sessions_;  ///< how many that have switched a display still run
};

/// One session's part in it; its end puts the displays back.
class SessionDisplayModes {
 public:
    explicit SessionDisplayModes(std::shared_ptr<DisplayModeSwitch> modes) : modes_(std::move(modes)) {}
    SessionDisplayModes(const SessionDisplayModes&) = delete;
    SessionDisplayModes& operator=(const SessionDisplayModes&) = delete;
    ~SessionDisplayModes() { restore("on worker exit"); }

    std::expected<codec::Size, std::string> apply(PlatformBackend& backend,
                                                  const protocol::SetDisplayResolutionBody& request) {
        return modes_->apply_display_resolution(backend, request, touched_);
    }
    /// Before the session's object goes, when its stream has ended; a second call does nothing.
    void restore(std::string_view label) {
        if (!touched_.empty()) modes_->restore_session_display_modes(std::exchange(touched_, {}), label);
    }

 private:
    const std::shared_ptr<DisplayModeSwitch> modes_;
    DisplayModeSwitch::Touched touched_;
};

}  // namespace quillomar::host
