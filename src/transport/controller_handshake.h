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
    std::string host_id;  ///< the host that must answer
    std::optional<protocol::AuthPasswordSubmit> password;
    std::optional<protocol::CandidateNonce> candidate_nonce;  ///< set if a relay already knows this attempt
    Duration timeout = 5s;                                    ///< maximum wait for each answer of the host
};

struct ControllerSessions {
    ChannelCipher to_host;
    ChannelCipher to_controller;
};

/// Authenticates the host and the controller to each other, and derives the session's keys. Blocks until the
/// handshake is complete, within the limits of recv_expect_draining_stale_with_nonce().
std::expected<ControllerSessions, ConnectError> run_controller_handshake(
    FrameTransport& transport, const ConnectionSigner& signer, const ControllerHandshakeRequest& request,
    const crypto::CryptoSuite& suite = crypto::default_suite());

}  // namespace quillomar::transport
