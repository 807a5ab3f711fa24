#include "host/trust/trust_snapshots.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/base64.h"
#include "base/result.h"
#include "canonical/cbor_decoder.h"
#include "canonical/identifiers.h"
#include "canonical/map_entries.h"
#include "canonical/public_key.h"
#include "canonical/signed_message.h"
#include "host/trust/controller_keys.h"

namespace quillomar::host {
namespace {

using canonical::MapEntries;
using canonical::TrustedControllerEntry;
using canonical::ZqCborValue;
using crypto::Ed25519PublicKey;

constexpr std::uint64_t kMaxIssuedAheadMs = 60'000;

constexpr std::string_view kBadPoint =
    "failed Ed25519 point validation (non-canonical y or small-order point)";

bool issued_too_far_ahead(std::uint64_t issued_at_ms, std::uint64_t now_ms) {
    return issued_at_ms > now_ms && issued_at_ms - now_ms > kMaxIssuedAheadMs;
}

bool is_valid_at(std::uint64_t now_ms, std::uint64_t issued_at_ms, std::uint64_t expires_at_ms) {
    return now_ms < expires_at_ms && !issued_too_far_ahead(issued_at_ms, now_ms);
}

/// Returns the snapshot's body if one of the keys has signed it.
std::expected<Bytes, std::string_view> open_envelope(std::string_view text, std::string_view domain,
                                                     std::span<const Ed25519PublicKey> keys) {
    auto refuse = [](std::string_view why) { return fail(why); };
    auto envelope = base::read_json<TrustSnapshotV2Envelope>(text);
    if (!envelope) return refuse("envelope is not valid JSON");
    if (envelope->schema != std::string(domain) + "-envelope")
        return refuse("envelope schema is not ZQ-trust-snapshot-v4");
    auto body = base::from_base64(envelope->canonical_body_b64);
    if (!body) return refuse("canonical_body_b64 is not valid base64");
    auto signature = parse_signature(envelope->signature_b64);
    if (!signature) return refuse("signature_b64 is not base64 of the right length");
    if (canonical::find_signer(keys, domain, *body, *signature) == nullptr) {
        return refuse(
            "signature verifies against none of the configured snapshot pubkeys "
            "(QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX)");
    }
    return *std::move(body);
}

std::expected<Ed25519PublicKey, std::string> parse_canonical_controller_key(ByteView canonical) {
    auto key = canonical::raw_key_of(canonical);
    if (!key) return fail(std::string("v2 controller pubkey not canonical ZQ-pubkey-v1 encoding"));
    if (!canonical::validate_ed25519_point(*key))
        return fail(fmt::format("v2 controller pubkey {}", kBadPoint));
    return *key;
}

std::expected<std::vector<std::string>, std::string> read_host_ids(const ZqCborValue::Array& items) {
    std::vector<std::string> hosts;
    for (const ZqCborValue& item : items) {
        const std::string* host = item.as<std::string>();
        if (!host) return fail(std::string("allowed_host_ids entry is not text"));
        if (!canonical::is_derived_host_id(*host) || (!hosts.empty() && *host <= hosts.back()))
            return fail(std::string("allowed_host_ids is malformed, unsorted, or duplicated"));
        hosts.push_back(*host);
    }
    return hosts;
}

std::expected<TrustedControllerEntry, std::string> check_controller_acl(const ZqCborValue& value) {
    auto refuse = [](std::string_view why) { return fail(std::string(why)); };
    auto fields = canonical::as_map_entries(value);
    const auto names = {"pubkey", "digest", "acl_all_hosts", "allowed_host_ids"};
    if (!fields || fields->all().size() != names.size() ||
        !std::all_of(names.begin(), names.end(), [&](auto name) { return fields->field(name); })) {
        return refuse("controller fields missing/unknown");
    }
    const Bytes* key = fields->bytes_field("pubkey");
    const Bytes* digest = fields->bytes_field("digest");
    auto all_hosts = fields->bool_field("acl_all_hosts");
    const auto* host_ids = fields->array_field("allowed_host_ids");
    if (!key || !digest || !all_hosts || !host_ids) return refuse("controller ACL field has wrong type");
    if (text_of(*digest) != text_of(crypto::default_suite().transcript_hash(*key)))
        return refuse("controller digest mismatch");

    TrustedControllerEntry entry;
    TRY(entry.key, parse_canonical_controller_key(*key));
    TRY(std::vector<std::string> hosts, read_host_ids(*host_ids));
    if (*all_hosts != hosts.empty()) return refuse("controller ACL shape is inconsistent");
    if (!*all_hosts) entry.allowed_host_ids = std::move(hosts);
    return entry;
}

std::vector<TrustedControllerEntry> read_controllers_v2(const ZqCborValue::Array& items) {
    std::vector<TrustedControllerEntry> controllers;
    for (const ZqCborValue& item : items) {
        const Bytes* canonical = item.as<Bytes>();
        if (!canonical) {
            fmt::print(stderr,
                       "[trust] v2 controller_pubkeys entry is not a byte string; skipping (verified "
                       "snapshot, unexpected)\n");
            continue;
        }
        auto key = parse_canonical_controller_key(*canonical);
        if (key) {
            controllers.push_back({*key, std::nullopt});
        } else {
            fmt::print(stderr, "[trust] v2 controller pubkey rejected ({}); skipping this key\n",
                       key.error());
        }
    }
    return controllers;
}

/// Returns std::nullopt if the digests aren't in ascending order, because the list is invalid then.
std::optional<std::vector<TrustedControllerEntry>> read_controllers_v3(const ZqCborValue::Array& items) {
    std::vector<TrustedControllerEntry> controllers;
    const Bytes* previous = nullptr;
    for (const ZqCborValue& item : items) {
        auto fields = canonical::as_map_entries(item);
        if (!item.as<ZqCborValue::Map>()) {
            fmt::print(stderr, "[trust] v3 controller entry is not a map; denying that controller\n");
            continue;
        }
        const Bytes* digest = fields ? fields->bytes_field("digest") : nullptr;
        if (!digest || digest->size() != sizeof(crypto::Hash)) {
            fmt::print(stderr, "[trust] v3 controller digest missing/malformed; denying that controller\n");
            continue;
        }
        if (previous && *digest <= *previous) return std::nullopt;
        previous = digest;
        auto entry = check_controller_acl(item);
        if (entry) {
            controllers.push_back(*std::move(entry));
        } else {
            fmt::print(stderr, "[trust] v3 controller rejected ({}); denying that controller\n",
                       entry.error());
        }
    }
    return controllers;
}

/// Reads the fields that versions 2 and 3 have in common. The caller reads the controllers.
std::optional<VerifiedTrustSnapshot> read_common_fields(const MapEntries& fields,
                                                        const SnapshotExpectation& expected) {
    auto epoch = fields.uint_field("epoch");
    auto acl_version = fields.uint_field("acl_version");
    auto issued_at_ms = fields.uint_field("issued_at_ms");
    auto expires_at_ms = fields.uint_field("expires_at_ms");
    const std::string* account_id = fields.text_field("account_id");
    if (!epoch || !acl_version || !issued_at_ms || !expires_at_ms || !account_id) return std::nullopt;
    if (*account_id != expected.account_id || !is_valid_at(expected.now_ms, *issued_at_ms, *expires_at_ms))
        return std::nullopt;
    return VerifiedTrustSnapshot{{}, *epoch, *acl_version, *issued_at_ms, *expires_at_ms};
}

}  // namespace

std::optional<VerifiedTrustSnapshot> verify_trust_snapshot_v2(std::string_view envelope,
                                                              const SnapshotExpectation& expected) {
    auto body = open_envelope(envelope, "ZQ-trust-snapshot-v2", expected.keys);
    if (!body) return std::nullopt;
    auto document = canonical::decode_canonical_limited(*body);
    auto fields = document ? canonical::as_map_entries(*document) : fail(document.error());
    if (!fields || fields->uint_field("version") != 2) return std::nullopt;
    auto snapshot = read_common_fields(*fields, expected);
    const auto* keys = fields->array_field("controller_pubkeys");
    if (!snapshot || !keys) return std::nullopt;
    snapshot->controllers = read_controllers_v2(*keys);
    return snapshot;
}

std::optional<VerifiedTrustSnapshot> verify_trust_snapshot_v3(std::string_view envelope,
                                                              const SnapshotExpectation& expected) {
    constexpr std::size_t kFieldCount = 8;  // number of fields in the body; other fields aren't allowed
    auto body = open_envelope(envelope, "ZQ-trust-snapshot-v3", expected.keys);
    if (!body) return std::nullopt;
    auto document = canonical::decode_canonical_limited(*body);
    auto fields = document ? canonical::as_map_entries(*document) : fail(document.error());
    if (!fields || fields->all().size() != kFieldCount || fields->uint_field("version") != 3 ||
        !fields->text_field("account_key_id")) {
        return std::nullopt;
    }
    auto snapshot = read_common_fields(*fields, expected);
    const auto* entries = fields->array_field("controllers");
    if (!snapshot || !entries || entries->empty()) return std::nullopt;
    auto controllers = read_controllers_v3(*entries);
    if (!controllers) return std::nullopt;
    snapshot->controllers = *std::move(controllers);
    return snapshot;
}

std::expected<VerifiedTrustSnapshot, std::string_view> verify_trust_snapshot_v4(
    std::string_view envelope, const SnapshotExpectation& expected) {
    auto refuse = [](std::string_view why) { return fail(why); };
    TRY(Bytes body, open_envelope(envelope, canonical::TrustSnapshotV4::kSchema, expected.keys));
    if (!canonical::decode_canonical_limited(body)) return refuse("canonical body is not decodable CBOR");
    auto document = canonical::parse_trust_snapshot_v4(body);
    if (!document) return refuse("canonical body fails the v4 structural validator");
    if (document->account_id != expected.account_id) {
        return refuse(
            "snapshot account_id does not match this host's — if the host was installed before QUILLOMAR_HOST_ACCOUNT_NUMBER existed it is comparing the account email against a snapshot bound to the numeric account id, and re-running 启用被控 from the app rewrites the install-time config");
    }
    if (expected.now_ms >= document->expires_at_ms) return refuse("snapshot has expired");
    if (issued_too_far_ahead(document->issued_at_ms, expected.now_ms))
        return refuse("snapshot is issued more than 60s in the future");

    VerifiedTrustSnapshot snapshot{std::move(document->governance_controllers), document->epoch, 0,
                                   document->issued_at_ms, document->expires_at_ms};
    for (canonical::SnapshotDeviceGrant& grant : document->device_grants) {
        if (expected.now_ms < grant.not_after_ms) snapshot.controllers.push_back(std::move(grant.controller));
    }
    return snapshot;
}

std::string signed_text(const TrustedControllerSnapshot& snapshot) {
    std::string text = fmt::format("ZQ-trusted-controllers-v1\n{}\n{}\n{}", snapshot.account_id,
                                   snapshot.issued_at_ms, snapshot.expires_at_ms);
    for (const std::string& key : snapshot.controller_pubkeys) text += "\n" + key;
    return text;
}

std::expected<std::vector<Ed25519PublicKey>, std::string> verify_trusted_controllers_v1(
    const TrustedControllerSnapshot& snapshot, std::span<const Ed25519PublicKey> keys,
    const std::optional<std::string>& account_id, std::uint64_t now_ms) {
    std::vector<Ed25519PublicKey> controllers;
    if (!is_valid_at(now_ms, snapshot.issued_at_ms, snapshot.expires_at_ms)) return controllers;
    auto decoded = base::from_base64(snapshot.signature);
    if (!decoded) return fail("trusted snapshot signature base64: " + decoded.error());
    auto signature = parse_signature(snapshot.signature);
    const std::string text = signed_text(snapshot);
    bool signed_by_known_key =
        signature && std::any_of(keys.begin(), keys.end(), [&](const auto& key) {
            return crypto::default_suite().ed25519_verify(key, bytes_of(text), *signature).has_value();
        });
    if (!signed_by_known_key || account_id != snapshot.account_id) return controllers;

    for (const std::string& listed : snapshot.controller_pubkeys) {
        auto key = parse_trusted_controller_key(listed);
        if (!key) {
            fmt::print(stderr, "[trust] v1 controller pubkey decode failed ({}); skipping this key\n",
                       key.error());
        } else if (!canonical::validate_ed25519_point(*key)) {
            fmt::print(stderr, "[trust] v1 controller pubkey {}; skipping this key\n", kBadPoint);
        } else {
            controllers.push_back(*key);
        }
    }
    return controllers;
}

}  // namespace quillomar::host
