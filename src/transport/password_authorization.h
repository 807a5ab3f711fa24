#pragma once

#include "protocol/handshake/auth_password.h"
#include "transport/channel_cipher.h"
#include "transport/connect_error.h"
#include "transport/handshake_wait.h"

namespace quillomar::transport {

/// Sends a password or a one-time code to the host, encrypted, and waits for the answer.
Outcome<ConnectError> authorize_with_password(HandshakeLink& link, ChannelCipher& to_host,
                                              ChannelCipher& to_controller,
                                              const protocol::AuthPasswordSubmit& password);

}  // namespace quillomar::transport
