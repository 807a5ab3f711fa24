#pragma once

#include <cstdint>
#include <optional>

#include "client/link/outbound_arbiter.h"
#include "client/live/inbound_state.h"

namespace quillomar::client {

/// How the question for the host's version ended.
enum class HostReportStatus : std::uint8_t { Reported, Malformed, Unreported };

/// Asks the host what it is until it answers, or is known to be too old to answer.
class HostInfoProbe {
 public:
    /// How often to look whether another request is due.
    static constexpr Duration kStep = 50ms;

    /// The host lives: from now on it is expected to answer.
    void ping_answered(Instant now);
    /// Keeps the host's reply when there is one.
    void take_reply(const SessionInboundState& inbound);

    bool request_due(Instant now) const;
    Outcome<transport::ConnectError> request(const OutboundArbiter& outbound, Instant now);

    /// Nothing while the answer may still come.
    std::optional<HostReportStatus> status(Instant now) const;
    /// What the host answered; only with Reported.
    const std::optional<protocol::HostInfoBody>& info() const { return info_; }

 private:
    std::optional<Instant> ping_answered_at_;
    std::optional<Instant> last_request_at_;
    std::uint32_t requests_ = 0;  ///< since the ping was answered
    bool replied_ = false;
    std::optional<protocol::HostInfoBody> info_;
};

}  // namespace quillomar::client
