#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "protocol/handshake/auth_password.h"
#include "protocol/handshake/handshake_records.h"
#include "transport/channel_cipher.h"
#include "transport/connect_error.h"
#include "transport/connection_signer.h"
#include "transport/frame_transport.h"

namespace quillomar::transport {

struct ControllerHandshakeRequest {
    std::uint64_t connection_id = 0;
    std::string host_id;  ///< who must answer
    std::optional<protocol::AuthPasswordSubmit> password;
    std::optional<protocol::CandidateNonce> candidate_nonce;  ///< when a relay knows this attempt already
    Duration patience = 5s;                                   ///< for each answer of the host
};

struct ControllerSessions {
    ChannelCipher to_host;
    ChannelCipher to_controller;
};

/// Proves the host's identity to the controller and the controller's to the host, and agrees on the session's
/// keys. Blocks for as long as the host takes to answer, within the limits of
/// recv_expect_draining_stale_with_nonce.
std::expected<ControllerSessions, ConnectError> run_controller_handshake(
    FrameTransport& transport, const ConnectionSigner& signer, const ControllerHandshakeRequest& request,
    const crypto::CryptoSuite& suite = crypto::default_suite());

}  // namespace quillomar::transport
