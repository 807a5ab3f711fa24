#include "service_routes.h"

/// Device grants: permissions for devices to control the account's hosts. A device has to prove that it has
/// its key, and an administrator of the account has to approve the request.
namespace quillomar::testing::account {
namespace {

constexpr auto kRequestLife = 24h;
constexpr auto kGrantLife = 90 * 24h;

struct DeviceKey {
    std::string device_pubkey;
    std::optional<std::string> device_label;
    JSON_RECORD(DeviceKey, device_pubkey, device_label)
};
struct Scope {
    bool all_hosts = true;
    std::vector<Texts> hosts;  ///< empty if all_hosts
    JSON_RECORD(Scope, all_hosts, hosts)
};
struct GrantList {
    std::vector<DeviceGrant> items = {};
    bool publisher_configured = true;
    std::vector<std::string> governance_controller_pubkeys;
    std::optional<Scope> device_governance_scope = {};
    JSON_RECORD(GrantList, items, publisher_configured, governance_controller_pubkeys,
                device_governance_scope)
};
struct GovernanceRefusal {
    std::string error = "device_key_is_governance_controller";
    Scope governance_scope;
    JSON_RECORD(GovernanceRefusal, error, governance_scope)
};
struct TotpCode {
    std::string totp_code;
    JSON_RECORD(TotpCode, totp_code)
};

bool is_governance(State& state, const std::string& account, const std::string& key) {
    return std::ranges::count(state.governance_keys(account), key) > 0;
}

/// Returns the grant with the request's id if the user may decide on it now.
std::expected<DeviceGrant*, Answer> grant_to_decide(State& state, const Call& call,
                                                    std::initializer_list<std::string_view> statuses) {
    TRY(const TotpCode code, call.read<TotpCode>());
    if (!call.user->is_admin()) return fail(refusal(403, "tenant_admin_required"));
    DeviceGrant* const grant = find(state.grants, &DeviceGrant::request_id, call.id);
    if (!grant || grant->tenant_root_id != call.user->tenant_root_id) return fail(refusal(404, "not_found"));
    if (grant->status == "EXPIRED") return fail(refusal(409, "device_grant_request_expired"));
    if (std::ranges::count(statuses, grant->status) == 0)
        return fail(refusal(409, "device_grant_request_not_pending"));
    if (!call.user->accepts_totp_code(code.totp_code)) return fail(refusal(403, "invalid_totp_code"));
    return grant;
}

}  // namespace

Result device_grants(State& state, const Call& call) {
    const std::string& account = call.user->tenant_root_id;
    const std::string key = call.query("device_pubkey");
    GrantList list{.governance_controller_pubkeys = state.governance_keys(account)};
    for (const DeviceGrant& grant : state.grants) {
        if (grant.tenant_root_id == account && (key.empty() || grant.device_pubkey == key))
            list.items.push_back(grant);
    }
    if (is_governance(state, account, key)) list.device_governance_scope = Scope();
    return success(list);
}

Result challenge_device(State& state, const Call& call) {
    TRY(const DeviceKey key, call.read<DeviceKey>());
    return request_proof(state, call, key.device_pubkey,
                         "ZQ-device-pop-v1\n" + call.user->id + "\n" + key.device_pubkey);
}

Result request_device_grant(State& state, const Call& call) {
    TRY(const DeviceKey key, call.read<DeviceKey>());
    TRY_DO(check_proof(state, call, key.device_pubkey, "invalid_device_pop"));
    const std::string& account = call.user->tenant_root_id;
    if (is_governance(state, account, key.device_pubkey)) return success(GovernanceRefusal(), 409);
    for (const DeviceGrant& grant : state.grants) {
        if (grant.tenant_root_id != account || grant.device_pubkey != key.device_pubkey) continue;
        // The device may have been lost.
        if (grant.status == "REVOKED") return refusal(409, "device_grant_revoked");
        if (grant.status == "PENDING" || grant.status == "APPROVED")
            return refusal(409, "device_grant_request_conflict");
        if (grant.status == "APPLIED" && utc_now() < grant.not_after) {
            DeviceGrant answer = grant;
            answer.already_authorized = true;
            return success(answer);
        }
    }
    state.grants.push_back({{.request_id = random_text(),
                             .device_pubkey = key.device_pubkey,
                             .device_label = key.device_label,
                             .status = "PENDING",
                             .created_at = utc_now(),
                             .expires_at = utc_now() + kRequestLife},
                            account});
    return success(state.grants.back(), 201);
}

Result approve_device_grant(State& state, const Call& call) {
    TRY(DeviceGrant* const grant, grant_to_decide(state, call, {"PENDING", "APPROVED"}));
    if (!grant->approved_at) grant->approved_at = utc_now();
    grant->status = "APPROVED";
    if (!state.issues_grants) return success(Texts{{"status", "APPROVED_PENDING_APPLY"}});
    grant->status = "APPLIED";
    grant->granted_at = utc_now();
    grant->not_after = utc_now() + kGrantLife;
    ++state.epoch;
    return success(Texts{{"status", "APPROVED_SIGNER_APPLIED"}});
}

Result reject_device_grant(State& state, const Call& call) {
    TRY(DeviceGrant* const grant, grant_to_decide(state, call, {"PENDING"}));
    grant->status = "REJECTED";
    return success(Texts{{"status", "REJECTED"}});
}

}  // namespace quillomar::testing::account
