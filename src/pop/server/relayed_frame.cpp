#include "pop/server/relayed_frame.h"

#include "base/result.h"

namespace quillomar::pop {

std::expected<RelayedFrame, protocol::ProtocolError> RelayedFrame::read(ByteView datagram) {
    TRY(const protocol::FrameHeader header, protocol::FrameHeader::decode(datagram));
    if (header.extensions_len > protocol::Frame::kMaxExtensionsLen) {
        return fail(protocol::protocol_error::ExtensionOverflow{header.extensions_len});
    }
    const std::size_t length = protocol::FrameHeader::kLen + header.extensions_len + header.payload_len;
    if (datagram.size() != length) return fail(protocol::protocol_error::TruncatedPayload{});
    return RelayedFrame{header, datagram};
}

}  // namespace quillomar::pop
