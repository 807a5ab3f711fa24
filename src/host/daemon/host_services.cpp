#include "host/daemon/host_services.h"

#include <unistd.h>

#include "base/build_info.h"
#include "host/daemon/configuration.h"
#include "host/service/agent_logs.h"
#include "host/trust/enrollment.h"
#include "host/trust/trust_state.h"

namespace quillomar::host {
namespace {

constexpr Duration kStatusInterval = 15s;
constexpr std::uint64_t kTrustLifetimeMs = 75'000;

/// An example address, to find out which local address this computer sends from. Nothing is sent to it.
const base::SocketAddress kRouteProbeAddress{base::IpAddress::v4(203, 0, 113, 1), 9};

HostStatus::Trust trust_report() {
    const bool enforced = trust_binding_mode() == TrustBindingMode::Enforce;
    const auto issue = config_issue();
    const auto code = issue ? std::optional<std::string>(*issue) : std::nullopt;
    const TrustSyncStatus synced = trust_status();
    return {.verified = synced.verified && base::unix_time_ms() <= synced.updated_at_ms + kTrustLifetimeMs,
            .epoch = synced.epoch,
            .controllers = 0,
            .refusal = enforced ? code : std::nullopt,
            .enrollment_mode = enforced ? "enforce" : "observe",
            .observe_issue = enforced ? std::nullopt : code};
}

}  // namespace

void HostServices::tick(Instant now) {
    end_session_.tick(now);
    relays_->tick(now);
    if (!relays_->take_changed() && now < next_status_) return;
    next_status_ = now + kStatusInterval;
    status_file_.write(status(now));
    limit_agent_logs();
}

HostStatus HostServices::status(Instant now) const {
    const auto& pops = relays_->pops();
    const auto lan =
        local_outbound_addr(pops.empty() ? kRouteProbeAddress : pops.front().relay_addr, listening_.port);
    return {.schema_version = 1,
            .pid = static_cast<std::uint32_t>(::getpid()),
            .started_at_ms = started_at_ms_,
            .written_at_ms = base::unix_time_ms(),
            .host_version = std::string(base::kVersion),
            .bind_addr = listening_.text(),
            .lan_addr = lan ? std::optional(lan->text()) : std::nullopt,
            .pops = relays_->pop_status(now),
            .trust = trust_report(),
            .registration = relays_->registration_status()};
}

}  // namespace quillomar::host
