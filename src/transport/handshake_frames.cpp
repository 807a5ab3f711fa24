#include "transport/handshake_frames.h"

#include <fmt/format.h>

#include "base/crc32c.h"
#include "protocol/handshake/handshake_chunks.h"

namespace quillomar::transport {

using protocol::Frame;
using protocol::PayloadType;

namespace {

Frame plain_frame(std::uint64_t connection_id, PayloadType type, std::uint64_t seq, Bytes payload) {
    Frame frame;
    frame.connection_id = connection_id;
    frame.session_marker = Frame::kMarkerV2;
    frame.seq = seq;
    frame.payload_type = type;
    frame.payload = std::move(payload);
    return frame;
}

}  // namespace

Frame handshake_frame(std::uint64_t connection_id, PayloadType type, std::uint64_t seq, Bytes payload) {
    Frame frame = plain_frame(connection_id, type, seq, std::move(payload));
    frame.extensions.push_back(protocol::Extension::session());
    return frame;
}

Outcome<std::string> send_handshake_chunked(const FrameSend& send, PayloadType type, std::uint64_t seq,
                                            ByteView message, std::uint64_t connection_id) {
    constexpr std::size_t kMaxPayloadLen = Frame::kMaxLen - Frame::kHeaderLen;
    auto error = [&](std::string_view step, const std::string& reason) {
        return fail(fmt::format("{} {}: {}", step, base::debug(type), reason));
    };
    if (type != PayloadType::HsHostHello || message.size() <= kMaxPayloadLen) {
        const auto sent = send(plain_frame(connection_id, type, seq, {message.begin(), message.end()}));
        if (!sent) return error("send", sent.error());
        return {};
    }
    // Each message has a different id, because chunks of an earlier attempt may still arrive.
    const std::uint32_t message_id = base::crc32c(message);
    auto chunks = protocol::fragment_handshake_message(message_id, static_cast<std::uint16_t>(type), message);
    if (!chunks) return error("fragment", base::debug(chunks.error()));
    for (Bytes& chunk : *chunks) {
        const auto sent = send(plain_frame(connection_id, PayloadType::HsChunk, seq, std::move(chunk)));
        if (!sent) return error("send chunked", sent.error());
    }
    return {};
}

}  // namespace quillomar::transport
