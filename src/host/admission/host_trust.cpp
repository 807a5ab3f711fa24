#include "host/admission/host_trust.h"

#include <fmt/format.h>

#include "host/admission/enrollment.h"

namespace quillomar::host {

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
        if (controller.may_reach(host_id)) keys.push_back(controller.key);
    }
    return keys;
}

}  // namespace quillomar::host
