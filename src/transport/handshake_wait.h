#pragma once

#include <cstdint>
#include <expected>
#include <vector>

#include "protocol/handshake/handshake_records.h"
#include "transport/connect_error.h"
#include "transport/frame_transport.h"

namespace quillomar::transport {

/// What the steps of one controller's handshake share.
struct HandshakeLink {
    FrameTransport& transport;
    std::uint64_t connection_id;
    Duration patience;         ///< with a host that says nothing at all
    std::vector<Bytes> taken;  ///< the host's messages so far: the network may deliver them again
};

/// Waits for a message of the host, for up to 5 seconds past frames that have nothing to do with it. With a
/// nonce, answers to other attempts are among those, and the host's refusal ends the wait.
std::expected<protocol::Frame, ConnectError> recv_expect_draining_stale_with_nonce(
    HandshakeLink& link, protocol::PayloadType expected, const protocol::CandidateNonce* nonce);

}  // namespace quillomar::transport
