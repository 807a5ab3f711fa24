#include "service_routes.h"

/// Controller keys that an account trusts directly, or after an approval.
namespace quillomar::testing::account {
namespace {

struct ControllerKey {
    std::string controller_pubkey;
    std::optional<std::string> device_label;
    JSON_RECORD(ControllerKey, controller_pubkey, device_label)
};
struct Approval {
    std::string acl_scope;
    std::optional<std::vector<std::string>> acl_host_ids;
    std::string totp_code;
    JSON_RECORD(Approval, acl_scope, acl_host_ids, totp_code)
};

}  // namespace

Controller& State::add_controller(const std::string& owner, const std::string& public_key) {
    ++epoch;
    const UtcTime time = utc_now();
    return controllers.emplace_back(Controller{.id = random_text(),
                                               .account_id = owner,
                                               .controller_pubkey = public_key,
                                               .last_seen_at = time,
                                               .created_at = time,
                                               .updated_at = time});
}

std::vector<std::string> State::governance_keys(const std::string& owner) {
    std::vector<std::string> keys;
    for (const Controller& controller : controllers) {
        if (user(controller.account_id).tenant_root_id == owner) keys.push_back(controller.controller_pubkey);
    }
    return keys;
}

Result challenge_controller(State& state, const Call& call) {
    TRY(const ControllerKey key, call.read<ControllerKey>());
    return request_proof(state, call, key.controller_pubkey,
                         "ZQ-controller-pop-v1\n" + call.user->id + "\n" + key.controller_pubkey);
}

Result register_controller(State& state, const Call& call) {
    TRY(const ControllerKey key, call.read<ControllerKey>());
    TRY_DO(check_proof(state, call, key.controller_pubkey, "invalid_controller_proof"));
    state.controllers.push_back({random_text(), call.user->id, key.controller_pubkey, key.device_label,
                                 utc_now(), utc_now(), utc_now()});
    ++state.epoch;
    return success(state.controllers.back(), 201);
}

Result request_controller(State& state, const Call& call) {
    TRY(const ControllerKey key, call.read<ControllerKey>());
    TRY_DO(check_proof(state, call, key.controller_pubkey, "invalid_controller_proof"));
    state.controller_requests.push_back({{.request_id = random_text(),
                                          .controller_pubkey = key.controller_pubkey,
                                          .device_label = key.device_label,
                                          .status = "PENDING",
                                          .created_at = utc_now(),
                                          .expires_at = utc_now() + 10min},
                                         call.user->id});
    return success(state.controller_requests.back(), 201);
}

Result controller_requests(State& state, const Call& call) {
    List<ControllerRequest> list;
    std::ranges::copy_if(state.controller_requests, std::back_inserter(list.items),
                         [&](const auto& request) { return request.account_id == call.user->id; });
    return success(list);
}

Result approve_controller(State& state, const Call& call) {
    TRY(const Approval approval, call.read<Approval>());
    ControllerRequest* const request =
        find(state.controller_requests, &ControllerRequest::request_id, call.id);
    if (!request || request->account_id != call.user->id) return refusal(404, "not_found");
    if (request->status != "PENDING") return refusal(409, "controller_request_not_pending");
    if (approval.acl_scope != "ALL_HOSTS" && !(approval.acl_scope == "SELECTED" && approval.acl_host_ids))
        return refusal(400, "invalid_acl_scope");
    if (!call.user->accepts_totp_code(approval.totp_code)) return refusal(403, "invalid_totp_code");
    request->status = "APPROVED";
    request->acl_scope = approval.acl_scope;
    request->acl_host_ids = approval.acl_host_ids.value_or(std::vector<std::string>());
    request->approved_at = utc_now();
    request->approved_by = call.user->id;
    return success(Texts{{"request_id", call.id}, {"status", "APPROVED_PENDING_APPLY"}});
}

}  // namespace quillomar::testing::account
