#include "protocol/relay/tunnel_frame.h"

namespace quillomar::protocol {
namespace {

using namespace tunnel;

constexpr std::size_t kMaxMessageLen = 1024;
constexpr std::uint8_t kLastReason = 3;

/// Writes the fields of a frame after its type, which is its index in the variant plus 1.
struct BodyWriter {
    base::ByteWriter& out;

    void operator()(const Open& open) {
        out.u32(open.stream_id).u8(static_cast<std::uint8_t>(open.kind)).u64(open.key).u32(open.tag);
    }
    void operator()(const Data& data) { out.u32(data.stream_id).bytes(data.payload); }
    void operator()(const Credit& credit) { out.u32(credit.stream_id).u32(credit.bytes); }
    void operator()(const Close& close) {
        out.u32(close.stream_id).u8(static_cast<std::uint8_t>(close.reason + 1));
    }
    void operator()(const CloseAck& ack) { out.u32(ack.stream_id).u64(ack.bytes_sent); }
    void operator()(const Ping&) {}
    void operator()(const Pong&) {}
    void operator()(const Message& message) { out.bytes(message.payload); }
};

std::optional<TunnelFrame> read_fields(std::uint8_t type, base::ByteReader& in) {
    switch (type) {
        case 1: {
            Open open;
            open.stream_id = in.u32();
            const auto kind = base::enumerator<StreamKind>(in.u8());
            if (!kind) return std::nullopt;
            open.kind = *kind;
            open.key = in.u64();
            open.tag = in.u32();
            return open;
        }
        case 2: {
            std::uint32_t stream_id = in.u32();
            return Data{stream_id, to_bytes(in.rest())};
        }
        case 3: {
            std::uint32_t stream_id = in.u32();
            return Credit{stream_id, in.u32()};
        }
        case 4: {
            std::uint32_t stream_id = in.u32();
            std::uint8_t reason = in.u8();
            if (reason < 1 || reason > kLastReason + 1) return std::nullopt;
            return Close{stream_id, static_cast<std::uint8_t>(reason - 1)};
        }
        case 5: {
            std::uint32_t stream_id = in.u32();
            return CloseAck{stream_id, in.u64()};
        }
        case 6: return Ping{};
        case 7: return Pong{};
        case 8:
            if (in.remaining() > kMaxMessageLen) return std::nullopt;
            return Message{to_bytes(in.rest())};
        default: return std::nullopt;
    }
}

}  // namespace

std::optional<Bytes> encode_tunnel_frame(const TunnelFrame& frame) {
    const Message* message = std::get_if<Message>(&frame);
    if (message != nullptr && message->payload.size() > kMaxMessageLen) return std::nullopt;

    Bytes bytes;
    base::ByteWriter out(bytes);
    out.u32(0).u8(static_cast<std::uint8_t>(frame.index() + 1));
    std::visit(BodyWriter{out}, frame);
    std::size_t body_len = bytes.size() - 4;
    if (body_len > kMaxTunnelBodyLen) return std::nullopt;
    base::put_big_endian(bytes.data(), static_cast<std::uint32_t>(body_len));
    return bytes;
}

std::optional<TunnelFrame> decode_tunnel_body(ByteView body) {
    if (body.size() > kMaxTunnelBodyLen) return std::nullopt;
    base::ByteReader in(body);
    std::uint8_t type = in.u8();
    auto frame = read_fields(type, in);
    if (!in.finished()) return std::nullopt;
    return frame;
}

}  // namespace quillomar::protocol
