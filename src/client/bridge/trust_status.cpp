#include "client/bridge/trust_status.h"

#include "client/account/registration.h"
#include "client/bridge/call_errors.h"
#include "client/bridge/controller_custody.h"
#include "client/bridge/trust_state.h"

namespace quillomar::client::bridge {

using Error = TrustBridgeErrorInfo;

std::expected<TrustLocalStatus, Error> trust_local_status() {
    TRY(TrustState state, trust_state());
    return TrustLocalStatus{
        .has_controller_key = state.controller.has_value(),
        .controller_key = std::move(state.controller),
        .enrollment = std::move(state.enrollment),
        .latch = std::move(state.latch),
        .verified_controller_count = static_cast<std::int32_t>(state.verified_controller_pubkeys.size())};
}

std::expected<DevicePopSignature, Error> trust_sign_device_pop(const std::string& account_id,
                                                               const std::string& challenge,
                                                               std::int64_t key_session) {
    TRY(const std::uint64_t session, current_key_session(key_session));
    if (account_id.empty()) {
        return trust_error("token_expired",
                           "authenticated account is unavailable for a device-grant request");
    }
    TRY_DO(require_controller_hardware());
    TRY(const LoadedCustody custody, load_connection_controller_custody(account_id, session));
    if (!custody) {
        return trust_error("no_controller_key",
                           "no controller custody is available for a device-grant request");
    }
    const auto pop = sign_device_pop(*custody, account_id, challenge);
    if (!pop) return account_failure(pop.error());
    return DevicePopSignature{account_id, pop->controller_pubkey, pop->message, pop->signature};
}

}  // namespace quillomar::client::bridge
