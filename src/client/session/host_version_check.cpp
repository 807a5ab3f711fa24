#include "client/session/host_version_check.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/thread.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using transport::diagnostic_event;

std::string_view status_name(HostReportStatus status) {
    switch (status) {
        case HostReportStatus::Reported: return "reported";
        case HostReportStatus::Malformed: return "malformed";
        case HostReportStatus::Unreported: return "unreported";
    }
    return "";
}

std::string_view decision_name(HostVersionDecision decision) {
    switch (decision) {
        case HostVersionDecision::Accept: return "accept";
        case HostVersionDecision::Warn: return "warn";
        case HostVersionDecision::Refuse: return "refuse";
    }
    return "";
}

std::string_view platform_name(protocol::HostPlatform platform) {
    switch (platform) {
        case protocol::HostPlatform::Macos: return "macos";
        case protocol::HostPlatform::Windows: return "windows";
        case protocol::HostPlatform::Linux: return "linux";
    }
    return "";
}

HostVersionDecision decide(const std::optional<protocol::HostInfoBody>& info, const HostFloorPolicy& policy) {
    if (info && info->version >= policy.floor) return HostVersionDecision::Accept;
    return policy.enforce ? HostVersionDecision::Refuse : HostVersionDecision::Warn;
}

void check_in_background(HostInfoProbe probe, const HostFloorPolicy& policy, const OutboundArbiter& outbound,
                         SessionState& state, const std::string& host_id, Instant deadline) {
    while (true) {
        const bool ended = state.inbound.read([&](const SessionInboundState& inbound) {
            probe.read_reply(inbound);
            return inbound.session_ended;
        });
        const Instant now = base::monotonic_now();
        if (const auto status = probe.status(now)) {
            return record_host_version_check(host_id, HostVersionCheck(*status, probe.info(), policy));
        }
        if (ended) return;
        if (now >= deadline) break;
        if (probe.request_due(now) && !probe.request(outbound, now)) return;
        state.inbound.wait_until(std::min(deadline, now + HostInfoProbe::kStep),
                                 [](const SessionInboundState& inbound) {
                                     return inbound.host_info.has_value() || inbound.session_ended;
                                 });
    }
    fmt::print(stderr,
               "[Quillomar][host-floor] host version check for {} did not complete in the background; no "
               "warning recorded\n",
               base::printable(host_id));
    diagnostic_event("[09]", "host_version_check_incomplete", {{"host_id", host_id}});
}

}  // namespace

HostVersionCheck::HostVersionCheck(HostReportStatus reported, std::optional<protocol::HostInfoBody> host,
                                   const HostFloorPolicy& floor_policy)
    : status(reported), info(host), policy(floor_policy), decision(decide(host, floor_policy)) {}

std::optional<std::string> HostVersionCheck::reported_version() const {
    return info ? std::optional(info->version.text()) : std::nullopt;
}

transport::ConnectError HostVersionCheck::refusal() const {
    return transport::connect_error::HostBelowVersionFloor{reported_version(), status_name(status),
                                                           policy.floor.text()};
}

void record_host_version_check(const std::string& host_id, const HostVersionCheck& check) {
    diagnostic_event("[09]", "host_version_verdict",
                     {{"host_id", host_id},
                      {"verdict", std::string(status_name(check.status))},
                      {"reported", check.reported_version().value_or("")},
                      {"platform", std::string(check.info ? platform_name(check.info->platform) : "")},
                      {"required", check.policy.floor.text()},
                      {"decision", std::string(decision_name(check.decision))}});
}

void spawn_background_host_version_check(HostInfoProbe probe, const HostFloorPolicy& policy,
                                         OutboundArbiter outbound, std::shared_ptr<SessionState> state,
                                         const std::string& host_id, Instant deadline) {
    auto thread = base::Thread::start(
        "quillomar-host-version-check", [=, outbound = std::move(outbound), state = std::move(state)] {
            check_in_background(probe, policy, outbound, *state, host_id, deadline);
        });
    if (thread) return thread->detach();
    fmt::print(stderr, "[Quillomar][host-floor] could not start the background version check: {}\n",
               thread.error().message());
}

}  // namespace quillomar::client
