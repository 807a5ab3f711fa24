#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/clock.h"
#include "base/socket_address.h"
#include "crypto/suite.h"
#include "protocol/handshake/auth_password.h"
#include "transport/pop_selector.h"

namespace quillomar::client {

/// One request to connect to a host.
struct ConnectParams {
    std::string host_id;
    std::string client_id = {};           ///< the controlling device, for relays
    crypto::Secret32 device_signing_key;  ///< proves who the controller is, unless a custody signs
    std::optional<protocol::AuthPasswordSubmit> password;
    Duration timeout{};                      ///< for each step that waits for somebody; zero is refused
    base::SocketAddress local_bind_address;  ///< by default any that reaches the host
    std::optional<base::SocketAddress> direct_address;  ///< the host's own; no relay is asked then
    std::optional<base::SocketAddress> pop_override;    ///< the relay to ask, whichever is nearest
    std::uint64_t connection_id = 0;                    ///< 0: the one that the host's id gives

    transport::PopSelectorConfig pop_selector = {};
    std::optional<protocol::PopDirectoryPayload> fetched_directory = {};  ///< in place of the built-in one
    bool connect_rv2_required = false;  ///< the account wants answers of relays to be bound to the question
};

}  // namespace quillomar::client
