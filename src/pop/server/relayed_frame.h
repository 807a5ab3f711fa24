#pragma once

#include "protocol/frame.h"

namespace quillomar::pop {

/// A frame that the relay forwards: its header, and the datagram that contains it.
struct RelayedFrame {
    protocol::FrameHeader header;
    ByteView datagram;

    /// Doesn't parse the extensions and accepts unknown payload types, because only the peers need them.
    static std::expected<RelayedFrame, protocol::ProtocolError> read(ByteView datagram);

    ByteView payload() const { return datagram.last(header.payload_len); }
};

}  // namespace quillomar::pop
