#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "crypto/suite.h"

/// Ids of devices and connections. A host's id is the device id of the daemon's identity key.
namespace quillomar::crypto {

/// First half of the SHA-256 digest of a device's Ed25519 key. A device id is its hexadecimal form.
using HostIdDigest = std::array<std::uint8_t, 16>;

/// Returns the device id of a key: 32 lower-case hexadecimal digits.
std::string derive_device_id_hex(const Ed25519PublicKey& key);

/// Returns the number in all frames between a host and its controllers: the first 16 hexadecimal digits of
/// the host id, in upper or lower case. Ignores what follows them.
std::optional<std::uint64_t> derive_connection_id(std::string_view host_id);

/// Decodes a host id. The error is a message for the log.
std::expected<HostIdDigest, std::string> decode_host_id_digest16(std::string_view host_id);

}  // namespace quillomar::crypto
