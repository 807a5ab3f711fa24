#include "client/session/host_info_probe.h"

#include "client/link/host_info_request.h"

namespace quillomar::client {
namespace {

constexpr Duration kRepeatAfter = 300ms;
constexpr std::uint32_t kMinRequests = 4;
constexpr Duration kMinTimeout = 1500ms;

}  // namespace

void HostInfoProbe::ping_answered(Instant now) {
    if (!ping_answered_at_) ping_answered_at_ = now;
}

void HostInfoProbe::read_reply(const SessionInboundState& inbound) {
    if (replied_ || !inbound.host_info) return;
    replied_ = true;
    info_ = inbound.host_info->info;
}

bool HostInfoProbe::request_due(Instant now) const {
    return !last_request_at_ || (ping_answered_at_ && *last_request_at_ < *ping_answered_at_) ||
           now - *last_request_at_ >= kRepeatAfter;
}

Outcome<transport::ConnectError> HostInfoProbe::request(const OutboundArbiter& outbound, Instant now) {
    TRY_DO(outbound.send(OutboundLane::Control, host_info_request()));
    if (ping_answered_at_) ++requests_;
    last_request_at_ = now;
    return {};
}

std::optional<HostReportStatus> HostInfoProbe::status(Instant now) const {
    if (replied_) return info_ ? HostReportStatus::Reported : HostReportStatus::Malformed;
    const bool had_enough_time =
        ping_answered_at_ && requests_ >= kMinRequests && now - *ping_answered_at_ >= kMinTimeout;
    return had_enough_time ? std::optional(HostReportStatus::Unreported) : std::nullopt;
}

}  // namespace quillomar::client
