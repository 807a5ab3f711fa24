#include "app/core/trust/device_grant.h"

#include <algorithm>
#include <array>

#include "base/hex.h"
#include "base/strings.h"

namespace quillomar::app {
namespace {

using namespace std::chrono_literals;
using State = DeviceGrantState;

constexpr auto kExpiringSoon = 7 * 24h;

}  // namespace

std::string normalize_key(std::string_view key) { return base::lower_case(base::trim(key)); }

bool is_device_key(std::string_view key) { return key.size() == 64 && base::from_hex(key).has_value(); }

State grant_state_of_status(std::string_view status) {
    constexpr std::array<std::pair<std::string_view, State>, 7> kStates = {{{"", State::None},
                                                                            {"PENDING", State::Pending},
                                                                            {"APPROVED", State::Approved},
                                                                            {"APPLIED", State::Active},
                                                                            {"REJECTED", State::Rejected},
                                                                            {"EXPIRED", State::Expired},
                                                                            {"REVOKED", State::Revoked}}};
    const auto* const known = std::ranges::find_if(kStates, [&](const auto& one) {
        return base::equals_any_ignoring_case(base::trim(status), {one.first});
    });
    return known == kStates.end() ? State::Unknown : known->second;
}

State grant_state_of(const DeviceGrant& grant, base::UtcTime now) {
    const State state = grant_state_of_status(grant.status);
    return state == State::Active && grant.not_after && *grant.not_after <= now ? State::Expired : state;
}

bool is_active_now(const DeviceGrant& grant, base::UtcTime now) {
    return grant_state_of(grant, now) == State::Active && grant.not_after.has_value();
}

DeviceGrantRejectReason grant_reject_reason(const DeviceGrant& grant) {
    const std::string given = grant.grant_result_code.value_or("");
    const auto is = [&](std::string_view code) {
        return base::equals_any_ignoring_case(base::trim(given), {code});
    };
    if (is("REJECTED_GOVERNANCE_CONTROLLER")) return DeviceGrantRejectReason::GovernanceController;
    return is("REJECTED_SIGNER") ? DeviceGrantRejectReason::Signer : DeviceGrantRejectReason::Owner;
}

GrantExpiry grant_expiry_of(const std::optional<DeviceGrant>& grant, base::UtcTime now) {
    if (!grant || !grant->not_after || grant_state_of_status(grant->status) != State::Active) return {};
    const base::UtcTime end = *grant->not_after;
    if (end <= now) return {GrantExpiryKind::Lapsed, end};
    if (end - now > kExpiringSoon) return {};
    return {GrantExpiryKind::Expiring, end};
}

std::optional<DeviceGrant> best_device_grant(const std::vector<DeviceGrant>& grants,
                                             std::string_view device_key, base::UtcTime now) {
    const std::string key = normalize_key(device_key);
    std::vector<DeviceGrant> own;
    if (!key.empty())
        std::ranges::copy_if(grants, std::back_inserter(own),
                             [&](const DeviceGrant& grant) { return grant.device_pubkey == key; });
    if (own.empty()) return std::nullopt;
    for (const State preferred : {State::Active, State::Approved, State::Pending}) {
        const auto found = std::ranges::find(
            own, preferred, [now](const DeviceGrant& grant) { return grant_state_of(grant, now); });
        if (found != own.end()) return *found;
    }
    return std::ranges::max(own, {}, [](const DeviceGrant& grant) {
        return std::chrono::floor<std::chrono::milliseconds>(grant.created_at.value_or(base::UtcTime()));
    });
}

std::optional<bool> is_governance_controller_key(const DeviceGrantList& list, std::string_view device_key) {
    if (!list.governance_controller_keys) return std::nullopt;
    return std::ranges::count(*list.governance_controller_keys, normalize_key(device_key)) > 0;
}

}  // namespace quillomar::app
