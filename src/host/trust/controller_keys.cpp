/*
 * Turns text into fixed-size key and signature values, and rejects input of the wrong length
 * instead of padding or cutting it. A key list from an environment variable passes through the
 * list parser to the single-key parser, and one bad key fails the whole list. Signatures take a
 * separate base64 path that reports failure without a reason.
 */
#include "host/trust/controller_keys.h"

#include <algorithm>

#include "base/base64.h"
#include "base/environment.h"
#include "base/hex.h"
#include "base/result.h"
#include "base/strings.h"
#include "base/utf8.h"

namespace quillomar::host {

std::expected<crypto::Ed25519PublicKey, std::string_view> parse_trusted_controller_key(
    std::string_view text) {
    crypto::Ed25519PublicKey key;
    // Must come first: with exactly 64 characters, each two-character `substr` below stays in
    // range and `key` is filled completely.
    if (text.size() != 2 * key.size())
        return fail(std::string_view("trusted controller key must be 32 raw bytes encoded as 64 hex chars"));
    for (std::size_t i = 0; i < key.size(); ++i) {
        std::string_view pair = text.substr(2 * i, 2);
        if (!base::is_utf8(pair)) return fail(std::string_view("trusted controller key is not utf8 hex"));
        auto byte = base::from_hex(pair);
        if (!byte) return fail(std::string_view("trusted controller key contains non-hex characters"));
        key[i] = byte->front();
    }
    return key;
}

std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> parse_key_list(std::string_view text) {
    std::vector<crypto::Ed25519PublicKey> keys;
    for (std::string_view item : base::split_list(text)) {
        // Empty items don't count as invalid, so "K1,,K2" gives two keys and an empty text gives
        // an empty list.
        if (item.empty()) continue;
        auto key = parse_trusted_controller_key(item);
        if (!key) return fail(std::string(key.error()));
        keys.push_back(*key);
    }
    return keys;
}

std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> key_list_setting(const char* variable) {
    return parse_key_list(base::environment(variable).value_or(""));
}

std::optional<crypto::Signature> parse_signature(std::string_view text) {
    auto bytes = base::from_base64(text);
    crypto::Signature signature;
    // Valid base64 of another length is refused too, so the copy below can't overrun the array.
    if (!bytes || bytes->size() != signature.size()) return std::nullopt;
    std::copy(bytes->begin(), bytes->end(), signature.begin());
    return signature;
}

}  // namespace quillomar::host
