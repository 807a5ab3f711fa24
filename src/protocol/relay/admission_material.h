#pragma once

#include <variant>

#include "crypto/suite.h"
#include "protocol/relay/relay_errors.h"
#include "protocol/relay/relay_fields.h"

/// The documents that a host shows to a relay for its admission. The host sends them before it registers,
/// over its TCP connection to the relay: first a frame with a signed header, then an envelope with the
/// documents.
namespace quillomar::protocol {

/// The account's trust snapshot and the host's enrolment binding, both signed by the account.
struct AdmissionMaterial {
    Bytes snapshot;
    crypto::CanonicalPublicKey snapshot_signer{};
    crypto::Signature snapshot_signature{};
    Bytes host_binding;
    crypto::Signature host_binding_signature{};
    DEBUG_FIELDS(AdmissionMaterial, snapshot, snapshot_signer, snapshot_signature, host_binding,
                 host_binding_signature)
};

/// Returns the digest that identifies these documents in registrations, pushes, acknowledgements and caches.
crypto::Hash admission_material_record(const AdmissionMaterial& material);

/// The signed header of a push.
struct AdmissionMaterialPush {
    std::string host_id;
    crypto::Ed25519PublicKey host_public_key{};
    std::uint64_t timestamp_us = 0;
    std::uint64_t nonce = 0;
    Nonce32 attach_challenge{};  ///< challenge of the TCP connection on which the push is sent
    crypto::Hash material_digest{};
    crypto::Signature signature{};
    DEBUG_FIELDS(AdmissionMaterialPush, host_id, host_public_key, timestamp_us, nonce, attach_challenge,
                 material_digest, signature)
};
Bytes admission_material_push_preimage(const AdmissionMaterialPush& push);
Bytes encode_admission_material_push(const AdmissionMaterialPush& push);
/// Returns NotV5 if the payload isn't a push.
std::expected<AdmissionMaterialPush, RegistrationV5Error> decode_admission_material_push(ByteView payload);

/// The reasons why an envelope is invalid.
namespace envelope_error {
struct UnknownDiscriminator {
    std::uint32_t value;
    DEBUG_PAYLOAD(UnknownDiscriminator, value)
};
struct UnsupportedVersion {
    std::uint16_t version;
    DEBUG_PAYLOAD(UnsupportedVersion, version)
};
struct BadFieldCount {
    std::uint32_t count;
    DEBUG_PAYLOAD(BadFieldCount, count)
};
struct BodyTooLarge {
    std::size_t length;
    DEBUG_PAYLOAD(BodyTooLarge, length)
};
struct FieldTooLarge {
    DEBUG_NAME(FieldTooLarge)
};
struct CrcMismatch {
    DEBUG_NAME(CrcMismatch)
};
struct Malformed {
    DEBUG_NAME(Malformed)
};
}  // namespace envelope_error
using EnvelopeError =
    std::variant<envelope_error::UnknownDiscriminator, envelope_error::UnsupportedVersion,
                 envelope_error::BadFieldCount, envelope_error::BodyTooLarge, envelope_error::FieldTooLarge,
                 envelope_error::CrcMismatch, envelope_error::Malformed>;

/// The first 24 bytes of an envelope. The discriminator is in the place of a frame's length, and isn't a
/// valid length.
struct EnvelopePrelude {
    static constexpr std::size_t kLen = 24;
    static constexpr std::uint32_t kDiscriminator = 0xFA5D0001;

    std::uint32_t body_length = 0;
    std::uint32_t body_crc = 0;
    DEBUG_FIELDS(EnvelopePrelude, body_length, body_crc)
};
std::expected<Bytes, EnvelopeError> encode_admission_envelope(const AdmissionMaterial& material);
std::expected<EnvelopePrelude, EnvelopeError> decode_envelope_prelude(
    std::span<const std::uint8_t, 24> bytes);
std::expected<AdmissionMaterial, EnvelopeError> decode_envelope_body(const EnvelopePrelude& prelude,
                                                                     ByteView body);

/// The relay's answer to a push.
struct AdmissionMaterialAck {
    crypto::Hash material_digest{};
    bool cached = false;
    DEBUG_FIELDS(AdmissionMaterialAck, material_digest, cached)
};
Bytes encode_admission_material_ack(const AdmissionMaterialAck& ack);
/// Returns NotV5 if the payload isn't an acknowledgement.
std::expected<AdmissionMaterialAck, RegistrationV5Error> parse_admission_material_ack(ByteView payload);

}  // namespace quillomar::protocol
