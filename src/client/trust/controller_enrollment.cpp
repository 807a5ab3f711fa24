#include "client/trust/controller_enrollment.h"

#include "base/clock.h"
#include "base/rfc3339.h"
#include "client/account/registration.h"
#include "client/trust/controller_custody.h"
#include "client/trust/trust_errors.h"
#include "client/trust/trust_state.h"

namespace quillomar::client {
namespace {

using Error = TrustBridgeErrorInfo;
using Marker = ControllerEnrollmentSummary;

/// Returns the id of the signed-in account. `message` is the error message if no user is signed in.
std::expected<std::string, Error> account_of(const AccountSession& session, std::string_view message) {
    const auto& user = session.user;
    if (!user || user->id.empty()) return trust_error("token_expired", std::string(message));
    return user->id;
}

Marker marker_of(const std::string& account_id, const ControllerEnrollment& request) {
    const auto expiry = request.expires_at.time_since_epoch();
    return {.account_id = account_id,
            .request_id = request.request_id,
            .controller_pubkey = request.controller_pubkey,
            .device_label = request.device_label,
            .status = request.status,
            .approved_at = std::nullopt,
            .approved_by = std::nullopt,
            .created_at = base::to_rfc3339(request.created_at),
            .expires_at = base::to_rfc3339(request.expires_at),
            .expires_at_ms = std::chrono::floor<std::chrono::milliseconds>(expiry).count()};
}

/// Returns true if an earlier request is still valid, so that another one is unnecessary.
bool is_still_valid(const Marker& marker, const ControllerKeySummary& key) {
    if (marker.account_id != key.account_id || marker.controller_pubkey != key.controller_raw_pubkey_hex ||
        marker.status == "REJECTED" || marker.status == "EXPIRED") {
        return false;
    }
    return marker.status != "PENDING" ||
           marker.expires_at_ms > static_cast<std::int64_t>(base::unix_time_ms());
}

/// Sends the request, signed with the stored controller key.
std::expected<ControllerEnrollment, Error> request_enrollment(const AccountSession& session,
                                                              const std::string& account_id,
                                                              const std::optional<std::string>& device_label,
                                                              std::uint64_t ticket, std::string_view no_key) {
    TRY(const LoadedCustody custody, load_connection_controller_custody(account_id, ticket));
    if (!custody) return trust_error("no_controller_key", std::string(no_key));
    Account account(session);
    auto request = enroll_account_controller_se(account, *custody, device_label);
    if (!request) return account_failure(request.error());
    return *std::move(request);
}

/// Returns the request that this computer has made with its current key.
std::expected<Marker, Error> marker_for_refresh(const TrustState& state, const std::string& account_id) {
    if (!state.enrollment) {
        return trust_error("no_enrollment_marker",
                           "no persisted controller enrollment marker is available for refresh");
    }
    const Marker& marker = *state.enrollment;
    if (marker.account_id != account_id) {
        return trust_error("account_mismatch", "controller enrollment marker belongs to another account");
    }
    if (!state.controller) {
        return trust_error("no_controller_key",
                           "no persisted controller key is available for enrollment refresh");
    }
    if (state.controller->account_id != account_id ||
        state.controller->controller_raw_pubkey_hex != marker.controller_pubkey) {
        return trust_error("account_mismatch",
                           "controller enrollment marker does not match the persisted account key");
    }
    if (marker.request_id.empty() || marker.controller_pubkey.empty()) {
        return trust_error("invalid_enrollment_marker", "controller enrollment marker is incomplete");
    }
    return marker;
}

}  // namespace

std::expected<EnrollmentRequest, Error> enroll_controller_key(const AccountSession& session,
                                                              const std::optional<std::string>& device_label,
                                                              std::int64_t key_session) {
    TRY(const std::uint64_t ticket, current_key_session(key_session));
    TRY(const std::string account_id,
        account_of(session, "authenticated account is unavailable for controller enrollment"));
    TRY_DO(require_controller_hardware());
    TRY(const TrustState state, trust_state());
    if (!state.controller) {
        return trust_error("no_controller_key", "no persisted controller key is available for enrollment");
    }
    const ControllerKeySummary& key = *state.controller;
    if (key.account_id != account_id) {
        return trust_error("account_mismatch", "persisted controller key belongs to another account");
    }
    if (state.enrollment && is_still_valid(*state.enrollment, key))
        return EnrollmentRequest{*state.enrollment, true};

    TRY(const ControllerEnrollment request,
        request_enrollment(session, account_id, device_label, ticket,
                           "no controller custody is available for enrollment"));
    if (request.controller_pubkey != key.controller_raw_pubkey_hex || request.status != "PENDING") {
        return trust_error(
            "enrollment_response_mismatch",
            "R1 enrollment response did not match the submitted controller key and PENDING status");
    }
    const Marker marker = marker_of(account_id, request);
    const auto keep_marker = [&](TrustState& now) -> Outcome<Error> {
        if (!now.controller) {
            return trust_error("no_controller_key", "controller key disappeared before enrollment commit");
        }
        if (now.controller->account_id != marker.account_id ||
            now.controller->controller_raw_pubkey_hex != marker.controller_pubkey) {
            return trust_error("account_mismatch", "controller key changed during enrollment");
        }
        now.enrollment = marker;
        return {};
    };
    TRY_DO(change_trust_state(keep_marker));
    return EnrollmentRequest{marker};
}

std::expected<Marker, Error> request_host_access(const AccountSession& session,
                                                 const std::optional<std::string>& device_label,
                                                 std::int64_t key_session) {
    TRY(const std::uint64_t ticket, current_key_session(key_session));
    TRY(const std::string account_id,
        account_of(session, "authenticated account is unavailable for a host-access request"));
    TRY_DO(require_controller_hardware());
    TRY(const ControllerEnrollment request,
        request_enrollment(session, account_id, device_label, ticket,
                           "no controller custody is available for a host-access request"));
    return marker_of(account_id, request);
}

std::expected<std::string, Error> approve_controller(const AccountSession& session,
                                                     const std::string& request_id,
                                                     const std::string& acl_scope,
                                                     const std::vector<std::string>& acl_host_ids,
                                                     const std::string& totp_code) {
    const auto scope = base::json_value_of<ControllerAclScope>(acl_scope);
    if (!scope) return trust_error("invalid_acl_scope", "controller approval ACL scope is invalid");
    const bool selected = scope == ControllerAclScope::Selected;
    Account account(session);
    const auto answer =
        approve_controller_request(account, request_id,
                                   {.acl_scope = *scope,
                                    .acl_host_ids = selected ? std::optional(acl_host_ids) : std::nullopt,
                                    .totp_code = totp_code});
    if (!answer) return account_failure(answer.error());

    const auto status = answer->status == "APPROVED_PENDING_APPLY"    ? "APPROVED"
                        : answer->status == "APPROVED_SIGNER_APPLIED" ? "APPLIED"
                                                                      : nullptr;
    const auto follow = [&](TrustState& state) -> Outcome<Error> {
        if (state.enrollment && state.enrollment->request_id == request_id) state.enrollment->status = status;
        return {};
    };
    if (status) (void)change_trust_state(follow);  // the approval is valid even if this fails
    return answer->status;
}

std::expected<Marker, Error> refresh_enrollment(const AccountSession& session) {
    TRY(const std::string account_id,
        account_of(session, "authenticated account is unavailable for controller enrollment refresh"));
    TRY(const TrustState state, trust_state());
    TRY(const Marker asked, marker_for_refresh(state, account_id));
    Account account(session);
    const auto requests = list_controller_requests(account);
    if (!requests) return account_failure(requests.error());
    const auto found = std::ranges::find_if(requests->items, [&](const ControllerRequestStatus& request) {
        return request.request_id == asked.request_id && request.controller_pubkey == asked.controller_pubkey;
    });
    if (found == requests->items.end()) {
        return trust_error(
            "enrollment_status_not_found",
            "no controller request matched both the local request id and controller public key");
    }

    Marker refreshed = asked;
    refreshed.status = base::json_text_of(found->status);
    refreshed.approved_at =
        found->approved_at ? std::optional(base::to_rfc3339(*found->approved_at)) : std::nullopt;
    refreshed.approved_by = found->approved_by;
    const auto commit = [&](TrustState& now) -> Outcome<Error> {
        TRY(const Marker current, marker_for_refresh(now, account_id));
        if (current.request_id != asked.request_id || current.controller_pubkey != asked.controller_pubkey) {
            return trust_error("enrollment_marker_changed",
                               "controller enrollment marker changed during status refresh");
        }
        now.enrollment = refreshed;
        return {};
    };
    TRY_DO(change_trust_state(commit));
    return refreshed;
}

}  // namespace quillomar::client
