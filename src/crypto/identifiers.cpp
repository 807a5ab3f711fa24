#include "crypto/identifiers.h"

#include <algorithm>

#include "base/hex.h"
#include "base/result.h"

namespace quillomar::crypto {

std::string derive_device_id_hex(const Ed25519PublicKey& key) {
    return base::to_hex(
        ByteView(default_suite().transcript_hash(key)).first<std::tuple_size_v<HostIdDigest>>());
}

std::optional<std::uint64_t> derive_connection_id(std::string_view host_id) {
    auto bytes = base::from_hex(host_id.substr(0, 16));
    if (!bytes || bytes->size() != 8) return std::nullopt;
    return base::ByteReader(*bytes).u64();
}

std::expected<HostIdDigest, std::string> decode_host_id_digest16(std::string_view host_id) {
    HostIdDigest digest;
    if (host_id.size() != 2 * digest.size()) return fail("host_id must be 32 hex chars");
    auto bytes = base::from_hex(host_id);
    // Ids are compared as strings, so each host must have only one.
    if (!bytes || base::to_hex(*bytes) != host_id) return fail("host_id must be lowercase hex");
    std::copy(bytes->begin(), bytes->end(), digest.begin());
    return digest;
}

}  // namespace quillomar::crypto
