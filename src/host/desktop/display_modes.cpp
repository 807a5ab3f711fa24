#include "host/desktop/display_modes.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "base/environment.h"
#include "base/stored_file.h"
#include "base/strings.h"
#include "host/desktop/supported_resolutions.h"

namespace quillomar::host {
namespace {

using namespace platform::capture_error;
using platform::DisplayMode;
using protocol::SetDisplayResolutionBody;

constexpr std::size_t kMaxFileSize = 1 << 20;

std::optional<std::uint32_t> display_number(std::string_view text) {
    const auto number = base::parse_u64(text);
    if (!number || *number > std::numeric_limits<std::uint32_t>::max()) return std::nullopt;
    return static_cast<std::uint32_t>(*number);
}

/// Returns the number of the display with this index, as platform::DisplayModes uses it.
std::expected<std::uint32_t, std::string> list_displays_for_resolution(PlatformBackend& backend,
                                                                       std::uint8_t display_index) {
    const auto displays = backend.list_displays();
    if (!displays) {
        return fail("list displays for resolution switch: " + base::debug(displays.error()));
    }
    if (display_index >= displays->size())
        return fail(fmt::format("display index {} out of range", display_index));
    const std::string& id = (*displays)[display_index].id.text;
    const auto number = display_number(id);
    if (!number) return fail("macOS display id is not numeric: " + id);
    return *number;
}

OriginalDisplayModeBackup backup_of(const DisplayMode& mode) {
    return {.width = mode.width, .height = mode.height, .prefer_hidpi = is_hidpi(mode)};
}

/// Converts the error to a message that includes the failed action.
template <typename T>
std::expected<T, std::string> explained(std::string_view doing, std::expected<T, CaptureError> result) {
    if (result) return *std::move(result);
    return fail(fmt::format("{}: {}", doing, base::debug(result.error())));
}

}  // namespace

std::optional<std::filesystem::path> display_mode_state_path() {
    return base::state_file("QUILLOMAR_DISPLAY_MODE_STATE_PATH", "display_modes.json");
}

void DisplayModeSwitch::restore_display_modes_from_disk() {
    std::lock_guard lock(modes_lock_);
    std::error_code ignored;
    if (!file_ || !std::filesystem::exists(*file_, ignored)) return;
    if (const auto restored = restore_from_file(); !restored) {
        fmt::print(stderr, "[native-resolution] startup restore from disk failed: {}\n", restored.error());
    }
}

Outcome<std::string> DisplayModeSwitch::restore_from_file() {
    const auto text = base::read_text_file(*file_, kMaxFileSize);
    if (!text) return fail("read display mode state: " + text.error().message());
    if (base::trim(*text).empty()) return {};
    const auto entries = base::read_json<DisplayModesFile>(*text);
    if (!entries) return fail("parse display mode state: " + entries.error());
    if (entries->empty()) return {};

    Backups backups;
    for (const auto& [id, original] : *entries) {
        const auto number = display_number(id);
        if (!number) return fail("parse display mode state: no display has the id " + base::debug(id));
        backups[*number] = original;
    }
    backups_ = backups;
    TRY_DO(restore_display_modes(backups));
    fmt::print(stderr, "[native-resolution] restored display modes from disk state\n");
    return {};
}

std::expected<protocol::SupportedResolutionsBody, std::string> DisplayModeSwitch::supported_resolutions(
    PlatformBackend& backend, std::uint8_t display_index, std::uint16_t request) {
    TRY(const std::uint32_t display, list_displays_for_resolution(backend, display_index));
    std::lock_guard lock(modes_lock_);
    TRY(const DisplayMode current, explained("current display mode", current_display_mode(display)));
    const auto backup = backups_.find(display);
    TRY(const auto modes, explained("enumerate display modes", committable_display_modes(display)));
    auto body = host::supported_resolutions(modes, current,
                                            backup != backups_.end() ? backup->second : backup_of(current),
                                            display_index, request);
    if (body.modes.empty()) return fail(fmt::format("display {}: no usable native modes", display));
    return body;
}

std::expected<codec::Size, std::string> DisplayModeSwitch::apply_display_resolution(
    PlatformBackend& backend, const SetDisplayResolutionBody& request, SwitchedDisplays& switched) {
    TRY(const std::uint32_t display, list_displays_for_resolution(backend, request.display_index));
    std::lock_guard lock(modes_lock_);
    if (switched.insert(display).second) ++sessions_[display];

    const auto backup = backups_.find(display);
    if (request.reset()) {
        if (backup == backups_.end()) {
            return fail(fmt::format("no original display mode backup for display {}", display));
        }
        TRY(const DisplayMode mode,
            explained("restore display mode", apply_native_display_mode(display, backup->second)));
        backups_.erase(backup);
        TRY_DO(save_display_mode_backup());
        return codec::Size{mode.pixel_width, mode.pixel_height};
    }
    if (backup == backups_.end()) {
        TRY(const DisplayMode mode, explained("backup current display mode", current_display_mode(display)));
        backups_.emplace(display, backup_of(mode));
    }
    // Save the old mode before the switch, because the daemon may be killed at any moment afterwards.
    TRY_DO(save_display_mode_backup());
    TRY(const DisplayMode mode,
        explained("set display mode",
                  apply_native_display_mode(display, {.width = request.width,
                                                      .height = request.height,
                                                      .prefer_hidpi = request.prefer_hidpi()})));
    return codec::Size{mode.pixel_width, mode.pixel_height};
}

void DisplayModeSwitch::restore_session_display_modes(const SwitchedDisplays& switched,
                                                      std::string_view label) {
    std::lock_guard lock(modes_lock_);
    for (const std::uint32_t display : switched) {
        const auto sessions = sessions_.find(display);
        if (sessions != sessions_.end() && --sessions->second == 0) sessions_.erase(sessions);
    }
    Backups due = backups_;  // includes displays that earlier sessions failed to restore
    std::erase_if(due, [&](const auto& entry) { return sessions_.contains(entry.first); });
    if (const auto restored = restore_display_modes(due); !restored) {
        fmt::print(stderr, "    [native-resolution] restore {} failed: {}\n", label, restored.error());
    }
}

std::expected<DisplayMode, CaptureError> DisplayModeSwitch::current_display_mode(
    std::uint32_t display) const {
    if (const auto mode = displays_->current(display)) return *mode;
    return fail(
        DeviceUnavailable{fmt::format("display {} has no current CoreGraphics display mode", display)});
}

/// Returns only modes with the current refresh rate.
std::expected<std::vector<DisplayMode>, CaptureError> DisplayModeSwitch::committable_display_modes(
    std::uint32_t display) const {
    std::vector<DisplayMode> modes = displays_->available(display);
    if (modes.empty()) {
        return fail(DeviceUnavailable{fmt::format("display {} has no CoreGraphics display modes", display)});
    }
    const auto current = displays_->current(display);
    if (!current) return fail(DeviceUnavailable{fmt::format("display {} has no current mode", display)});
    std::erase_if(modes, [&](const DisplayMode& mode) { return mode.refresh_hz != current->refresh_hz; });
    if (modes.empty()) {
        return fail(
            DeviceUnavailable{fmt::format("display {} has no committable CoreGraphics modes", display)});
    }
    return modes;
}

std::expected<DisplayMode, CaptureError> DisplayModeSwitch::apply_native_display_mode(
    std::uint32_t display, const OriginalDisplayModeBackup& requested) const {
    TRY(auto modes, committable_display_modes(display));
    std::erase_if(modes, [&](const DisplayMode& mode) {
        return mode.width != requested.width || mode.height != requested.height ||
               (is_hidpi(mode) && !requested.prefer_hidpi);
    });
    if (modes.empty()) {
        return fail(CapabilityUnsupported{requested.prefer_hidpi
                                              ? "requested macOS display mode"
                                              : "requested macOS display mode without HiDPI (1:1 pixels)"});
    }
    const auto hidpi = std::ranges::find_if(modes, is_hidpi);
    const DisplayMode& chosen = hidpi != modes.end() ? *hidpi : modes.front();
    if (displays_->set(display, chosen)) return chosen;
    return fail(OsError{-1, fmt::format("CGConfigureDisplayWithDisplayMode failed for display {}", display)});
}

Outcome<std::string> DisplayModeSwitch::restore_display_modes(const Backups& entries) {
    std::vector<std::string> errors;
    for (const auto& [display, original] : entries) {
        if (const auto restored = apply_native_display_mode(display, original)) {
            backups_.erase(display);
        } else {
            errors.push_back(fmt::format("display {}: {}", display, base::debug(restored.error())));
        }
    }
    TRY_DO(save_display_mode_backup());
    if (errors.empty()) return {};
    return fail(fmt::format("restore display modes completed with {} error(s): {}", errors.size(),
                            fmt::join(errors, "; ")));
}

/// Writes `backups_` to the file, or deletes the file if there are none.
Outcome<std::string> DisplayModeSwitch::save_display_mode_backup() const {
    if (!file_) return {};
    if (backups_.empty()) {
        std::error_code error;
        std::filesystem::remove(*file_, error);
        return error ? Outcome<std::string>(fail("remove display mode state: " + error.message()))
                     : Outcome<std::string>();
    }
    DisplayModesFile entries;
    for (const auto& [display, original] : backups_) entries[std::to_string(display)] = original;
    const auto stored = base::store_file(*file_, bytes_of(base::write_json(entries, 2)), 0666);
    if (stored) return {};
    const auto& [step, path, error] = stored.error();
    const bool no_folder = step == base::StoreError::Step::MakeFolder;
    return fail((no_folder ? "create display mode state dir: " : "write display mode state: ") +
                error.message());
}

}  // namespace quillomar::host
