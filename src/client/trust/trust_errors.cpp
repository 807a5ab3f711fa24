#include "client/trust/trust_errors.h"

#include <algorithm>

namespace quillomar::client {
namespace {

using Error = TrustBridgeErrorInfo;
using CustodyError = transport::ControllerKeyCustodyError;

/// Describes how an error of the key custody is reported. Trust calls use `code`. Connect calls use one of
/// three codes, which show whether a new key would help.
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

std::unexpected<Error> account_failure(const AccountError& error) {
    return trust_error(error.code(), error.message());
}

}  // namespace quillomar::client
