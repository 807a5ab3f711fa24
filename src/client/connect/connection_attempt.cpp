#include "client/connect/connection_attempt.h"

#include "protocol/control/control_close.h"

namespace quillomar::client {

namespace connect_error = transport::connect_error;

std::optional<transport::ConnectError> refusal_in(const protocol::Frame& frame) {
    using protocol::ControlCloseBody;
    if (frame.payload_type != protocol::PayloadType::ControlClose) return std::nullopt;
    const auto body = ControlCloseBody::decode(frame.payload);
    if (body.code != ControlCloseBody::kHostBusy) return std::nullopt;
    if (body.detail == ControlCloseBody::kEndedByHostsUser) {
        return connect_error::Rendezvous{
            "host refused: its user has ended the session. It refuses this controller for 10 minutes"};
    }
    return connect_error::Rendezvous{"host busy: another controller holds this host"};
}

bool may_try_another_path(const ConnectionAttempt& attempt, const transport::ConnectError& error) {
    const bool host_has_answered =
        attempt.host_refused || std::holds_alternative<connect_error::HostAuthorizationDenied>(error);
    return !attempt.password_sent && !host_has_answered &&
           !std::holds_alternative<connect_error::CustodySignFailed>(error);
}

}  // namespace quillomar::client
