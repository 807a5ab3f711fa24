#include "protocol/frame.h"

#include <algorithm>
#include <limits>

#include "base/result.h"

namespace quillomar::protocol {
namespace {

using namespace protocol_error;

constexpr std::uint8_t kMagic[2] = {'Z', 'Q'};
constexpr std::uint8_t kVersion = 1;
constexpr std::uint16_t kLastKnownExtension = 6;

std::expected<std::size_t, ProtocolError> extensions_len(const std::vector<Extension>& extensions) {
    std::size_t total = 0;
    for (const Extension& extension : extensions) total += 4 + extension.value.size();
    if (total > Frame::kMaxExtensionsLen) return fail(ExtensionOverflow{total});
    return total;
}

Outcome<ProtocolError> decode_extensions(std::vector<Extension>& extensions, ByteView area) {
    base::ByteReader reader(area);
    std::size_t count = 0;
    while (reader.remaining() > 0) {
        std::uint16_t type = reader.u16();
        ByteView value = reader.take(reader.u16());
        if (!reader.ok()) return fail(TruncatedExtension{});
        if (count == extensions.size()) extensions.emplace_back();
        Extension& extension = extensions[count++];
        extension.ext_type = type;
        extension.value.assign(value.begin(), value.end());
        bool known = extension.number() >= 1 && extension.number() <= kLastKnownExtension;
        if ((type & Extension::kMandatory) != 0 && !known) {
            return fail(UnknownMandatoryExtension{extension.number()});
        }
    }
    extensions.resize(count);
    return {};
}

}  // namespace

Extension Extension::session() { return {kMandatory | 2, to_bytes(bytes_of("quillomar-v2-session"))}; }

std::optional<std::uint16_t> unknown_payload_type(ByteView datagram) {
    if (datagram.size() < Frame::kHeaderLen) return std::nullopt;
    const std::uint16_t number = base::ByteReader(datagram.subspan(36)).u16();
    if (payload_type_from_u16(number)) return std::nullopt;
    return number;
}

std::expected<FrameHeader, ProtocolError> FrameHeader::decode(ByteView datagram) {
    if (datagram.size() < kLen) return fail(PacketTooShort{datagram.size()});
    if (datagram.size() > Frame::kMaxLen) return fail(PacketTooLarge{datagram.size()});

    base::ByteReader reader(datagram.first(kLen));
    if (std::uint16_t magic = reader.u16(); magic != (kMagic[0] << 8 | kMagic[1]))
        return fail(BadMagic{magic});
    if (std::uint8_t version = reader.u8(); version != kVersion) return fail(UnsupportedVersion{version});
    if (std::uint8_t length = reader.u8(); length != kLen) return fail(BadHeaderLen{length});
    FrameHeader header;
    header.connection_id = reader.u64();
    header.session_marker = reader.u32();
    header.seq = reader.u64();
    header.timestamp_us = reader.u64();
    const std::uint8_t channel_number = reader.u8();
    const auto channel = base::enumerator<Channel>(channel_number);
    if (!channel) return fail(UnknownChannel{channel_number});
    header.channel = *channel;
    header.stream_id = reader.u8();
    header.flags = reader.u16();
    header.payload_type = reader.u16();
    header.extensions_len = reader.u16();
    header.payload_len = reader.u16();
    header.aux_a = reader.u64();
    header.aux_b = reader.u64();
    return header;
}

std::expected<void, ProtocolError> Frame::decode_into(Frame& frame, ByteView datagram) {
    TRY(const FrameHeader header, FrameHeader::decode(datagram));
    frame.connection_id = header.connection_id;
    frame.session_marker = header.session_marker;
    frame.seq = header.seq;
    frame.timestamp_us = header.timestamp_us;
    frame.channel = header.channel;
    frame.stream_id = header.stream_id;
    frame.flags = header.flags;
    TRY(frame.payload_type, payload_type_from_u16(header.payload_type));
    frame.aux_a = header.aux_a;
    frame.aux_b = header.aux_b;

    base::ByteReader reader(datagram.subspan(kHeaderLen));
    const std::size_t extensions_len = header.extensions_len;
    const std::size_t payload_len = header.payload_len;
    if (extensions_len > kMaxExtensionsLen) return fail(ExtensionOverflow{extensions_len});
    if (reader.remaining() < extensions_len) return fail(TruncatedExtension{});
    if (reader.remaining() != extensions_len + payload_len) return fail(TruncatedPayload{});
    TRY_DO(decode_extensions(frame.extensions, reader.take(extensions_len)));
    ByteView payload = reader.rest();
    frame.payload.assign(payload.begin(), payload.end());
    return {};
}

std::expected<Frame, ProtocolError> Frame::decode(ByteView datagram) {
    Frame frame;
    TRY_DO(decode_into(frame, datagram));
    return frame;
}

std::expected<std::size_t, ProtocolError> Frame::encoded_len() const {
    TRY(std::size_t extensions_size, extensions_len(extensions));
    return kHeaderLen + extensions_size + payload.size();
}

bool Frame::fits_one_packet() const {
    auto length = encoded_len();
    return length && *length <= kMaxLen;
}

void Frame::write_header(std::span<std::uint8_t, kHeaderLen> out, std::uint16_t extensions_size,
                         std::uint16_t payload_len) const {
    std::uint8_t* at = out.data();
    auto put = [&at](auto value) {
        base::put_big_endian(at, value);
        at += sizeof(value);
    };
    put(kMagic[0]);
    put(kMagic[1]);
    put(kVersion);
    put(static_cast<std::uint8_t>(kHeaderLen));
    put(connection_id);
    put(session_marker);
    put(seq);
    put(timestamp_us);
    put(static_cast<std::uint8_t>(channel));
    put(stream_id);
    put(flags);
    put(static_cast<std::uint16_t>(payload_type));
    put(extensions_size);
    put(payload_len);
    put(aux_a);
    put(aux_b);
}

std::expected<void, ProtocolError> Frame::encode_into(Bytes& out) const {
    out.clear();
    return append_to(out);
}

std::expected<void, ProtocolError> Frame::append_to(Bytes& out) const {
    TRY(std::size_t total, encoded_len());
    if (total > kMaxLen) return fail(PacketTooLarge{total});
    const std::size_t begin = out.size();
    if (begin == 0) out.reserve(total);
    out.resize(begin + kHeaderLen);
    write_header(std::span<std::uint8_t, kHeaderLen>(out.data() + begin, kHeaderLen),
                 static_cast<std::uint16_t>(total - kHeaderLen - payload.size()),
                 static_cast<std::uint16_t>(payload.size()));
    base::ByteWriter writer(out);
    for (const Extension& extension : extensions) {
        writer.u16(extension.ext_type)
            .u16(static_cast<std::uint16_t>(extension.value.size()))
            .bytes(extension.value);
    }
    writer.bytes(payload);
    return {};
}

std::expected<Bytes, ProtocolError> Frame::encode() const {
    Bytes out;
    TRY_DO(encode_into(out));
    return out;
}

}  // namespace quillomar::protocol
