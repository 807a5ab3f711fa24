#include <cstdlib>

#include "base/crc32c.h"
#include "base/json_value.h"
#include "canonical/cbor_decoder.h"
#include "canonical/cbor_encoder.h"
#include "canonical/host_enrollment_binding.h"
#include "canonical/schema.h"
#include "canonical/trust_snapshot_v4.h"
#include "codec/access_units.h"
#include "protocol/audio/audio_packets.h"
#include "protocol/clipboard/clipboard.h"
#include "protocol/control/codec_capabilities.h"
#include "protocol/control/control_close.h"
#include "protocol/control/display_negotiation.h"
#include "protocol/control/display_resolution.h"
#include "protocol/control/host_info.h"
#include "protocol/control/test_delay.h"
#include "protocol/control/video_options.h"
#include "protocol/files/file_messages.h"
#include "protocol/frame.h"
#include "protocol/handshake/auth_password.h"
#include "protocol/handshake/enveloped_handshake.h"
#include "protocol/handshake/handshake_chunks.h"
#include "protocol/handshake/handshake_records.h"
#include "protocol/handshake/source_cookie.h"
#include "protocol/input/input_ack.h"
#include "protocol/input/input_events.h"
#include "protocol/input/input_lease.h"
#include "protocol/relay/address_challenge.h"
#include "protocol/relay/federated_reply.h"
#include "protocol/relay/federation_request.h"
#include "protocol/relay/home_status.h"
#include "protocol/relay/peer_record.h"
#include "protocol/relay/punch_instruction.h"
#include "protocol/relay/registration_status.h"
#include "protocol/relay/relay_attach.h"
#include "protocol/relay/relay_keepalive.h"
#include "protocol/relay/rendezvous_request.h"
#include "protocol/relay/snapshot_field.h"
#include "protocol/relay/stun_binding.h"
#include "protocol/relay/tunnel_frame.h"
#include "protocol/video/cursor.h"
#include "protocol/video/video_reassembler.h"

using namespace quillomar;

