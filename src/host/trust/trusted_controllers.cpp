/*
 * Works out which controller keys the host admits at the moment of the call, from signed snapshots
 * in its state files, key lists in the settings and two stored floors. In enforce mode the keys
 * come from snapshot version 4 or else 3, signed by the key in the enrolment binding. In observe
 * mode the search goes on to the settings, version 2 and version 1. Each apply function reads,
 * verifies and compares with the floors before it raises them, so a refused snapshot can't push
 * the epoch floor up. Its failure value tells observed_set whether older sources may still be
 * used.
 */
#include "host/trust/trusted_controllers.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <variant>

#include "base/clock.h"
#include "base/debug_form.h"
#include "base/environment.h"
#include "base/files.h"
#include "host/service/state_files.h"
#include "host/trust/controller_keys.h"
#include "host/trust/enrollment.h"
#include "host/trust/signed_files.h"
#include "host/trust/trust_floors.h"
#include "host/trust/trust_snapshots.h"

namespace quillomar::host {
namespace {

using Keys = std::vector<crypto::Ed25519PublicKey>;
using FloorState = TrustFloor::State;

/// The reason why a stored snapshot yields no controllers.
enum class SnapshotFailure {
    Absent,   ///< no valid snapshot; the next source is used
    Refused,  ///< older than a snapshot that the host has already accepted
};
using SnapshotOutcome = std::expected<TrustedControllerSet, SnapshotFailure>;

// Having no path and failing to read the signed file give the same nullopt, which the callers
// report as Absent.
std::optional<std::string> read_snapshot(int version) {
    auto path = trust_snapshot_path(version);
    if (!path) return std::nullopt;
    auto text = read_signed_file(*path);
    return text ? std::optional(*std::move(text)) : std::nullopt;
}

SnapshotOutcome apply_trust_snapshot_v4(const Keys& keys, const std::string& account_id) {
    // Without keys nothing could be verified, so the file isn't read and this version counts as
    // absent.
    auto text = keys.empty() ? std::nullopt : read_snapshot(4);
    if (!text) return fail(SnapshotFailure::Absent);
    auto snapshot = verify_trust_snapshot_v4(*text, {keys, account_id, base::unix_time_ms()});
    if (!snapshot) {
        fmt::print(stderr, "[trust] stored ZQ-trust-snapshot-v4 unusable: {}\n", snapshot.error());
        return fail(SnapshotFailure::Absent);
    }
    const TrustFloor epoch_floor = load_epoch_floor();
    // A damaged floor no longer tells how old a snapshot may be, so even a correctly signed one is
    // refused.
    if (epoch_floor.damaged()) return fail(SnapshotFailure::Refused);
    // An equal epoch passes, since the same stored file is read again on each call: with a floor
    // of 9, epoch 9 is accepted and 8 is refused.
    if (snapshot->epoch < epoch_floor.value) {
        fmt::print(stderr, "[trust] rejecting ZQ-trust-snapshot-v4 epoch={} below floor epoch={}\n",
                   snapshot->epoch, epoch_floor.value);
        return fail(SnapshotFailure::Refused);
    }
    // All three snapshot versions share this floor, so accepting version 4 here also shuts out
    // version 2 and 3 snapshots with a lower epoch.
    raise_epoch_floor(snapshot->epoch);
    return std::move(snapshot->controllers);
}

SnapshotOutcome apply_trust_snapshot_v3(const Keys& keys, const std::string& account_id) {
    auto text = keys.empty() ? std::nullopt : read_snapshot(3);
    if (!text) return fail(SnapshotFailure::Absent);
    // One reading of the clock serves both the verification and the log line, so the logged time
    // is the one that was used.
    std::uint64_t now_ms = base::unix_time_ms();
    auto snapshot = verify_trust_snapshot_v3(*text, {keys, account_id, now_ms});
    fmt::print(stderr,
               "    [trust-debug] v3-verify verify_keys={} raw_len={} account_id={} now_ms={} outcome={}\n",
               keys.size(), text->size(), account_id, now_ms, snapshot ? "Verified" : "NotUsable");
    if (!snapshot) return fail(SnapshotFailure::Absent);

    const TrustFloor acl_floor = load_acl_version_floor();
    if (acl_floor.damaged()) {
        fmt::print(stderr, "[trust] rejecting v3 because ACL-version floor is corrupt/unreadable\n");
        return fail(SnapshotFailure::Refused);
    }
    const TrustFloor epoch_floor = load_epoch_floor();
    if (epoch_floor.damaged()) return fail(SnapshotFailure::Refused);
    // Each counter must reach its own floor. With floors of epoch 9 and ACL version 7, a snapshot
    // with epoch 10 and ACL version 6 is refused, because a newer epoch doesn't make up for older
    // access lists.
    if (snapshot->epoch < epoch_floor.value || snapshot->acl_version < acl_floor.value) {
        fmt::print(stderr,
                   "[trust] rejecting ZQ-trust-snapshot-v3 epoch={} acl_version={} below floors epoch={} "
                   "acl={}\n",
                   snapshot->epoch, snapshot->acl_version, epoch_floor.value, acl_floor.value);
        return fail(SnapshotFailure::Refused);
    }
    // This floor comes first because a failure to raise it refuses the snapshot, and the epoch
    // floor is then still unchanged. Once present, it also tells observed_set that access lists
    // have been accepted.
    if (auto raised = raise_acl_version_floor(snapshot->acl_version); !raised) {
        fmt::print(stderr, "[trust] rejecting v3: {}\n", raised.error());
        return fail(SnapshotFailure::Refused);
    }
    raise_epoch_floor(snapshot->epoch);
    return std::move(snapshot->controllers);
}

SnapshotOutcome apply_trust_snapshot_v2(const Keys& keys, const std::string& account_id) {
    auto text = keys.empty() ? std::nullopt : read_snapshot(2);
    if (!text) return fail(SnapshotFailure::Absent);
    auto snapshot = verify_trust_snapshot_v2(*text, {keys, account_id, base::unix_time_ms()});
    if (!snapshot) return fail(SnapshotFailure::Absent);

    const TrustFloor epoch_floor = load_epoch_floor();
    if (epoch_floor.damaged()) return fail(SnapshotFailure::Refused);
    if (snapshot->epoch < epoch_floor.value) {
        fmt::print(stderr,
                   "[trust] rejecting ZQ-trust-snapshot-v2 epoch={} below persisted floor={} (downgrade)\n",
                   snapshot->epoch, epoch_floor.value);
        return fail(SnapshotFailure::Refused);
    }
    const TrustFloor acl_floor = load_acl_version_floor();
    if (acl_floor.damaged()) {
        fmt::print(stderr, "[trust] rejecting v2 because ACL-version floor is corrupt/unreadable\n");
        return fail(SnapshotFailure::Refused);
    }
    if (snapshot->acl_version < acl_floor.value) {
        fmt::print(stderr,
                   "[trust] rejecting ZQ-trust-snapshot-v2 acl_version={} below persisted ACL floor={} "
                   "(downgrade)\n",
                   snapshot->acl_version, acl_floor.value);
        return fail(SnapshotFailure::Refused);
    }
    // Version 2 raises an ACL floor that exists but never creates one. Creating it here would make
    // observed_set drop the keys from the settings on the next call, although no snapshot with
    // access lists had been accepted.
    if (acl_floor.state == FloorState::Present) {
        if (auto raised = raise_acl_version_floor(snapshot->acl_version); !raised) {
            fmt::print(stderr, "[trust] rejecting v2: {}\n", raised.error());
            return fail(SnapshotFailure::Refused);
        }
    }
    raise_epoch_floor(snapshot->epoch);
    return std::move(snapshot->controllers);
}

// An invalid key list is returned as an error, while a missing path, an unreadable file or bad
// JSON gives an empty list, so that the caller keeps the keys it already has. Version 1 has its
// own setting for verification keys, and this function compares it with neither floor.
std::expected<Keys, std::string> load_trusted_controllers_v1() {
    TRY(Keys keys, key_list_setting("QUILLOMAR_TRUST_SNAPSHOT_VERIFY_PUBKEYS_HEX"));
    auto path = base::state_file("QUILLOMAR_TRUSTED_CONTROLLERS_SNAPSHOT_PATH", "trusted_controllers");
    if (keys.empty() || !path) return Keys();
    auto text = base::read_text_file(*path, kMaxStateFileLen);
    if (!text) return Keys();
    auto snapshot = base::read_json<TrustedControllerSnapshot>(*text);
    if (!snapshot) {
        fmt::print(stderr,
                   "[trust] v1 trusted-controller snapshot at {} is corrupt/unparsable: {}; treating as "
                   "empty trust set (fail-closed, deny all controllers)\n",
                   path->string(), base::printable(snapshot.error()));
        return Keys();
    }
    return verify_trusted_controllers_v1(*snapshot, keys, host_account_id(), base::unix_time_ms());
}

bool version_2_is_required() {
    auto setting = base::trimmed_environment("QUILLOMAR_TRUST_SNAPSHOT_REQUIRE_V2");
    // The comparison is exact, so "True" or "on" doesn't turn the requirement on.
    return setting == "1" || setting == "true" || setting == "TRUE" || setting == "yes";
}

/// Removes duplicates and lets each key control every host.
TrustedControllerSet allow_on_all_hosts(Keys keys) {
    // std::unique removes only neighbouring duplicates, so sorting must come first: B, A, B
    // becomes A, B, B and then A, B.
    std::sort(keys.begin(), keys.end());
    keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
    TrustedControllerSet controllers;
    for (const auto& key : keys) controllers.push_back({key, std::nullopt});
    return controllers;
}

/// Returns the controllers in enforce mode. There are none unless this host has a valid enrolment binding.
TrustedControllerSet enforced_set(const EnrollmentStatus& enrollment) {
    if (!enrollment) {
        fmt::print(stderr,
                   "[trust] refusing every controller: this host identity is not enrolled in the account "
                   "({}). Enroll it from the Quillomar app (one-time verification code).\n",
                   enrollment.error());
        return {};
    }
    // Only the key from the binding counts as signer here. A snapshot signed by another key is
    // unusable, even if the settings list that key.
    const Keys signer = {enrollment->verifying_key};
    // A refused version 4 doesn't end the search. Version 3 is tried next, with the same epoch
    // floor still in force.
    if (auto controllers = apply_trust_snapshot_v4(signer, enrollment->account_id)) return *controllers;
    // Version 4 is checked against the account of the binding, but version 3 against the host's
    // own account ID, so without that ID there is no version 3.
    auto account_id = host_account_id();
    if (!account_id) return {};
    return apply_trust_snapshot_v3(signer, *account_id).value_or(TrustedControllerSet());
}

/// Returns the controllers in observe mode, from the newest valid version of snapshot. Once the host has
/// accepted a snapshot with access lists, keys from the settings and from version 1 are ignored.
std::expected<TrustedControllerSet, std::string> observed_set(const EnrollmentStatus& enrollment) {
    // A missing binding is only logged in this mode and doesn't change the result.
    if (!enrollment) {
        fmt::print(stderr,
                   "[trust] OBSERVE MODE (QUILLOMAR_HOST_TRUST_BINDING_MODE=observe): this host has no valid "
                   "enrollment binding ({}) and would refuse every controller once enforced; admitting via "
                   "the legacy chain for now\n",
                   enrollment.error());
    }
    TRY(Keys snapshot_keys, account_snapshot_verify_keys());
    auto account_id = host_account_id();
    if (!account_id) snapshot_keys.clear();  // without an account, no snapshot can be for this host
    const std::string account = account_id.value_or("");
    if (auto controllers = apply_trust_snapshot_v4(snapshot_keys, account)) return *controllers;
    auto version_3 = apply_trust_snapshot_v3(snapshot_keys, account);
    if (version_3) return *version_3;
    // If version 3 was absent, it returned before looking at the floors, so they are checked here.
    // The search must stop at a damaged one: keys from the settings are never compared with a
    // floor, and a damaged ACL floor can't show whether access lists were accepted before.
    const TrustFloor epoch_floor = load_epoch_floor(), acl_floor = load_acl_version_floor();
    if (version_3.error() == SnapshotFailure::Refused || acl_floor.damaged() || epoch_floor.damaged())
        return TrustedControllerSet();

    bool has_seen_access_lists = acl_floor.state == FloorState::Present;
    Keys keys;
    // Once access lists have been accepted, this setting isn't even parsed, so an invalid value in
    // it is no longer an error.
    if (!has_seen_access_lists) {
        TRY(keys, key_list_setting("QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX"));
    }
    auto version_2 = apply_trust_snapshot_v2(snapshot_keys, account);
    if (version_2) {
        // Version 2 adds to the keys from the settings instead of replacing them. Only the key of
        // each entry is kept, as the result applies to all hosts.
        for (const TrustedControllerEntry& entry : *version_2) keys.push_back(entry.key);
        return allow_on_all_hosts(std::move(keys));
    }
    if (version_2.error() == SnapshotFailure::Refused || has_seen_access_lists) return TrustedControllerSet();
    // The requirement has no effect while the epoch floor is 0, so version 1 keeps working until a
    // snapshot with a higher epoch has been accepted.
    if (epoch_floor.value == 0 || !version_2_is_required()) {
        TRY(Keys version_1, load_trusted_controllers_v1());
        keys.insert(keys.end(), version_1.begin(), version_1.end());
    }
    return allow_on_all_hosts(std::move(keys));
}

}  // namespace

std::expected<TrustedControllerSet, std::string> current_trusted_controllers() {
    EnrollmentStatus enrollment = enrollment_status(base::unix_time_ms());
    // Only observe mode can return an error message; enforced_set answers every problem with an
    // empty set.
    if (trust_binding_mode() == TrustBindingMode::Enforce) return enforced_set(enrollment);
    return observed_set(enrollment);
}

}  // namespace quillomar::host
