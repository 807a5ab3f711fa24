#pragma once

#include <expected>
#include <optional>

#include "base/result.h"
#include "canonical/cbor_error.h"
#include "crypto/suite.h"

namespace quillomar::canonical {

constexpr std::string_view kEd25519Algorithm = "ed25519-raw-v1";

/// Returns the canonical form of a key after checking that it is a valid point of the curve.
std::expected<crypto::CanonicalPublicKey, ZqCborError> canonical_pubkey_bytes(std::string_view algorithm,
                                                                              ByteView key);
Outcome<ZqCborError> validate_canonical_pubkey(ByteView canonical);

/// Returns the raw key in a canonical one. Checks only its length and prefix, not the point.
std::optional<crypto::Ed25519PublicKey> raw_key_of(ByteView canonical);

/// Rejects coordinates that aren't reduced, points off the curve and points of small order.
Outcome<ZqCborError> validate_ed25519_point(const crypto::Ed25519PublicKey& key);

}  // namespace quillomar::canonical
