#pragma once

#include "protocol/auth_password.h"
#include "transport/connect_error.h"
#include "transport/handshake_wait.h"
#include "transport/session_encryption.h"

namespace quillomar::transport {

/// Shows the host a password or a one-time code, encrypted, and waits for its answer.
Outcome<ConnectError> authorize_with_password(HandshakeLink& link, Session& to_host, Session& to_controller,
                                              const protocol::AuthPasswordSubmit& password);

}  // namespace quillomar::transport
