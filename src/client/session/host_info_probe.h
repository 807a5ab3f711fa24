#pragma once

#include <cstdint>
#include <optional>

#include "client/link/outbound_arbiter.h"
#include "client/session/inbound_state.h"

namespace quillomar::client {

/// The result of requesting the host's version.
enum class HostReportStatus : std::uint8_t { Reported, Malformed, Unreported };

/// Requests the host's version until it answers, or until it is clear that it is too old to answer.
class HostInfoProbe {
 public:
    /// Interval for checking whether another request is due.
    static constexpr Duration kStep = 50ms;

    /// Call this when the host has answered a ping. It should then answer this request soon, too.
    void ping_answered(Instant now);
    /// Stores the host's reply if it has arrived.
    void read_reply(const SessionInboundState& inbound);

    bool request_due(Instant now) const;
    Outcome<transport::ConnectError> request(const OutboundArbiter& outbound, Instant now);

    /// Returns std::nullopt while the host may still answer.
    std::optional<HostReportStatus> status(Instant now) const;
    /// Returns the host's answer. Only set if the status is Reported.
    const std::optional<protocol::HostInfoBody>& info() const { return info_; }

 private:
    std::optional<Instant> ping_answered_at_;
    std::optional<Instant> last_request_at_;
    std::uint32_t requests_ = 0;  ///< requests since the ping was answered
    bool replied_ = false;
    std::optional<protocol::HostInfoBody> info_;
};

}  // namespace quillomar::client
