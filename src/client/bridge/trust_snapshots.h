#pragma once

#include "base/result.h"
#include "client/bridge/trust_records.h"

/// Signed statements of who an account's controllers are, and the latch that keeps older ones out.
namespace quillomar::client::bridge {

/// Accepts a snapshot that a controller of the last one has signed, and trusts its controllers from now on.
TrustSnapshotVerifyResult trust_verify_snapshot(const TrustSnapshotBundle& bundle);

/// Raises the latch; it never goes down. Gives the latch as it stands then.
std::expected<TrustLatchImportResult, TrustBridgeErrorInfo> trust_import_latch(const TrustLatchBundle& latch);

}  // namespace quillomar::client::bridge
