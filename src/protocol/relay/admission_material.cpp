#include "protocol/relay/admission_material.h"

#include "base/crc32c.h"

namespace quillomar::protocol {
namespace {

constexpr std::string_view kPushTag = "ZQPOP-ADMISSION-MATERIAL-v1";
constexpr std::string_view kAckTag = "ZQPOP-ADMISSION-MATACK-v1";

constexpr std::uint16_t kEnvelopeVersion = 1;
constexpr std::uint32_t kEnvelopeFields = 5;
constexpr std::size_t kMaxBodyLen = 16384;
constexpr std::size_t kMaxSnapshotLen = 12288;
constexpr std::size_t kMaxBindingLen = 2048;

/// Writes the five fields in the order in which they are sent and hashed.
void write_material(RelayWriter& out, const AdmissionMaterial& material) {
    out.long_bytes(material.snapshot).bytes(material.snapshot_signer).bytes(material.snapshot_signature);
    out.long_bytes(material.host_binding).bytes(material.host_binding_signature);
}

void write_push(RelayWriter& out, const AdmissionMaterialPush& push) {
    out.long_text(push.host_id).bytes(push.host_public_key).u64(push.timestamp_us).u64(push.nonce);
    out.bytes(push.attach_challenge).bytes(push.material_digest);
}

}  // namespace

crypto::Hash admission_material_record(const AdmissionMaterial& material) {
    RelayWriter out("ZQ-ADMISSION-MATERIAL-v1");
    write_material(out, material);
    return crypto::default_suite().transcript_hash(out.take());
}

Bytes admission_material_push_preimage(const AdmissionMaterialPush& push) {
    RelayWriter out("ZQ-ADMISSION-MATERIAL-PUSH-v1");
    write_push(out, push);
    return out.take();
}

Bytes encode_admission_material_push(const AdmissionMaterialPush& push) {
    RelayWriter out(kPushTag);
    write_push(out, push);
    return out.bytes(push.signature).take();
}

std::expected<AdmissionMaterialPush, RegistrationV5Error> decode_admission_material_push(ByteView payload) {
    if (!has_tag(payload, kPushTag)) return fail(RegistrationV5Error::NotV5);
    ByteCursor in(payload.subspan(kPushTag.size()));
    AdmissionMaterialPush push;
    push.host_id = in.read_string();
    push.host_public_key = in.array<32>();
    push.timestamp_us = in.u64();
    push.nonce = in.u64();
    push.attach_challenge = in.array<32>();
    push.material_digest = in.array<32>();
    push.signature = in.array<64>();
    return in.finish<RegistrationV5Error>(std::move(push));
}

std::expected<Bytes, EnvelopeError> encode_admission_envelope(const AdmissionMaterial& material) {
    if (material.snapshot.size() > kMaxSnapshotLen || material.host_binding.size() > kMaxBindingLen) {
        return fail(envelope_error::FieldTooLarge{});
    }
    RelayWriter body;
    write_material(body, material);
    Bytes fields = body.take();

    RelayWriter out;
    out.u32(EnvelopePrelude::kDiscriminator).u16(kEnvelopeVersion).u16(0);
    out.u32(static_cast<std::uint32_t>(fields.size())).u32(kEnvelopeFields).u32(0).u32(base::crc32c(fields));
    return out.bytes(fields).take();
}

std::expected<EnvelopePrelude, EnvelopeError> decode_envelope_prelude(
    std::span<const std::uint8_t, 24> bytes) {
    base::ByteReader in(bytes);
    EnvelopePrelude prelude;
    std::uint32_t discriminator = in.u32();
    std::uint16_t version = in.u16();
    in.u16();
    prelude.body_length = in.u32();
    std::uint32_t fields = in.u32();
    in.u32();
    prelude.body_crc = in.u32();

    if (discriminator != EnvelopePrelude::kDiscriminator) {
        return fail(envelope_error::UnknownDiscriminator{discriminator});
    }
    if (version != kEnvelopeVersion) return fail(envelope_error::UnsupportedVersion{version});
    if (fields != kEnvelopeFields) return fail(envelope_error::BadFieldCount{fields});
    if (prelude.body_length == 0 || prelude.body_length > kMaxBodyLen) {
        return fail(envelope_error::BodyTooLarge{prelude.body_length});
    }
    return prelude;
}

std::expected<AdmissionMaterial, EnvelopeError> decode_envelope_body(const EnvelopePrelude& prelude,
                                                                     ByteView body) {
    if (base::crc32c(body) != prelude.body_crc) return fail(envelope_error::CrcMismatch{});
    base::ByteReader in(body);
    AdmissionMaterial material;
    std::uint32_t snapshot_len = in.u32();
    if (snapshot_len > kMaxSnapshotLen) return fail(envelope_error::FieldTooLarge{});
    material.snapshot = to_bytes(in.take(snapshot_len));
    material.snapshot_signer = in.array<60>();
    material.snapshot_signature = in.array<64>();
    std::uint32_t binding_len = in.u32();
    if (binding_len > kMaxBindingLen) return fail(envelope_error::FieldTooLarge{});
    material.host_binding = to_bytes(in.take(binding_len));
    material.host_binding_signature = in.array<64>();
    if (!in.finished()) return fail(envelope_error::Malformed{});
    return material;
}

Bytes encode_admission_material_ack(const AdmissionMaterialAck& ack) {
    return RelayWriter(kAckTag).bytes(ack.material_digest).u8(ack.cached ? 1 : 0).take();
}

std::expected<AdmissionMaterialAck, RegistrationV5Error> parse_admission_material_ack(ByteView payload) {
    if (!has_tag(payload, kAckTag)) return fail(RegistrationV5Error::NotV5);
    ByteCursor in(payload.subspan(kAckTag.size()));
    AdmissionMaterialAck ack;
    ack.material_digest = in.array<32>();
    std::uint8_t status = in.u8();
    if (status > 1) in.refuse();
    ack.cached = status == 1;
    return in.finish<RegistrationV5Error>(ack);
}

}  // namespace quillomar::protocol
