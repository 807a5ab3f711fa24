#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "base/result.h"
#include "protocol/frame.h"

namespace quillomar::transport {

/// A message of the handshake in a frame of its own, which isn't encrypted.
protocol::Frame handshake_frame(std::uint64_t connection_id, protocol::PayloadType type, std::uint64_t seq,
                                Bytes payload);

/// Sends one frame to the peer, or says why not.
using FrameSend = std::function<Outcome<std::string>(const protocol::Frame&)>;

/// Sends a message of the host; a HostHello that doesn't fit one frame goes out in chunks. Nothing is
/// repeated.
Outcome<std::string> send_handshake_chunked(const FrameSend& send, protocol::PayloadType type,
                                            std::uint64_t seq, ByteView message, std::uint64_t connection_id);

}  // namespace quillomar::transport
