#pragma once

#include <optional>
#include <string>

#include "app/core/common/localized_text.h"
#include "base/debug_form.h"

namespace quillomar::client::bridge {
struct ConnectErrorInfo;
}  // namespace quillomar::client::bridge

/// Classifies failed connections to remote computers, and explains them to the user.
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
    WrongClock,
    NoIpv4,  ///< relays have only IPv4 addresses
    HostUpgradeRequired,
    HostBelowVersionFloor,
    Other,
    // The host has answered, but rejects the connection at the moment
    HostBusy,      ///< another controller is using it
    HostDismissed  ///< its local user has recently ended the session
};

struct ConnectFailure {
    ConnectFailureKind kind = ConnectFailureKind::Other;
    std::string code = "connect_failed";              ///< error code of the client library
    std::string detail = "connect_failed";            ///< technical details
    std::optional<std::string> os_error = {};         ///< the operating system's error number
    std::optional<std::string> hardware_reason = {};  ///< for controller_hardware_reason_text()
    bool operator==(const ConnectFailure&) const = default;
};

/// Classifies an error of the client library. Returns a general failure if there is no error.
ConnectFailure classify_connect_failure(const std::optional<client::bridge::ConnectErrorInfo>& error);

LocalizedText connect_failure_text(const ConnectFailure& failure);

}  // namespace quillomar::app
