#pragma once

#include "canonical/cbor_encoder.h"
#include "canonical/public_key.h"
#include "canonical/signed_message.h"
#include "canonical/testing/documents.h"

/// An account and the documents that it signs.
namespace quillomar::testing {

/// Returns the key in the format of signed documents.
inline Bytes canonical_key(const crypto::Ed25519PublicKey& key) {
    auto bytes = canonical::canonical_pubkey_bytes(canonical::kEd25519Algorithm, key).value();
    return {bytes.begin(), bytes.end()};
}

/// The owner of a key that is the same in every test run.
struct KeyHolder {
    explicit KeyHolder(std::uint8_t number) {
        std::fill_n(seed.data(), seed.size(), number);
        key = crypto::default_suite().ed25519_public_from_secret(seed);
    }

    crypto::Signature sign(ByteView message) const {
        return crypto::default_suite().ed25519_sign(seed, message);
    }
    std::string hex() const { return base::to_hex(key); }
    operator const crypto::Ed25519PublicKey&() const { return key; }
    Bytes canonical() const { return canonical_key(key); }

    crypto::Secret32 seed;
    crypto::Ed25519PublicKey key;
};

inline std::string hex_text(ByteView bytes) { return "hex:" + base::to_hex(bytes); }

/// Returns an entry for a controller, or for a device if `key_field` is "device_pubkey". It may control the
/// given hosts, or all of them if the list is empty.
inline Json access_entry(const crypto::Ed25519PublicKey& controller,
                         const std::vector<std::string>& hosts = {},
                         const std::string& key_field = "pubkey") {
    Bytes key = canonical_key(controller);
    return {{key_field, hex_text(key)},
            {"digest", hex_text(crypto::default_suite().transcript_hash(key))},
            {"acl_all_hosts", hosts.empty()},
            {"allowed_host_ids", hosts}};
}

/// The number of the account that signs documents, unless a test needs several accounts. Account numbers have
/// eight digits.
inline constexpr const char* kAccountNumber = "10000001";

/// Returns a valid trust snapshot without controllers. It is valid for one minute.
inline Json snapshot_body(int version, std::uint64_t now_ms,
                          const std::string& account_number = kAccountNumber) {
    Json body = {{"version", version},           {"epoch", 5},
                 {"account_id", account_number}, {"account_key_id", "ak-1"},
                 {"issued_at_ms", now_ms},       {"expires_at_ms", now_ms + 60'000}};
    if (version < 4) {
        body["acl_version"] = 7;
        return body;
    }
    body["canonical_scope_bytes"] =
        "hex:5a512d73636f70652d76310200000008" + base::to_hex(bytes_of(account_number));
    body["quorum_threshold"] = 1;
    body["governance_controllers"] = Json::array();
    body["device_grants"] = Json::array();
    return body;
}

/// Returns a valid enrolment binding for this host. It is valid for one week.
inline Json binding_body(const std::string& host_id, const crypto::Ed25519PublicKey& host_key,
                         std::uint64_t now_ms, const std::string& account_number = kAccountNumber) {
    return {{"version", 1},
            {"account_id", account_number},
            {"account_key_id", "ak-1"},
            {"authorizing_decision_id", "decision-1"},
            {"host_id", host_id},
            {"host_pubkey_sha256", hex_text(crypto::default_suite().transcript_hash(host_key))},
            {"host_key_generation", 1},
            {"issued_at_ms", now_ms},
            {"not_before_ms", now_ms},
            {"not_after_ms", now_ms + 7 * 24 * 3'600'000}};
}

struct SignedDocument {
    SignedDocument(std::string_view schema, const Json& document, const KeyHolder& signer)
        : body(canonical::encode_canonical(document_of(document)).value()),
          signature(signer.sign(canonical::signed_message(schema, body))) {}

    Bytes body;
    crypto::Signature signature;
};

}  // namespace quillomar::testing
