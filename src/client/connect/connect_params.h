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

/// A request to connect to a host.
struct ConnectParams {
    std::string host_id;
    std::string client_id = {};           ///< id of the controlling device, for relays
    crypto::Secret32 device_signing_key;  ///< proves the controller's identity, unless a custody signs
    std::optional<protocol::AuthPasswordSubmit> password;
    Duration timeout{};  ///< per step that waits for the host or a relay; zero is an error
    base::SocketAddress local_bind_address;             ///< default: any address
    std::optional<base::SocketAddress> direct_address;  ///< address of the host; connects without a relay
    std::optional<base::SocketAddress> pop_override;    ///< relay to use instead of the nearest one
    std::uint64_t connection_id = 0;                    ///< 0: derived from host_id

    transport::PopSelectorConfig pop_selector = {};
    std::optional<protocol::PopDirectoryPayload> fetched_directory = {};  ///< replaces the built-in directory
    /// the account requires that relays bind their answers to the request (rv=2)
    bool connect_rv2_required = false;
};

}  // namespace quillomar::client
