#include "host/trust/snapshot_sync.h"

#include <fmt/format.h>

#include "host/trust/signed_files.h"
#include "host/trust/trust_floors.h"

namespace quillomar::host {
namespace {

using namespace sync_outcome;

/// The account service signs its snapshot again for each request. A snapshot that was signed within this time
/// isn't an old one.
constexpr std::uint64_t kJustSignedMs = 60'000;

/// The only field that is needed to determine the document's kind.
struct Schema {
    std::string schema;
    JSON_RECORD(Schema, schema)
};

int version_of(const std::string& envelope) {
    const auto known = base::read_json<Schema>(envelope);
    for (const int version : {2, 3, 4}) {
        if (known && known->schema == fmt::format("ZQ-trust-snapshot-v{}-envelope", version)) return version;
    }
    return 0;
}

std::expected<VerifiedTrustSnapshot, std::string> verify(int version, const std::string& envelope,
                                                         const SnapshotExpectation& expected) {
    if (version == 4) {
        auto snapshot = verify_trust_snapshot_v4(envelope, expected);
        if (!snapshot) return fail(fmt::format("v4 envelope not usable: {}", snapshot.error()));
        return *std::move(snapshot);
    }
    auto snapshot = version == 3 ? verify_trust_snapshot_v3(envelope, expected)
                                 : verify_trust_snapshot_v2(envelope, expected);
    if (snapshot) return *std::move(snapshot);
    return fail(fmt::format(
        "fetched v{} envelope not usable ({})", version,
        version == 3 ? "schema/signature/account/time/ACL" : "parse/schema/signature/account/time"));
}

std::uint64_t stored_epoch(int version, const SnapshotExpectation& expected) {
    const auto path = trust_snapshot_path(version);
    const auto text = path ? read_signed_file(*path) : fail(base::IoError::os(ENOENT));
    const auto snapshot = text ? verify(version, *text, expected) : fail(std::string());
    return snapshot ? snapshot->epoch : 0;
}

}  // namespace

SyncOutcome sync_trust_snapshot(const std::string& envelope, const SnapshotAccount& account,
                                std::uint64_t now_ms) {
    const int version = version_of(envelope);
    if (version == 0) return Rejected{"unrecognized trust snapshot schema"};
    const SnapshotExpectation expected{account.keys, version == 4 ? account.number : account.id, now_ms};
    const auto snapshot = verify(version, envelope, expected);
    if (!snapshot) return Rejected{snapshot.error()};

    const bool has_acl_version = version < 4;
    const TrustFloor acl_floor = has_acl_version ? load_acl_version_floor() : TrustFloor();
    if (acl_floor.damaged())
        return Rejected{fmt::format("ACL-version floor is corrupt/unreadable; refusing v{} sync", version)};
    const std::uint64_t stored = stored_epoch(version, expected);
    if (now_ms < snapshot->issued_at_ms + kJustSignedMs && snapshot->epoch >= stored)
        repair_epoch_floor(snapshot->epoch);
    const TrustFloor epoch_floor = load_epoch_floor();
    if (epoch_floor.damaged())
        return Rejected{fmt::format("epoch floor is corrupt/unreadable; refusing v{} sync", version)};
    const bool already_applied = version == 2 && snapshot->epoch == stored;
    if (snapshot->epoch < epoch_floor.value || snapshot->epoch < stored || already_applied ||
        (has_acl_version && snapshot->acl_version < acl_floor.value)) {
        return NotNewer{stored};
    }

    const auto path = trust_snapshot_path(version);
    if (!path) return Rejected{fmt::format("no v{} snapshot path (HOME unset and no override)", version)};
    store_signed_file(*path, envelope, 0600);
    // A version 2 snapshot raises the access list floor only if the host has already accepted a version 3
    // snapshot.
    if (version == 3 || acl_floor.state == TrustFloor::State::Present) {
        if (const auto raised = raise_acl_version_floor(snapshot->acl_version); !raised)
            return Rejected{raised.error()};
    }
    raise_epoch_floor(snapshot->epoch);
    return Applied{snapshot->epoch};
}

}  // namespace quillomar::host
