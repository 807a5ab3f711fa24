#include <cstdlib>

#include "base/json_value.h"
#include "canonical/cbor_decoder.h"
#include "canonical/cbor_encoder.h"
#include "canonical/schema.h"
#include "protocol/audio_packets.h"
#include "protocol/auth_password.h"
#include "protocol/clipboard.h"
#include "protocol/codec_capabilities.h"
#include "protocol/control_close.h"
#include "protocol/cursor.h"
#include "protocol/display_negotiation.h"
#include "protocol/display_resolution.h"
#include "protocol/enveloped_handshake.h"
#include "protocol/file_messages.h"
#include "protocol/frame.h"
#include "protocol/handshake_chunks.h"
#include "protocol/handshake_records.h"
#include "protocol/host_info.h"
#include "protocol/input_ack.h"
#include "protocol/input_events.h"
#include "protocol/input_lease.h"
#include "protocol/source_cookie.h"
#include "protocol/test_delay.h"
#include "protocol/video_options.h"
#include "protocol/video_reassembler.h"

using namespace quillomar;

namespace {

Bytes value_of(Bytes encoded) { return encoded; }
template <typename Error>
Bytes value_of(std::expected<Bytes, Error> encoded) {
    return encoded ? *std::move(encoded) : (std::abort(), Bytes());
}

/// What a decoder accepts, the encoder can write, and the decoder reads the same from it.
template <typename Message>
void decode_and_back(ByteView input) {
    auto message = Message::decode(input);
    if (message && Message::decode(value_of(message->encode())) != message) std::abort();
}

void read_control_and_input(ByteView input) {
    decode_and_back<protocol::CodecCapabilities>(input);
    decode_and_back<protocol::TestDelayBody>(input);
    decode_and_back<protocol::VideoOptionsBody>(input);
    decode_and_back<protocol::SetDisplayResolutionBody>(input);
    decode_and_back<protocol::SupportedResolutionsBody>(input);
    decode_and_back<protocol::HostInfoBody>(input);
    decode_and_back<protocol::HintBody>(input);
    decode_and_back<protocol::AckBody>(input);
    decode_and_back<protocol::DisplaySizeChangedBody>(input);
    decode_and_back<protocol::CursorPosition>(input);
    decode_and_back<protocol::CursorShape>(input);
    decode_and_back<protocol::CursorShapeChunk>(input);
    decode_and_back<protocol::InputEventPacket>(input);
    decode_and_back<protocol::InputAck>(input);
    (void)protocol::HostInfoRequestBody::decode(input);
    (void)protocol::ControlCloseBody::decode(input);
    (void)protocol::InputLeaseBody::decode(input);
    (void)protocol::HostVersion::parse(text_of(input));
}

/// A document that decodes has no second encoding, and every schema can judge it.
void read_document(ByteView input) {
    using namespace canonical;
    auto document = decode_canonical_limited(input);
    if (!document) return;
    if (encode_canonical(*document) != Bytes(input.begin(), input.end())) std::abort();
    for (const Schemas* family :
         {&trust_snapshot_schemas(), &enrollment_schemas(), &decision_schemas(), &governance_schemas()}) {
        for (const Schema& schema : *family) (void)validate_phase0_body(schema.name, *document);
    }
}

void read_handshake(ByteView input) {
    (void)protocol::parse_client_hello_v3(input);
    (void)protocol::parse_hello_retry_cookie(input);
    (void)protocol::parse_host_hello_v2(input, {});
    (void)protocol::parse_host_capability_v1(input);
    (void)protocol::parse_client_auth_v2(input);
    (void)protocol::SourceCookie::decode(input);
    (void)protocol::enveloped::HandshakeMessage::decode(input);
    (void)protocol::parse_auth_password_submit(input);
    (void)protocol::parse_auth_password_result(input);
    if (auto chunk = protocol::HsChunkPacket::decode(input)) {
        (void)protocol::HsChunkReassembler(65536).feed(*std::move(chunk));
    }
}

void read_files(ByteView input) {
    (void)protocol::FileMessage::decode(protocol::PayloadType::FileOpen, input);
    (void)protocol::FileBlock::decode(input);
    (void)protocol::FileListDir::decode_body(input);
    (void)protocol::FileListDirResult::decode_body(input);
    (void)protocol::FileReadRequest::decode_body(input);
    (void)protocol::FileWriteDecision::decode_body(input);
    (void)protocol::FileDigest::decode_body(input);
    (void)protocol::FileDone::decode_body(input);
}

/// Chunks of a few frames of 8 bytes that overlap, repeat and contradict each other as the input says.
void reassemble(ByteView input) {
    constexpr std::uint8_t kParity[] = {0, 0, 0x81, 0x82};
    protocol::Reassembler reassembler(16, 1000);
    base::ByteReader reader(input);
    while (reader.remaining() >= 2) {
        std::uint8_t place = reader.u8();
        std::uint8_t content = reader.u8();
        protocol::VideoChunkHeader header{.frame_id = place % 4u, .coded_frame_bytes = 8};
        header.offset = place / 4 % 8;
        header.chunk_bytes = place / 32 + 1;
        header.fec_flags = kParity[content % 4];
        std::uint16_t frame_flags = protocol::Frame::kFlagKeyframe;
        if (!header.is_parity() && header.offset + header.chunk_bytes == 8) {
            frame_flags |= protocol::Frame::kFlagEndOfFrame;
        }
        Bytes payload(protocol::VideoChunkHeader::kLen + header.chunk_bytes, content / 32);
        header.write(std::span(payload).first<protocol::VideoChunkHeader::kLen>());
        auto chunk = protocol::VideoChunkPacket::decode(payload, frame_flags);
        Instant now(std::chrono::milliseconds(reader.position()));
        if (chunk) (void)reassembler.feed(*chunk, reader.position(), now);
        (void)reassembler.missing_chunks(now);
    }
}

}  // namespace

/// Hands the same input to every decoder of what strangers can send.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    ByteView input(data, size);
    (void)base::parse_json(text_of(input));
    (void)protocol::Frame::decode(input);
    (void)protocol::decode_clipboard_wire(input);
    read_files(input);
    read_handshake(input);
    (void)protocol::VideoChunkPacket::decode(input, protocol::Frame::kFlagKeyframe);
    (void)protocol::VideoRepairNack::decode(input);
    (void)protocol::AudioOpusPacket::decode(input);
    reassemble(input);
    read_document(input);
    read_control_and_input(input);
    return 0;
}
