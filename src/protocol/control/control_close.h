#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/bytes.h"
#include "base/debug_form.h"

namespace quillomar::protocol {

/// The reason why the host can't capture the screen. Accompanies the close code kHostScreenUnavailable.
enum class CaptureUnavailableKind : std::uint16_t {
    Unspecified = 0,
    SecureDesktop = 1,
    DesktopInaccessible = 2,
    PermissionDenied = 3,
};

/// Returns the name for logs and messages, such as `secure_desktop`.
std::string_view capture_unavailable_name(CaptureUnavailableKind kind);

/// Ends a session. Both sides can send it.
struct ControlCloseBody {
    static constexpr std::uint16_t kNormal = 0;
    static constexpr std::uint16_t kHostBelowVersionFloor = 6;
    static constexpr std::uint16_t kHostScreenUnavailable = 7;
    /// The host doesn't trust the controller's key, and has received another message instead of a password.
    static constexpr std::uint16_t kPasswordRequired = 8;
    /// The host's user has turned off remote control, so the controller can't reconnect.
    static constexpr std::uint16_t kRemoteControlOff = 9;
    static constexpr std::uint16_t kHostBusy = 0xE007;
    /// Detail of kHostBusy: the host isn't busy, its user has ended the session.
    static constexpr std::uint16_t kEndedByHostsUser = 1;

    std::optional<std::uint16_t> code;  ///< std::nullopt only if the body is truncated
    /// A CaptureUnavailableKind for kHostScreenUnavailable; for kHostBusy either missing or
    /// kEndedByHostsUser.
    std::optional<std::uint16_t> detail;

    /// Returns the kind in `detail`, or Unspecified if it is missing or unknown.
    CaptureUnavailableKind capture_unavailable_kind() const;

    static ControlCloseBody decode(ByteView payload);
    Bytes encode() const;
    DEBUG_FIELDS(ControlCloseBody, code, detail)
};

}  // namespace quillomar::protocol
