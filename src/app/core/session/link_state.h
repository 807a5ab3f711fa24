#pragma once

#include <QString>
#include <optional>

#include "app/core/common/words.h"
#include "base/debug_form.h"
#include "client/bridge/session_records.h"

/// How the connection to a remote computer is doing.
namespace quillomar::app {

namespace bridge = client::bridge;

enum class SessionLinkState { Connecting, Reconnecting, Connected, Fault, Lost };
DEBUG_ENUM(SessionLinkState, Connecting, Reconnecting, Connected, Fault, Lost)
const Text& link_state_text(SessionLinkState state);

/// What is wrong while the connection itself holds. The next picture clears it.
enum class SessionFault { Frame, VideoOptions };
DEBUG_ENUM(SessionFault, Frame, VideoOptions)
Words fault_text(SessionFault fault, const QString& detail);

/// Why the remote computer had to end the session, if it can't show its screen. To connect again by ourselves
/// wouldn't help then.
struct HostScreenFailure {
    Words text;
    QString details;  ///< for experts
};
std::optional<HostScreenFailure> classify_host_screen_failure(const bridge::SessionLinkLost& lost);

}  // namespace quillomar::app
