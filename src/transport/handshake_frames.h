#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "base/result.h"
#include "protocol/frame.h"

namespace quillomar::transport {

/// Returns an unencrypted frame with a message of the handshake.
protocol::Frame handshake_frame(std::uint64_t connection_id, protocol::PayloadType type, std::uint64_t seq,
                                Bytes payload);

/// Sends one frame to the peer. The error is a message for the log.
using FrameSend = std::function<Outcome<std::string>(const protocol::Frame&)>;

/// Sends a message of the host once. Splits a HostHello into chunks if it doesn't fit into one frame.
Outcome<std::string> send_handshake_chunked(const FrameSend& send, protocol::PayloadType type,
                                            std::uint64_t seq, ByteView message, std::uint64_t connection_id);

}  // namespace quillomar::transport
