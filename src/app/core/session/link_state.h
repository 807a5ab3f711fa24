#pragma once

#include <QString>
#include <optional>

#include "app/core/common/localized_text.h"
#include "base/debug_form.h"
#include "client/bridge/session_records.h"

/// The state of the connection to a remote computer.
namespace quillomar::app {

namespace bridge = client::bridge;

enum class SessionLinkState { Connecting, Reconnecting, Connected, Fault, Lost };
const Text& link_state_text(SessionLinkState state);

/// An error that doesn't affect the connection itself. Cleared by the next video frame.
enum class SessionFault { Frame, VideoOptions };
LocalizedText fault_text(SessionFault fault, const QString& detail);

/// The reason why the remote computer has ended the session: it can't show its screen. Reconnecting
/// automatically wouldn't help.
struct HostScreenFailure {
    LocalizedText text;
    QString details;  ///< technical details
};
std::optional<HostScreenFailure> classify_host_screen_failure(const bridge::SessionLinkLost& lost);

}  // namespace quillomar::app