namespace {

Bytes value_of(Bytes encoded) { return encoded; }
template <typename Error>
Bytes value_of(std::expected<Bytes, Error> encoded) {
    return encoded ? *std::move(encoded) : (std::abort(), Bytes());
}

/// Checks that the encoder can write every message that the decoder accepts, and that decoding the result
/// returns the same message.
template <typename Message>
void check_round_trip(ByteView input) {
    auto message = Message::decode(input);
    if (message && Message::decode(value_of(message->encode())) != message) std::abort();
}

void read_control_and_input(ByteView input) {
    check_round_trip<protocol::CodecCapabilities>(input);
    check_round_trip<protocol::TestDelayBody>(input);
    check_round_trip<protocol::VideoOptionsBody>(input);
    check_round_trip<protocol::SetDisplayResolutionBody>(input);
    check_round_trip<protocol::SupportedResolutionsBody>(input);
    check_round_trip<protocol::HostInfoBody>(input);
    check_round_trip<protocol::HintBody>(input);
    check_round_trip<protocol::AckBody>(input);
    check_round_trip<protocol::DisplaySizeChangedBody>(input);
    check_round_trip<protocol::CursorPosition>(input);
    check_round_trip<protocol::CursorShape>(input);
    check_round_trip<protocol::CursorShapeChunk>(input);
    check_round_trip<protocol::InputEventPacket>(input);
    check_round_trip<protocol::InputAck>(input);
    (void)protocol::HostInfoRequestBody::decode(input);
    (void)protocol::ControlCloseBody::decode(input);
    (void)protocol::InputLeaseBody::decode(input);
    (void)protocol::HostVersion::parse(text_of(input));
}

/// Checks that a valid document has only one encoding, and that all schemas can validate it.
void read_document(ByteView input) {
    using namespace canonical;
    (void)parse_trust_snapshot_v4(input);
    (void)parse_host_enrollment_binding_v1(input);
    auto document = decode_canonical_limited(input);
    if (!document) return;
    if (encode_canonical(*document) != to_bytes(input)) std::abort();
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
    (void)protocol::HsChunkPacket::decode(input);
}

/// Assembles handshake messages from chunks that overlap, repeat and contradict each other.
void reassemble_handshake(ByteView input) {
    constexpr std::size_t kMaxLen = 64;
    protocol::HsChunkReassembler reassembler(kMaxLen);
    base::ByteReader reader(input);
    while (reader.remaining() >= 2) {
        const std::uint8_t place = reader.u8(), size = reader.u8();
        protocol::HsChunkPacket chunk;
        chunk.message_id = place % 32u;  // more than it keeps
        chunk.chunk_offset = place / 32u;
        chunk.data.resize(1 + size % 8);
        chunk.chunk_count = 1 + size / 8 % 4;
        chunk.total_len = 8 + size / 32 % 2;
        const auto message = reassembler.feed(std::move(chunk));
        if (message && *message && (*message)->bytes.size() > kMaxLen) std::abort();
    }
}

/// Checks that a valid message has only one encoding.
template <typename Decoded, typename Encoded>
void check_unique_encoding(ByteView input, const Decoded& decoded,
                           Encoded (*encode)(const typename Decoded::value_type&)) {
    if (decoded && encode(*decoded) != to_bytes(input)) std::abort();
}

void read_relay_messages(ByteView input) {
    using namespace protocol;
    check_unique_encoding(input, decode_registration_v5(input), build_v5_registration);
    check_unique_encoding(input, parse_regstatus_v1(input), encode_regstatus_v1);
    check_unique_encoding(input, decode_keepalive_v3(input), encode_keepalive_v3);
    check_unique_encoding(input, parse_observed_addr_echo(input), encode_observed_addr_echo);
    check_unique_encoding(input, decode_tcp_attach_chreq_v1(input), encode_tcp_attach_chreq_v1);
    check_unique_encoding(input, decode_admission_material_push(input), encode_admission_material_push);
    check_unique_encoding(input, decode_zq_rv1_fed_request(input), encode_zq_rv1_fed_request);
    check_unique_encoding(input, decode_zq_rv1_fed_request_v2(input), encode_zq_rv1_fed_request_v2);
    check_unique_encoding(input, decode_fed_attempt_open_v1(input), encode_fed_attempt_open_v1);
    check_unique_encoding(input, decode_home_status(input), encode_home_status);
    (void)decode_registration_v2_v3(input);
    (void)decode_registration_v4(input);
    (void)decode_keepalive_v2(input);
    (void)decode_tcp_attach(input);
    (void)parse_tcp_attach_challenge_v1(input);
    (void)decode_envelope_body({0, base::crc32c(input)}, input);
    (void)parse_admission_material_ack(input);
    (void)decode_snapshot_field(input);
    (void)decode_zq_rv1_fed_attach(input);
    (void)decode_fed_home_reply_v1(input);
    (void)decode_tunnel_body(input);

    (void)parse_address_challenge(input);
    (void)parse_address_echo(input);
    (void)parse_stun_binding_response(input);
    (void)parse_rv1_request(input);
    (void)parse_rendezvous_reply_parts(input);
    (void)parse_federated_hint(input, {});
    (void)parse_fed_cookie_reply(input, {});
    (void)parse_fed_reply(input, {});
    (void)parse_punch_instruction(input);
    (void)decode_federation_delta(input);
}

void read_files(ByteView input) {
    (void)protocol::FileMessage::decode(protocol::PayloadType::FileOpen, input);
    (void)protocol::FileBlock::decode(input);
    (void)protocol::FileListDir::decode_body(input);
    (void)protocol::FileListDirResult::decode_body(input);
    (void)protocol::FileReadRequest::decode_body(input);
    (void)protocol::FileWriteDecision::decode_body(input);
    (void)protocol::FileBlockAck::decode_body(input);
    (void)protocol::FileDigest::decode_body(input);
    (void)protocol::FileDone::decode_body(input);
}

/// Reassembles chunks of a few frames of 8 bytes. Depending on the input, they overlap, repeat and contradict
/// each other.
void reassemble(ByteView input) {
    constexpr std::uint8_t kParity[] = {0, 0, 0x81, 0x82};
    protocol::Reassembler reassembler(16, 1s);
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
        if (chunk) (void)reassembler.feed(*chunk, now);
        (void)reassembler.missing_chunks(now);
    }
}

/// Checks that all parts of a video frame are within the frame.
void read_video_frame(ByteView input) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::H265}) {
        const auto unit = codec::AccessUnit::parse(codec, input);
        if (codec::slices_to_avcc(unit.slices).size() > 2 * input.size()) std::abort();
    }
}

}  // namespace

/// Passes the input to every decoder for data from untrusted peers.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    ByteView input(data, size);
    (void)base::parse_json(text_of(input));
    (void)protocol::Frame::decode(input);
    (void)protocol::decode_clipboard_wire(input);
    read_files(input);
    read_handshake(input);
    read_relay_messages(input);
    (void)protocol::VideoChunkPacket::decode(input, protocol::Frame::kFlagKeyframe);
    (void)protocol::VideoRepairNack::decode(input);
    (void)protocol::AudioOpusPacket::decode(input);
    reassemble(input);
    reassemble_handshake(input);
    read_video_frame(input);
    read_document(input);
    read_control_and_input(input);
    return 0;
}
