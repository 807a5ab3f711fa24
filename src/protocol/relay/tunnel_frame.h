#pragma once

#include <variant>

#include "base/debug_form.h"
#include "protocol/relay/relay_fields.h"

/// The frames in the tunnel between two relays: a 32-bit length, a type, and the type's fields.
namespace quillomar::protocol {

namespace tunnel {
/// A relay limits the number of pending streams, and closes each after 15 seconds unless it is established.
enum class StreamKind : std::uint8_t { Pending = 1, Established = 2 };

struct Open {
    std::uint32_t stream_id = 0;
    StreamKind kind = StreamKind::Pending;
    std::uint64_t key = 0;  ///< id of the host's connection, to limit its streams
    std::uint32_t tag = 0;  ///< always 0
    DEBUG_FIELDS(Open, stream_id, kind, key, tag)
};
struct Data {
    std::uint32_t stream_id = 0;
    Bytes payload;
    DEBUG_FIELDS(Data, stream_id, payload)
};
struct Credit {
    std::uint32_t stream_id = 0;
    std::uint32_t bytes = 0;
    DEBUG_FIELDS(Credit, stream_id, bytes)
};
struct Close {
    std::uint32_t stream_id = 0;
    std::uint8_t reason = 0;  ///< 0 to 3
    DEBUG_FIELDS(Close, stream_id, reason)
};
struct CloseAck {
    std::uint32_t stream_id = 0;
    std::uint64_t bytes_sent = 0;
    DEBUG_FIELDS(CloseAck, stream_id, bytes_sent)
};
struct Ping {
    DEBUG_NAME(Ping)
};
struct Pong {
    DEBUG_NAME(Pong)
};
struct Message {
    Bytes payload;
    DEBUG_FIELDS(Message, payload)
};
}  // namespace tunnel

using TunnelFrame = std::variant<tunnel::Open, tunnel::Data, tunnel::Credit, tunnel::Close, tunnel::CloseAck,
                                 tunnel::Ping, tunnel::Pong, tunnel::Message>;

constexpr std::size_t kMaxTunnelBodyLen = 16384;

/// Returns the frame including its length, or std::nullopt if its payload is too long for its type.
std::optional<Bytes> encode_tunnel_frame(const TunnelFrame& frame);
/// Decodes a frame without its length.
std::optional<TunnelFrame> decode_tunnel_body(ByteView body);

}  // namespace quillomar::protocol
