#include "client/trust/controller_custody.h"

#include <fmt/format.h>

#include <limits>

#include "base/hex.h"
#include "client/trust/trust_errors.h"
#include "client/trust/trust_state.h"

namespace quillomar::client {

using Error = TrustBridgeErrorInfo;

std::expected<std::uint64_t, Error> current_key_session(std::int64_t session) {
    const auto ticket = static_cast<std::uint64_t>(session);
    if (session < 0 || !SigningSessions::instance().is_current(ticket)) {
        return fail(from_controller_key_error(transport::ControllerKeyCustodyError::AuthCanceled));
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
    if (!state->controller) {
        // If the state couldn't be read when the user signed in, another account's device key may be in use.
        if (!expected_account || state->account_id.empty() || state->account_id == *expected_account)
            return nullptr;
        return trust_error("persistence_error",
                           "this device key belongs to another account; restart Quillomar");
    }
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

std::expected<LoadedCustody, Error> load_controller_custody_for_export(const std::string& account_id,
                                                                       std::uint64_t session) {
    TRY(const TrustState state, trust_state());
    if (!state.controller) {
        return trust_error("backend_unavailable", "no persisted controller key is available");
    }
    if (account_id != state.controller->account_id) {
        return trust_error("account_mismatch",
                           "persisted controller key account does not match export request");
    }
    if (state.controller_sealed_blob.empty()) {
        return fail(from_controller_key_error(transport::ControllerKeyCustodyError::BlobMissing));
    }
    TRY(const StoredControllerKey stored, stored_key_of(*state.controller, state.controller_sealed_blob));
    auto custody = load_controller_key_for_session(stored, session);
    if (!custody) return fail(from_controller_key_error(custody.error()));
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

}  // namespace quillomar::client
