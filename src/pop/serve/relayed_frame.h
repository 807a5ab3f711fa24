#pragma once

#include "protocol/frame.h"

namespace quillomar::pop {

/// A frame on its way through the relay: what its header says, and the datagram that holds it.
struct RelayedFrame {
    protocol::FrameHeader header;
    ByteView datagram;

    /// Doesn't look into the extensions, nor ask whether it knows the payload's type: that is for the peers.
    static std::expected<RelayedFrame, protocol::ProtocolError> read(ByteView datagram);

    ByteView payload() const { return datagram.last(header.payload_len); }
};

}  // namespace quillomar::pop
