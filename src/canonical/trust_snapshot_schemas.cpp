/*
 * Defines what a well-formed trust snapshot looks like in versions 2, 3 and 4. Each schema name
 * maps to a list of rules, and each rule takes the entries of a decoded map and returns the first
 * error that it finds. Versions 3 and 4 share AccessList, which ties each key to its digest and
 * its hosts. The rules look at form only: signatures, expiry and epochs play no part here.
 */
#include <algorithm>
#include <set>

#include "base/make_leaked.h"
#include "canonical/identifiers.h"
#include "canonical/rules.h"
#include "canonical/trust_snapshot.h"
#include "canonical/trust_snapshot_v4.h"

namespace quillomar::canonical {
namespace {

using namespace rules;
using enum ZqCborError;

/// Requires either all hosts, or a list of hosts in ascending order.
Outcome<ZqCborError> check_allowed_hosts(const MapEntries& entry) {
    auto all_hosts = entry.bool_field("acl_all_hosts");
    const auto* hosts = entry.array_field("allowed_host_ids");
    // The flag and the list must agree: true needs an empty list and false a list with at least
    // one host. An entry that allows no host at all is therefore an error, not a way to block a
    // controller.
    if (!all_hosts || !hosts || *all_hosts != hosts->empty()) return fail(WrongType);
    std::string_view previous;
    for (const ZqCborValue& item : *hosts) {
        const std::string* host = item.as<std::string>();
        if (!host) return fail(WrongType);
        // Strict ascending order also rules out repeated hosts. The first host is compared with an
        // empty string, which any non-empty host exceeds. A malformed host ID gets the same error
        // as a wrong order.
        if (!is_derived_host_id(*host) || *host <= previous) return fail(SemanticDuplicate);
        previous = *host;
    }
    return {};
}

/// A list of keys in the order of their digests, each with the hosts that it may control.
struct AccessList {
    std::string_view name;
    std::string_view key_field;
    // Fields that an entry must have besides the four common ones, such as not_after_ms for device
    // grants.
    Names further_keys = {};

    Outcome<ZqCborError> operator()(const MapEntries& fields) const {
        const auto* entries = fields.array_field(name);
        if (!entries) return fail(WrongType);
        Names names = {key_field, "digest", "acl_all_hosts", "allowed_host_ids"};
        names.insert(names.end(), further_keys.begin(), further_keys.end());
        Rule exact_keys = keys(names);
        Bytes previous;
        for (const ZqCborValue& item : *entries) {
            TRY(MapEntries entry, as_map_entries(item));
            TRY_DO(exact_keys(entry));
            // This must come before the digest is computed, which dereferences the key field
            // without a check of its own.
            TRY_DO(public_key(key_field)(entry));
            const Bytes* digest = entry.bytes_field("digest");
            crypto::Hash expected = crypto::default_suite().transcript_hash(*entry.bytes_field(key_field));
            // Comparing both ranges to their ends also rejects a digest that is too short or too
            // long.
            if (!digest || !std::equal(digest->begin(), digest->end(), expected.begin(), expected.end())) {
                return fail(WrongType);
            }
            // Digests must strictly ascend, and each one has just been recomputed from its key, so
            // a repeated key fails here even if its entries name different hosts.
            if (*digest <= previous) return fail(SemanticDuplicate);
            previous = *digest;
            TRY_DO(check_allowed_hosts(entry));
            TRY_DO(kinds(further_keys)(entry));
        }
        return {};
    }
};

Rule not_empty(std::string_view array) {
    return [=](const MapEntries& fields) -> Outcome<ZqCborError> {
        const auto* items = fields.array_field(array);
        if (!items) return fail(WrongType);
        // A list that is present but empty is reported like a missing field, while an absent one
        // or another type gives WrongType.
        if (items->empty()) return fail(MissingRequiredField);
        return {};
    };
}

Outcome<ZqCborError> check_controller_pubkeys(const MapEntries& fields) {
    const auto* keys = fields.array_field("controller_pubkeys");
    if (!keys) return fail(WrongType);
    // The set holds views of the key bytes inside the document, so nothing is copied. Unlike the
    // access lists, these keys may come in any order, and an empty list passes.
    std::set<std::string_view> seen;
    for (const ZqCborValue& item : *keys) {
        const Bytes* key = item.as<Bytes>();
        if (!key) return fail(WrongType);
        TRY_DO(validate_canonical_pubkey(*key));
        if (!seen.insert(text_of(*key)).second) return fail(SemanticDuplicate);
    }
    return {};
}

/// Checks that no key both governs the account and has a grant.
Outcome<ZqCborError> check_separate_digests(const MapEntries& fields) {
    // Both lists are dereferenced here without checks, so this rule relies on the AccessList rules
    // for them having passed. Comparing digests is enough, because those rules have matched each
    // digest with its key.
    std::set<std::string_view> governing;
    auto digest_of = [](const ZqCborValue& entry) {
        return text_of(*as_map_entries(entry)->bytes_field("digest"));
    };
    for (const ZqCborValue& entry : *fields.array_field("governance_controllers")) {
        governing.insert(digest_of(entry));
    }
    for (const ZqCborValue& entry : *fields.array_field("device_grants")) {
        if (governing.count(digest_of(entry)) > 0) return fail(SemanticDuplicate);
    }
    return {};
}

}  // namespace

const Schemas& trust_snapshot_schemas() {
    // Built on the first call and shared by all later ones. In version 4, the rule that compares
    // the two lists comes last because it depends on the rules before it. Only
    // governance_controllers must not be empty; an account without device grants is valid.
    static const auto& schemas = base::make_leaked<const Schemas>(Schemas{
        {TrustSnapshotBody::kSchema,
         {
             keys({"epoch", "version", "account_id", "acl_version", "issued_at_ms", "expires_at_ms",
                   "account_key_id", "controller_pubkeys"}),
             check_controller_pubkeys,
         }},
        {"ZQ-trust-snapshot-v3",
         {
             keys({"epoch", "version", "account_id", "acl_version", "issued_at_ms", "expires_at_ms",
                   "account_key_id", "controllers"}),
             in_range("version", 3, 3, WrongType),
             not_empty("controllers"),
             AccessList{"controllers", "pubkey"},
         }},
        {TrustSnapshotV4::kSchema,
         {
             keys({"epoch", "version", "account_id", "issued_at_ms", "expires_at_ms", "account_key_id",
                   "canonical_scope_bytes", "quorum_threshold", "governance_controllers", "device_grants"}),
             in_range("version", 4, 4, WrongType),
             not_empty("governance_controllers"),
             AccessList{"governance_controllers", "pubkey"},
             quorum("quorum_threshold", "governance_controllers", WrongType),
             AccessList{"device_grants", "device_pubkey", {"not_after_ms"}},
             check_separate_digests,
         }},
    });
    return schemas;
}

}  // namespace quillomar::canonical
