#pragma once

#include "protocol/handshake/auth_password.h"
#include "transport/channel_cipher.h"
#include "transport/connect_error.h"
#include "transport/handshake_wait.h"

namespace quillomar::transport {

/// Shows the host a password or a one-time code, encrypted, and waits for its answer.
Outcome<ConnectError> authorize_with_password(HandshakeLink& link, ChannelCipher& to_host,
                                              ChannelCipher& to_controller,
                                              const protocol::AuthPasswordSubmit& password);

}  // namespace quillomar::transport
