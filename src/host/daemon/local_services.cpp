#include "host/daemon/local_services.h"

#include <unistd.h>

#include "host/admission/enrollment.h"
#include "host/build_info.h"
#include "host/daemon/configuration.h"

namespace quillomar::host {
namespace {

constexpr Duration kStatusEvery = 15s;

/// Only its route matters: nothing is ever sent there.
const base::SocketAddress kSomewhere{base::IpAddress::v4(203, 0, 113, 1), 9};

/// The local address from which this computer would talk to another.
std::optional<base::IpAddress> local_outbound_addr(const base::SocketAddress& peer) {
    const auto socket = base::UdpSocket::bind({});
    if (!socket || !socket->connect(peer)) return std::nullopt;
    const auto local = socket->local_address();
    return local ? std::optional(local->ip) : std::nullopt;
}

HostStatus::Trust trust_status() {
    const bool enforced = trust_binding_mode() == TrustBindingMode::Enforce;
    const auto issue = config_issue();
    const auto code = issue ? std::optional<std::string>(*issue) : std::nullopt;
    return {.verified = false,
            .epoch = 0,
            .controllers = 0,
            .refusal = enforced ? code : std::nullopt,
            .enrollment_mode = enforced ? "enforce" : "observe",
            .observe_issue = enforced ? std::nullopt : code};
}

HostStatus::Registration registration_status() {
    if (!v4_registration_mode()) return {};
    return {.state = "diagnostic_off",
            .state_reason = "diagnostic_off",
            .state_detail =
                "QUILLOMAR_HOST_V4_REGISTRATION is explicitly off (diagnostic mode): no POP registration, "
                "every session refused",
            .diagnostic_off = true};
}

}  // namespace

void LocalServices::tick(Instant now) {
    end_session_.tick(now);
    if (now < next_status_) return;
    next_status_ = now + kStatusEvery;
    status_file_.write(status());
}

HostStatus LocalServices::status() const {
    const auto lan = local_outbound_addr(kSomewhere);
    return {.schema_version = 1,
            .pid = static_cast<std::uint32_t>(::getpid()),
            .started_at_ms = started_at_ms_,
            .written_at_ms = base::unix_time_ms(),
            .host_version = std::string(kHostVersion),
            .bind_addr = listening_.text(),
            .lan_addr = lan ? std::optional(base::SocketAddress{*lan, listening_.port}.text()) : std::nullopt,
            .pops = {},
            .trust = trust_status(),
            .registration = registration_status()};
}

}  // namespace quillomar::host
