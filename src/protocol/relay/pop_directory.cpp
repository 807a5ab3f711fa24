#include "protocol/relay/pop_directory.h"

#include <algorithm>

#include "base/hex.h"

namespace quillomar::protocol {

std::optional<crypto::Ed25519PublicKey> PopEndpoint::ed25519_pubkey_bytes() const {
    crypto::Ed25519PublicKey key{};
    if (!ed25519_pubkey || ed25519_pubkey->size() != 2 * key.size()) return std::nullopt;
    auto bytes = base::from_hex(*ed25519_pubkey);
    if (!bytes || base::to_hex(*bytes) != *ed25519_pubkey) return std::nullopt;
    std::copy(bytes->begin(), bytes->end(), key.begin());
    return key;
}

const PopEndpoint* PopDirectoryPayload::find_region(std::string_view region) const {
    auto found = std::find_if(entries.begin(), entries.end(),
                              [&](const PopEndpoint& entry) { return entry.region == region; });
    return found == entries.end() ? nullptr : &*found;
}

}  // namespace quillomar::protocol
