#include "client/bridge/controller_custody.h"

#include <fmt/format.h>

#include <limits>

#include "base/hex.h"
#include "client/bridge/call_errors.h"
#include "client/bridge/trust_state.h"

namespace quillomar::client::bridge {
namespace {

using Error = TrustBridgeErrorInfo;
using CustodyError = transport::ControllerKeyCustodyError;

/// How a failure of the custody is reported: by a trust call with its own code, by connecting with one of
/// three, which say whether a new key would help.
struct Report {
    CustodyError error;
    std::string_view code;
    std::string_view message;
    std::string_view connect_code;
};
constexpr std::string_view kUnusable = "controller_key_unusable";
constexpr std::string_view kUnavailable = "controller_key_unavailable";
constexpr Report kReports[] = {
    {CustodyError::BackendUnavailable, "backend_unavailable",
     "controller key hardware backend is unavailable", kUnavailable},
    {CustodyError::AuthCanceled, "auth_canceled", "controller key authorization was canceled",
     "controller_key_auth_canceled"},
    {CustodyError::BlobMissing, "blob_missing", "controller key sealed blob is missing", kUnusable},
    {CustodyError::BlobCorrupt, "blob_corrupt", "controller key sealed blob is corrupt", kUnusable},
    {CustodyError::PlatformKeyMissingOrInvalidated, "platform_key_missing_or_invalidated",
     "controller platform key is missing or invalidated", kUnusable},
    {CustodyError::ProvenanceMismatch, "provenance_mismatch",
     "controller platform key provenance does not match persisted custody state", kUnusable},
    {CustodyError::AlgorithmMismatch, "algorithm_mismatch",
     "controller sealed blob algorithm is not allowlisted", kUnusable},
    {CustodyError::DecryptAuthFailed, "decrypt_auth_failed", "controller sealed blob authentication failed",
     kUnusable},
    {CustodyError::DigestMismatch, "digest_mismatch",
     "controller decrypted seed does not match persisted public key", kUnusable},
    {CustodyError::InvalidCanonicalPubkey, "invalid_canonical_pubkey",
     "controller public key encoding is invalid", kUnusable},
    {CustodyError::InsecureBackendDisabled, "insecure_backend_disabled",
     "insecure controller key backend is disabled", kUnusable},
    {CustodyError::ProductionFallbackDisabled, "production_fallback_disabled",
     "production software controller key fallback is disabled", kUnusable},
    {CustodyError::MemoryLockFailed, "memory_lock_failed", "controller key secret memory lock failed",
     kUnavailable},
    {CustodyError::SignFailed, "sign_failed", "controller custody backend failed to sign", kUnavailable},
    {CustodyError::SigningDomainRejected, "signing_domain_rejected",
     "controller custody rejected a cross-protocol signing domain", kUnavailable},
};

const Report& report_of(CustodyError error) { return *std::ranges::find(kReports, error, &Report::error); }

}  // namespace

Error from_controller_key_error(CustodyError error) {
    const Report& report = report_of(error);
    return {std::string(report.code), std::string(report.message)};
}

std::string_view connect_code_of(CustodyError error) { return report_of(error).connect_code; }

std::expected<std::uint64_t, Error> current_key_session(std::int64_t session) {
    const auto ticket = static_cast<std::uint64_t>(session);
    if (session < 0 || !SigningSessions::of_process().is_current(ticket)) {
        return fail(from_controller_key_error(CustodyError::AuthCanceled));
    }
    return ticket;
}

Outcome<Error> require_controller_hardware() {
    const auto status = controller_hardware_availability();
    if (status.available) return {};
    return fail(
        Error{"controller_hardware_unavailable",
              fmt::format("this device has no usable hardware key store and cannot be a controller ({}: {})",
                          status.reason, status.detail),
              status.reason});
}

std::expected<LoadedCustody, Error> load_connection_controller_custody(
    const std::optional<std::string>& expected_account, std::uint64_t session) {
    const auto state = trust_state();
    if (!state) {
        return trust_error("trust_state_unreadable",
                           fmt::format("trust state present but unreadable; refusing to downgrade to device "
                                       "key ({}): {}",
                                       state.error().code, state.error().message));
    }
    if (!state->controller) return nullptr;
    if (expected_account && *expected_account != state->controller->account_id) {
        return trust_error("account_mismatch", "persisted controller key belongs to another account");
    }
    if (state->controller_sealed_blob.empty()) {
        return trust_error("controller_key_blob_missing",
                           "account controller key is present but its sealed blob is missing");
    }
    TRY(const StoredControllerKey stored, stored_key_of(*state->controller, state->controller_sealed_blob));
    auto custody = load_controller_key_for_session(stored, session);
    if (!custody) {
        return trust_error(std::string(connect_code_of(custody.error())),
                           "failed to load account controller key custody: " + base::debug(custody.error()));
    }
    return *std::move(custody);
}

ControllerKeySummary summary_of(const LocalControllerKeyRecord& record) {
    const ByteView canonical_key = record.canonical_controller_pubkey;
    constexpr std::uint64_t kLatest = std::numeric_limits<std::int64_t>::max();
    return {.account_id = record.account_id,
            .controller_key_id = record.controller_key_id,
            .canonical_controller_pubkey = base::to_hex(canonical_key),
            .controller_raw_pubkey_hex = base::to_hex(canonical_key.last(32)),
            .controller_pubkey_digest = base::to_hex(record.controller_pubkey_digest),
            .key_storage_backend = record.key_storage_backend,
            .created_at_ms = static_cast<std::int64_t>(std::min(record.created_at_ms, kLatest)),
            .non_exportable_private_key_ref = record.non_exportable_private_key_ref};
}

std::expected<StoredControllerKey, Error> stored_key_of(const ControllerKeySummary& summary,
                                                        const Bytes& sealed_blob) {
    StoredControllerKey stored{
        .record = {.account_id = summary.account_id,
                   .controller_key_id = summary.controller_key_id,
                   .key_storage_backend = summary.key_storage_backend,
                   .non_exportable_private_key_ref = summary.non_exportable_private_key_ref,
                   .created_at_ms =
                       static_cast<std::uint64_t>(std::max<std::int64_t>(summary.created_at_ms, 0))},
        .sealed_blob = sealed_blob};
    LocalControllerKeyRecord& record = stored.record;
    TRY(record.canonical_controller_pubkey,
        parse_trust_array<crypto::CanonicalPublicKey>(summary.canonical_controller_pubkey));
    TRY(record.controller_pubkey_digest, parse_trust_array<crypto::Hash>(summary.controller_pubkey_digest));
    return stored;
}

}  // namespace quillomar::client::bridge
