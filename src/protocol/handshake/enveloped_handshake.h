#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <string_view>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/debug_form.h"
#include "protocol/handshake/handshake_records.h"

/// The handshake messages of the previous protocol version: plain fields after an envelope of 4 bytes.
///
/// No current program sends them. They are decoded only to detect replays.
namespace quillomar::protocol::enveloped {

namespace handshake_wire_error {

struct Truncated {
    std::size_t needed;
    std::size_t available;
    std::string_view field;
    DEBUG_FIELDS(Truncated, needed, available, field)
};
struct ReservedNonZero {
    std::uint8_t byte;
    DEBUG_PAYLOAD(ReservedNonZero, byte)
};
struct LengthMismatch {
    std::size_t declared;
    std::size_t actual;
    DEBUG_FIELDS(LengthMismatch, declared, actual)
};
struct UnknownMessageType {
    std::uint8_t type;
    DEBUG_PAYLOAD(UnknownMessageType, type)
};
struct TrailingBytes {
    std::size_t count;
    DEBUG_FIELDS(TrailingBytes, count)
};
struct OutOfRange {
    std::string_view field;
    std::size_t value;
    std::size_t max;
    DEBUG_FIELDS(OutOfRange, field, value, max)
};
struct BelowMinimum {
    std::string_view field;
    std::string_view reason;
    DEBUG_FIELDS(BelowMinimum, field, reason)
};

}  // namespace handshake_wire_error

using HandshakeWireError =
    std::variant<handshake_wire_error::Truncated, handshake_wire_error::ReservedNonZero,
                 handshake_wire_error::LengthMismatch, handshake_wire_error::UnknownMessageType,
                 handshake_wire_error::TrailingBytes, handshake_wire_error::OutOfRange,
                 handshake_wire_error::BelowMinimum>;

template <typename Record>
using Decoded = std::expected<Record, HandshakeWireError>;

struct ClientHello {
    std::uint8_t proto_version_min;
    std::uint8_t proto_version_max;
    std::uint8_t frame_version;
    std::array<std::uint8_t, 32> controller_nonce;
    std::vector<std::uint16_t> suite_ids;
    std::vector<std::uint16_t> aead_ids;
    Bytes pop_id;
    std::uint64_t pop_trust_epoch;
    Bytes tenant_scope_handle;
    crypto::Hash grant_hash;
    crypto::Hash controller_reg_hash;
    Bytes controller_device_key_id;
    crypto::X25519PublicKey controller_x25519_pub;
    Bytes token_challenge_id;
    Bytes token_binding_proof;

    static Decoded<ClientHello> decode_body(ByteView body);
};

struct HostHello {
    std::uint16_t selected_suite_id;
    std::uint8_t selected_proto_version;
    std::uint8_t selected_frame_version;
    std::uint16_t selected_aead_id;
    std::array<std::uint8_t, 32> host_nonce;
    crypto::X25519PublicKey host_x25519_pub;
    crypto::MlKemPublicKey host_mlkem768_pub;
    crypto::Hash host_reg_hash;
    Bytes host_device_key_id;
    crypto::Hash capability_hash;

    static Decoded<HostHello> decode_body(ByteView body);
};

struct ClientAuth {
    crypto::MlKemCiphertext mlkem_ciphertext;
    crypto::Signature controller_device_sig;
    Bytes grant_binding_proof;

    static Decoded<ClientAuth> decode_body(ByteView body);
};

struct HostAuth {
    crypto::Signature host_device_sig;
    Bytes reg_freshness_proof;

    static Decoded<HostAuth> decode_body(ByteView body);
};

struct Finished {
    std::array<std::uint8_t, 48> aead_body;

    static Decoded<Finished> decode_body(ByteView body);
};

struct HandshakeMessage {
    std::variant<ClientHello, HostHello, ClientAuth, HostAuth, Finished> record;

    static Decoded<HandshakeMessage> decode(ByteView message);
};

}  // namespace quillomar::protocol::enveloped
