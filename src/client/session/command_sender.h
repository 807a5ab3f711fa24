#pragma once

#include <memory>
#include <variant>

#include "client/link/outbound_arbiter.h"
#include "client/session/session_state.h"
#include "protocol/control/display_resolution.h"
#include "protocol/control/video_options.h"
#include "protocol/input/input_events.h"

namespace quillomar::client {

/// Commands of the user interface to a session.
namespace session_command {

/// The session assigns the event's id, except for pointer moves, which may get lost.
struct Input {
    protocol::InputEventPacket event;
};
struct Clipboard {
    std::string text;
};
struct VideoOptions {
    protocol::VideoOptionsBody options;
};
struct SetDisplayResolution {
    protocol::SetDisplayResolutionBody request;
};
struct CancelFileTransfer {
    std::uint64_t transfer_id;
};
/// Sets whether the user can see the video. If not, the host sends only two frames per second.
struct SetVisible {
    bool visible;
};
struct Close {
    std::uint16_t code = protocol::ControlCloseBody::kNormal;
};

}  // namespace session_command

using SessionCommand =
    std::variant<session_command::Input, session_command::Clipboard, session_command::VideoOptions,
                 session_command::SetDisplayResolution, session_command::CancelFileTransfer,
                 session_command::SetVisible, session_command::Close>;

/// Returns the command that sends an input event, for the first time or again.
OutboundCommand input_command(Bytes payload, std::uint64_t timestamp_us);

/// Sends the events that the host can buffer now.
Outcome<transport::ConnectError> send_pending_input(InputPendingWindow& window,
                                                    const OutboundArbiter& outbound, Instant now);

OutboundCommand close_command(std::uint16_t code);

/// Returns an error unless the host's version was accepted. Input and video are not allowed before.
Outcome<transport::ConnectError> check_host_verdict(const SessionState& state);

/// Converts commands of the user interface to messages for the host. Cheap to copy. Doesn't block.
/// Thread-safe.
class SessionCommandSender {
 public:
    SessionCommandSender(OutboundArbiter outbound, std::shared_ptr<SessionState> state)
        : outbound_(std::move(outbound)), state_(std::move(state)) {}

    Outcome<transport::ConnectError> send(const SessionCommand& command) const;

 private:
    using Result = Outcome<transport::ConnectError>;
    Result run(const session_command::Input& input) const;
    Result run(const session_command::Clipboard& clipboard) const;
    Result run(const session_command::VideoOptions& command) const;
    Result run(const session_command::SetDisplayResolution& command) const;
    Result run(const session_command::CancelFileTransfer& cancel) const;
    Result run(const session_command::SetVisible& command) const;
    Result run(const session_command::Close& close) const;

    OutboundArbiter outbound_;
    std::shared_ptr<SessionState> state_;
};

}  // namespace quillomar::client
