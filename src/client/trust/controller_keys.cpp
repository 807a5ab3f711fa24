#include "client/trust/controller_keys.h"

#include "client/keys/account_key_files.h"
#include "client/trust/controller_custody.h"
#include "client/trust/trust_errors.h"
#include "client/trust/trust_state.h"

namespace quillomar::client {
namespace {

using Error = TrustBridgeErrorInfo;

std::expected<StoredControllerKey, Error> new_key(const std::string& account_id, const std::string& label) {
    TRY_DO(require_controller_hardware());
    auto stored = generate_controller_key(account_id, label);
    if (!stored) return fail(from_controller_key_error(stored.error()));
    return *std::move(stored);
}

/// Replaces the controller key. Removes the enrolment, which belongs to the previous key.
void install(TrustState& state, const StoredControllerKey& key) {
    state.controller = summary_of(key.record);
    state.controller_sealed_blob = key.sealed_blob;
    state.enrollment.reset();
}

/// Fails if another account has signed in while the key was being created: the trust state is that account's.
Outcome<Error> check_signed_in(const std::string& account_id) {
    const auto signed_in = AccountKeyFiles::current().account_id;
    if (!signed_in || *signed_in == account_id) return {};
    return trust_error("account_mismatch", "the controller key's account is no longer signed in");
}

bool latch_belongs_to_another_account(const TrustState& state, const std::string& account_id) {
    return state.latch && state.latch->account_id != account_id;
}

}  // namespace

std::expected<ControllerKeySummary, Error> trust_generate_controller_key(const std::string& account_id,
                                                                         const std::string& device_label) {
    TRY(const StoredControllerKey key, new_key(account_id, device_label));
    const auto change = [&](TrustState& state) -> Outcome<Error> {
        TRY_DO(check_signed_in(account_id));
        if (latch_belongs_to_another_account(state, account_id)) {
            return trust_error("account_mismatch",
                               "controller key account does not match persisted trust state");
        }
        if (state.controller && state.controller->account_id != account_id) {
            return trust_error("account_mismatch",
                               "controller key account does not match existing controller key");
        }
        install(state, key);
        return {};
    };
    TRY_DO(change_trust_state(change));
    SigningSessions::instance().forget_unlocked_keys();
    return summary_of(key.record);
}

std::expected<ReplacedControllerKey, Error> replace_unusable_controller_key(const std::string& account_id,
                                                                            const std::string& device_label) {
    const auto check_latch = [&](const TrustState& state) -> Outcome<Error> {
        if (!latch_belongs_to_another_account(state, account_id)) return {};
        return trust_error("account_mismatch", "this device's trust latch belongs to another account");
    };
    TRY_DO(check_signed_in(account_id));
    TRY(const auto damaged, back_up_damaged_trust_state());
    TRY(const TrustState before, trust_state());
    TRY_DO(check_latch(before));
    TRY(const StoredControllerKey key, new_key(account_id, device_label));

    ReplacedControllerKey replaced{.summary = summary_of(key.record), .stale_backup_path = damaged};
    const auto change = [&](TrustState& state) -> Outcome<Error> {
        TRY_DO(check_signed_in(account_id));
        TRY_DO(check_latch(state));
        if (!damaged) {
            TRY(replaced.stale_backup_path, back_up_trust_state());
        }
        install(state, key);
        return {};
    };
    TRY_DO(change_trust_state(change));
    SigningSessions::instance().forget_unlocked_keys();
    return replaced;
}

std::expected<ControllerKeySummary, Error> trust_migrate_controller_key_to_session_custody() {
    TRY_DO(require_controller_hardware());
    TRY(const TrustState before, trust_state());
    if (!before.controller || before.controller_sealed_blob.empty()) {
        return trust_error("no_controller_key", "no controller key present to migrate");
    }
    TRY(const StoredControllerKey old, stored_key_of(*before.controller, before.controller_sealed_blob));
    const auto migrated = migrate_controller_key_to_session_custody(old);
    if (!migrated) return fail(from_controller_key_error(migrated.error()));

    ControllerKeySummary summary = summary_of(migrated->record);
    const auto change = [&](TrustState& state) -> Outcome<Error> {
        if (state.controller != before.controller ||
            state.controller_sealed_blob != before.controller_sealed_blob) {
            return trust_error("identity_changed", "migration would change the controller identity; aborted");
        }
        state.controller = summary;
        state.controller_sealed_blob = migrated->sealed_blob;
        return {};
    };
    TRY_DO(change_trust_state(change));
    SigningSessions::instance().forget_unlocked_keys();
    return summary;
}

}  // namespace quillomar::client
