#pragma once

#include <optional>
#include <string>

#include "app/core/common/words.h"
#include "base/debug_form.h"

namespace quillomar::client::bridge {
struct ConnectErrorInfo;
}  // namespace quillomar::client::bridge

/// Why there is no connection to a remote computer, and what a person is told about it.
namespace quillomar::app {

enum class ConnectFailureKind {
    ControllerHardwareUnavailable,
    ControllerKeyUnusable,
    ControllerKeyAuthCanceled,
    ControllerKeyUnavailable,
    HostAuthorizationDenied,
    HostUnreachable,
    Network,
    PopUnavailable,
    HostUpgradeRequired,
    HostBelowVersionFloor,
    Other,
    // The host has answered, and doesn't want to now
    HostBusy,      ///< somebody else controls it
    HostDismissed  ///< its user has ended the session a moment ago
};
DEBUG_ENUM(ConnectFailureKind, ControllerHardwareUnavailable, ControllerKeyUnusable,
           ControllerKeyAuthCanceled, ControllerKeyUnavailable, HostAuthorizationDenied, HostUnreachable,
           Network, PopUnavailable, HostUpgradeRequired, HostBelowVersionFloor, Other, HostBusy,
           HostDismissed)

struct ConnectFailure {
    ConnectFailureKind kind = ConnectFailureKind::Other;
    std::string code = "connect_failed";              ///< the library's
    std::string detail = "connect_failed";            ///< for experts
    std::optional<std::string> os_error = {};         ///< the system's number for it
    std::optional<std::string> hardware_reason = {};  ///< for controller_hardware_reason_text()
    bool operator==(const ConnectFailure&) const = default;
};

/// What an error of the client library means. Without one, all that is known is that it failed.
ConnectFailure classify_connect_failure(const std::optional<client::bridge::ConnectErrorInfo>& error);

Words connect_failure_text(const ConnectFailure& failure);

}  // namespace quillomar::app
