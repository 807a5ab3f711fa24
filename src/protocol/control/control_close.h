#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/bytes.h"
#include "base/debug_form.h"

namespace quillomar::protocol {

/// Why the host has no picture to send, beside the close code kHostScreenUnavailable.
enum class CaptureUnavailableKind : std::uint16_t {
    Unspecified = 0,
    SecureDesktop = 1,
    DesktopInaccessible = 2,
    PermissionDenied = 3,
};
DEBUG_ENUM(CaptureUnavailableKind, Unspecified, SecureDesktop, DesktopInaccessible, PermissionDenied)

/// `secure_desktop` and so on: its name in log lines and messages.
std::string_view capture_unavailable_name(CaptureUnavailableKind kind);

/// Ends a session, from either side.
struct ControlCloseBody {
    static constexpr std::uint16_t kNormal = 0;
    static constexpr std::uint16_t kHostBelowVersionFloor = 6;
    static constexpr std::uint16_t kHostScreenUnavailable = 7;
    static constexpr std::uint16_t kHostBusy = 0xE007;
    static constexpr std::uint16_t kEndedByHostsUser = 1;  ///< the detail of a host that isn't busy after all

    std::optional<std::uint16_t> code;  ///< missing only in a body cut short
    /// With kHostScreenUnavailable a CaptureUnavailableKind, with kHostBusy perhaps kEndedByHostsUser.
    std::optional<std::uint16_t> detail;

    /// The kind in `detail`; Unspecified when it is missing or unknown.
    CaptureUnavailableKind capture_unavailable_kind() const;

    static ControlCloseBody decode(ByteView payload);
    Bytes encode() const;
    DEBUG_FIELDS(ControlCloseBody, code, detail)
};

}  // namespace quillomar::protocol
