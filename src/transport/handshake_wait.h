#pragma once

#include <cstdint>
#include <expected>
#include <vector>

#include "protocol/handshake/handshake_records.h"
#include "transport/connect_error.h"
#include "transport/frame_transport.h"

namespace quillomar::transport {

/// State that all steps of a controller's handshake share.
struct HandshakeLink {
    FrameTransport& transport;
    std::uint64_t connection_id;
    Duration timeout;                      ///< timeout for a host that doesn't answer at all
    std::vector<Bytes> received_messages;  ///< to recognize those that the network delivers again
};

/// Waits for a message of the host, for up to 5 seconds, and skips unrelated frames. If `nonce` is set,
/// answers to other attempts are skipped, too, and a refusal by the host ends the wait.
std::expected<protocol::Frame, ConnectError> recv_expect_draining_stale_with_nonce(
    HandshakeLink& link, protocol::PayloadType expected, const protocol::CandidateNonce* nonce);

}  // namespace quillomar::transport
