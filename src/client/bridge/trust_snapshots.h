#pragma once

#include "client/bridge/trust_records.h"

/// Signed statements of who an account's controllers are, and the latch that keeps older ones out.
namespace quillomar::client {

/// A trust snapshot as the UI has got it.
struct TrustSnapshotBundle {
    std::string account_id;
    std::uint64_t epoch = 0;
    std::uint64_t version = 0;
    std::uint64_t acl_version = 0;
    std::optional<std::uint64_t> issued_at_ms;
    std::optional<std::uint64_t> expires_at_ms;
    std::string account_key_id;
    std::vector<std::string> controller_pubkeys;
    std::vector<std::string> controller_pubkey_digests;  ///< counts only without keys
    std::string signer_pubkey;
    std::string signature;
    std::uint64_t now_ms = 0;
    bool bootstrap = false;  ///< the first one that this computer sees
};

struct TrustVerificationSummary {
    std::string result;  ///< "PASS" or "FAIL", like the other three
    std::optional<std::string> account_id = {};
    std::optional<std::int64_t> snapshot_epoch = {};
    std::string result_b = result;
    std::string result_c = result;
    std::string result_d = result;
    std::vector<std::string> errors = {};
};

struct TrustSnapshotVerifyResult {
    TrustVerificationSummary summary;
    std::optional<TrustBridgeErrorInfo> error = {};
};

/// Accepts a snapshot that a controller of the last one has signed, and trusts its controllers from now on.
TrustSnapshotVerifyResult trust_verify_snapshot(const TrustSnapshotBundle& bundle);

/// Raises the latch; it never goes down. Gives the latch as it stands then.
std::expected<TrustLatchBundle, TrustBridgeErrorInfo> trust_import_latch(const TrustLatchBundle& latch);

}  // namespace quillomar::client
