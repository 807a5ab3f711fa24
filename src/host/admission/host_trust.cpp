#include "host/admission/host_trust.h"

#include <fmt/format.h>

#include "base/guarded.h"
#include "host/trust/enrollment.h"

namespace quillomar::host {
namespace {

constexpr Duration kCacheLifetime = 1s;

}  // namespace

std::expected<HostTrust, std::string> HostTrust::load() {
    TRY(TrustedControllerSet controllers, current_trusted_controllers());
    return HostTrust{std::move(controllers), load_host_auth_config(), host::enrollment_refusal()};
}

Outcome<std::string> HostTrust::check_enrolled() const {
    if (!enrollment_refusal) return {};
    return fail(fmt::format("host not enrolled ({}): no controller is admitted", *enrollment_refusal));
}

std::vector<crypto::Ed25519PublicKey> HostTrust::keys_for(std::string_view host_id) const {
    std::vector<crypto::Ed25519PublicKey> keys;
    if (enrollment_refusal) return keys;
    for (const auto& controller : controllers) {
        if (controller.may_control(host_id)) keys.push_back(controller.key);
    }
    return keys;
}

TrustLookup cached_trust_lookup() {
    struct Loaded {
        Instant at;
        std::expected<HostTrust, std::string> trust;
    };
    return [last = std::make_shared<base::Guarded<std::optional<Loaded>>>()] {
        const Instant now = base::monotonic_now();
        if (auto loaded = last->get(); loaded && now - loaded->at < kCacheLifetime)
            return std::move(loaded->trust);
        auto trust = HostTrust::load();
        last->set(Loaded{now, trust});
        return trust;
    };
}

}  // namespace quillomar::host
