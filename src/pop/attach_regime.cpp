#include "pop/attach_regime.h"

#include <algorithm>

#include "base/hex.h"

namespace quillomar::pop {
namespace {

constexpr std::uint64_t kMaxLifetimeMs = 60'000;

template <typename Controllers>
auto find(const Controllers& controllers, const crypto::Ed25519PublicKey& key) {
    auto found = std::find_if(controllers.begin(), controllers.end(),
                              [&](const auto& controller) { return controller.key == key; });
    return found == controllers.end() ? nullptr : &*found;
}

std::vector<crypto::Ed25519PublicKey> controller_keys(const AttachRegime& regime) {
    if (const auto* trusted = std::get_if<TrustedControllers>(&regime)) return trusted->keys;
    std::vector<crypto::Ed25519PublicKey> keys;
    if (const auto* snapshot = std::get_if<AdmittedSnapshot>(&regime)) {
        for (const auto& controller : snapshot->governance_controllers) keys.push_back(controller.key);
        for (const auto& grant : snapshot->device_grants) keys.push_back(grant.key);
    }
    return keys;
}

}  // namespace

bool AdmittedSnapshot::Controller::may_control(std::string_view host_id) const {
    return all_hosts ||
           std::find(allowed_host_ids.begin(), allowed_host_ids.end(), host_id) != allowed_host_ids.end();
}

std::string_view authorize_controller(const AdmittedSnapshot& snapshot,
                                      const crypto::Ed25519PublicKey& controller, std::string_view host_id,
                                      std::uint64_t now_ms) {
    const std::uint64_t issued = snapshot.issued_at_ms;
    const std::uint64_t expires = snapshot.expires_at_ms;
    if (issued >= expires || expires - issued > kMaxLifetimeMs) return "snapshot_lifetime_exceeded";
    if (now_ms >= expires) return "snapshot_expired";
    if (now_ms < issued) return "snapshot_not_yet_valid";
    if (snapshot.governance_controllers.empty()) return "empty_governance";

    const auto* governance = find(snapshot.governance_controllers, controller);
    if (const auto* grant = find(snapshot.device_grants, controller)) {
        if (governance) return "key_in_both_segments";
        if (now_ms >= grant->not_after_ms) return "grant_expired";
        return grant->may_control(host_id) ? "" : "device_host_not_in_acl";
    }
    if (!governance) return "controller_not_authorized";
    return governance->may_control(host_id) ? "" : "governance_host_not_in_acl";
}

std::string authorized_set_sha16(const AttachRegime& regime) {
    auto keys = controller_keys(regime);
    std::sort(keys.begin(), keys.end());
    Bytes joined;
    for (const auto& key : keys) joined.insert(joined.end(), key.begin(), key.end());
    const crypto::Hash digest = crypto::default_suite().transcript_hash(joined);
    return base::to_hex(ByteView(digest).first(8));
}

}  // namespace quillomar::pop
