#include "app/core/trust/trust_center.h"

#include <fmt/format.h>

#include <algorithm>

#include "app/core/account/account_session_manager.h"
#include "app/core/account/controller_capability_store.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/connect/connect_failure.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

using State = DeviceGrantState;

bool is_about(const GrantActionError& error, std::string_view code) {
    return error.code == code || error.reason == code;
}

}  // namespace

TrustCenter::TrustCenter(Library& library, AccountSessionManager& account,
                         ControllerCapabilityStore& hardware, Navigator& navigator)
    : library_(library),
      account_(account),
      hardware_(hardware),
      navigator_(navigator),
      grants_(library, account),
      generation_(account.session_generation()) {
    connect(&account, &AccountSessionManager::changed, this, [this] {
        if (!is_current(generation_)) return reset();
        Q_EMIT changed();  // the user's profile may have just become known
    });
}

bool TrustCenter::is_current(std::int64_t generation) const {
    return generation == account_.session_generation();
}

void TrustCenter::reset() {
    generation_ = account_.session_generation();
    state_ = {};
    Q_EMIT changed();
}

std::string TrustCenter::device_key() const {
    return state_.controller_key ? state_.controller_key->controller_raw_pubkey_hex : "";
}

bool TrustCenter::is_key_of_another_account() const {
    const auto* const profile = account_.profile();
    return state_.controller_key && profile && !profile->id.empty() &&
           state_.controller_key->account_id != profile->id;
}

std::string TrustCenter::controller_label() const {
    const auto* const profile = account_.profile();
    if (!profile) return "Quillomar Controller";
    return profile->display_name.empty() ? profile->email : profile->display_name;
}

State TrustCenter::panel_grant_state() const {
    if (is_key_of_another_account()) return State::AnotherAccount;
    if (state_.governance) return State::Governance;
    return state_.grant ? grant_state_of(*state_.grant, base::utc_now()) : State::None;
}

bool TrustCenter::can_approve_here() const {
    const auto* const profile = account_.profile();
    return profile && profile->mfa_enabled && !state_.tenant_admin_required;
}

void TrustCenter::set_key(const std::optional<bridge::ControllerKeySummary>& key) {
    const std::string before = device_key();
    state_.controller_key = key;
    if (device_key() == before) return;
    // The known grant belongs to the previous key.
    state_.grant.reset();
    state_.governance = false;
    state_.scope.reset();
    state_.loaded = false;
    state_.action_error.reset();
    state_.approval_status.reset();
}

QFuture<void> TrustCenter::open() {
    state_.load_error.reset();
    state_.generate_error.reset();
    state_.action_error.reset();
    state_.approval_status.reset();
    hardware_.controller_hardware_status_cached();
    account_.require_profile();
    return refresh_trust_center();
}

QFuture<void> TrustCenter::refresh_trust_center() {
    const std::int64_t generation = generation_;
    const auto local = co_await library_.ask<call::trust_local_status>();
    if (!is_current(generation)) co_return;
    state_.key_known = true;
    if (local.status && local.status->controller_key) set_key(local.status->controller_key);
    Q_EMIT changed();
    co_await refresh_grants();
}

QFuture<void> TrustCenter::refresh_grants() {
    const std::string key = device_key();
    if (state_.loading || key.empty()) co_return;
    const std::int64_t generation = generation_;
    state_.loading = true;
    state_.load_error.reset();
    Q_EMIT changed();

    const auto list = co_await grants_.fetch_device_grants(key);
    if (!is_current(generation)) co_return;
    state_.loading = false;
    if (key != device_key()) {
        // The key has changed in the meantime.
        co_await refresh_grants();
        co_return;
    }
    state_.loaded = list.has_value();
    state_.scope.reset();
    if (list) {
        state_.grant = best_device_grant(list->items, key, base::utc_now());
        if (list->publisher_configured) state_.missing_configuration = !*list->publisher_configured;
        state_.governance = is_governance_controller_key(*list, key).value_or(state_.governance);
        if (state_.governance) state_.scope = list->scope;
    } else {
        state_.load_error = grant_action_error_of(list.error());
    }
    Q_EMIT changed();
}

