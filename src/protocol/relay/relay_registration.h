#pragma once

#include <vector>

#include "protocol/relay/admission_material.h"
#include "protocol/relay/relay_errors.h"
#include "protocol/relay/relay_fields.h"

/// Messages with which a host registers at a relay.
///
/// Version 4 contains all admission documents. Version 5 only refers to documents that were sent before: the
/// host sends a probe, receives a cookie that proves its address, and repeats the probe with the cookie.
/// Versions 2 and 3 are still accepted, but current hosts no longer send them.
namespace quillomar::protocol {

/// The fields of all registrations. Both signatures are made by the host.
struct HostRegistration {
    std::string host_id;
    crypto::Ed25519PublicKey host_public_key{};
    std::uint64_t timestamp_us = 0;
    std::uint64_t nonce = 0;  ///< also the generation of the host's peer record
    std::string region;
    crypto::Signature registration_signature{};
    crypto::Signature peer_record_signature{};
    DEBUG_FIELDS(HostRegistration, host_id, host_public_key, timestamp_us, nonce, region,
                 registration_signature, peer_record_signature)
};

struct RelayRegistration : HostRegistration {
    bool version_3 = false;
    std::vector<crypto::Ed25519PublicKey> trusted_controller_keys;  ///< only in version 3
    DEBUG_FIELDS(RelayRegistration, host_id, host_public_key, timestamp_us, nonce, region,
                 registration_signature, peer_record_signature, version_3, trusted_controller_keys)
};
bool is_registration_v2_v3(ByteView payload);
std::expected<RelayRegistration, RelayDecodeError> decode_registration_v2_v3(ByteView payload);
Bytes registration_v2_v3_preimage(const RelayRegistration& registration);

struct RelayRegistrationV4 : HostRegistration {
    AdmissionMaterial material;
    DEBUG_FIELDS(RelayRegistrationV4, host_id, host_public_key, timestamp_us, nonce, region,
                 registration_signature, peer_record_signature, material)
};
bool is_registration_v4(ByteView payload);
std::expected<Bytes, std::string> build_v4_registration(const RelayRegistrationV4& registration);
std::expected<RelayRegistrationV4, std::string> decode_registration_v4(ByteView payload);
Bytes registration_v4_preimage(const RelayRegistrationV4& registration);

using RegistrationCookie = std::array<std::uint8_t, 16>;

struct RegistrationV5 : HostRegistration {
    crypto::Hash material_digest{};            ///< all zeros if the relay hasn't acknowledged any documents
    std::optional<RegistrationCookie> cookie;  ///< std::nullopt in a probe
    DEBUG_FIELDS(RegistrationV5, host_id, host_public_key, timestamp_us, nonce, region,
                 registration_signature, peer_record_signature, material_digest, cookie)
};
bool is_registration_v5(ByteView payload);
Bytes build_v5_registration(const RegistrationV5& registration);
std::expected<RegistrationV5, RegistrationV5Error> decode_registration_v5(ByteView payload);
Bytes registration_v5_preimage(const RegistrationV5& registration);

}  // namespace quillomar::protocol
