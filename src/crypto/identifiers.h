#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "crypto/suite.h"

/// How devices and connections are named. A host's id is the device id of its daemon's identity key.
namespace quillomar::crypto {

/// The first half of the SHA-256 digest of a device's Ed25519 key: what a device id spells.
using HostIdDigest = std::array<std::uint8_t, 16>;

/// The id of a device: its digest in 32 lower-case hexadecimal digits.
std::string derive_device_id_hex(const Ed25519PublicKey& key);

/// The number that all frames between a host and its controllers carry: the first 16 digits of the host's id,
/// in upper or lower case, whatever follows them.
std::optional<std::uint64_t> derive_connection_id(std::string_view host_id);

/// The digest that a host id spells, or what is wrong with the id.
std::expected<HostIdDigest, std::string> decode_host_id_digest16(std::string_view host_id);

}  // namespace quillomar::crypto