QFuture<void> TrustCenter::generate_from_page() {
    const std::int64_t generation = generation_;
    const auto hardware = co_await hardware_.controller_hardware_status_cached();
    const auto local = co_await library_.ask<call::trust_local_status>();
    if (!hardware.available || !is_current(generation) || state_.generating || !state_.key_known) co_return;
    if (local.error) {
        // Nothing can be stored next to a damaged key. It has to be replaced.
        const ConnectFailure failure{.kind = ConnectFailureKind::ControllerKeyUnusable};
        const std::string details = local.error->code + ": " + local.error->message;
        co_await recover_controller_key(connect_failure_text(failure), QString::fromStdString(details));
        co_return;
    }
    if (local.status && local.status->controller_key) {  // a new key would replace it
        co_await refresh_trust_center();
        co_return;
    }
    state_.generating = true;
    state_.generate_error.reset();
    Q_EMIT changed();

    // A key without an account can never get a grant.
    const auto profile = co_await account_.require_profile();
    if (!is_current(generation)) co_return;
    if (!profile) {
        state_.generating = false;
        state_.generate_error = bridge::TrustBridgeErrorInfo{.code = kNoProfile, .message = {}};
        Q_EMIT changed();
        co_return;
    }
    log_info("trust", "generateControllerKey: start");
    const auto made =
        co_await library_.ask<call::trust_generate_controller_key>(profile->id, controller_label());
    if (made.error) {
        log_error("trust",
                  fmt::format("generateControllerKey: failed code={} field={} message={}", made.error->code,
                              made.error->field.value_or(""), made.error->message));
    } else if (made.summary) {
        log_info("trust", "generateControllerKey: ok backend=" + made.summary->key_storage_backend);
    }
    if (!is_current(generation)) co_return;
    state_.generating = false;
    state_.generate_error = made.error;
    set_key(made.summary);
    Q_EMIT changed();
    co_await refresh_grants();
}

QFuture<void> TrustCenter::request_grant_from_page() {
    const std::int64_t generation = generation_;
    const std::string key = device_key();
    const State state = panel_grant_state();
    if (key.empty() || (state != State::None && state != State::Rejected && state != State::Expired))
        co_return;
    const auto hardware = co_await hardware_.controller_hardware_status_cached();
    if (!hardware.available || !is_current(generation) || state_.requesting) co_return;
    state_.requesting = true;
    state_.action_error.reset();
    state_.approval_status.reset();
    Q_EMIT changed();

    const auto result = co_await grants_.request_device_grant(key, grant_device_label(key));
    if (!is_current(generation)) co_return;
    state_.requesting = false;
    if (result.grant) state_.grant = result.grant;
    state_.action_error = result.error;
    if (result.error) {
        if (is_about(*result.error, "missing_configuration")) state_.missing_configuration = true;
        if (result.error->code == "device_key_is_governance_controller") {
            state_.governance = true;
            state_.scope = result.error->scope;
        }
    }
    Q_EMIT changed();
    // The key has been replaced since this page has read it.
    if (result.error && result.error->code == "account_mismatch") co_await refresh_trust_center();
}

bool TrustCenter::approve_from_page(GrantDecision decision, const QString& totp_code) {
    const QString code = totp_code.trimmed();
    if (state_.approving || !state_.grant || code.size() != 6) return false;
    decide(decision, code.toStdString());
    return true;
}

QFuture<void> TrustCenter::decide(GrantDecision decision, std::string totp_code) {
    const std::int64_t generation = generation_;
    const bool approves_request = decision == GrantDecision::Approve && panel_grant_state() == State::Pending;
    state_.approving = true;
    state_.action_error.reset();
    state_.approval_status.reset();
    Q_EMIT changed();

    const auto result =
        co_await grants_.approve_device_grant(state_.grant->request_id, decision, std::move(totp_code));
    if (!is_current(generation)) co_return;
    state_.approving = false;
    state_.action_error = result.error;
    state_.approval_status = result.status;
    if (state_.grant) {
        std::string& status = state_.grant->status;
        if (result.status == "APPROVED_SIGNER_APPLIED") status = "APPLIED";
        if (result.status == "APPROVED_PENDING_APPLY") status = "APPROVED";
        if (result.status == "REJECTED") status = "REJECTED";
        if (result.error && result.error->code == "device_grant_request_expired") status = "EXPIRED";
        if (result.error && approves_request && result.error->is_signer_unavailable()) status = "APPROVED";
        if (result.error && result.error->code == "device_key_is_governance_controller") {
            status = "REJECTED";
            state_.grant->grant_result_code = "REJECTED_GOVERNANCE_CONTROLLER";
            state_.governance = true;
        }
    }
    if (!result.error) {
        Q_EMIT changed();
        co_return;
    }
    const std::string& code = result.error->code;
    if (is_about(*result.error, "missing_configuration")) state_.missing_configuration = true;
    if (code == "tenant_admin_required") state_.tenant_admin_required = true;
    Q_EMIT changed();
    // These errors don't change the grant.
    if (code.find("totp") != std::string::npos || code == "tenant_admin_required" || code == "token_expired")
        co_return;
    co_await refresh_grants();
}

QFuture<void> TrustCenter::read_home_grant() {
    co_await refresh_trust_center();
    if (state_.load_error) log_info("trust", "home grant read failed: " + state_.load_error->text());
}

GrantExpiry TrustCenter::home_grant_expiry() const {
    if (!state_.loaded || state_.governance) return {};
    return grant_expiry_of(state_.grant, base::utc_now());
}

}  // namespace quillomar::app
