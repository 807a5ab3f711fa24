#pragma once

#include "base/rate_limits.h"
#include "pop/client_grants.h"
#include "pop/host_bindings.h"
#include "pop/replay_table.h"
#include "pop/tcp/client_authorization.h"
#include "protocol/frame.h"

namespace quillomar::pop {

/// Where the relay is, as those who attach must name it.
struct TcpRelayPlace {
    std::string region;
    base::SocketAddress advertised;
};

/// What a connection was asked to sign.
struct IssuedChallenge {
    std::uint64_t connection_id = 0;
    protocol::Nonce32 nonce{};
    bool for_host = false;
};

/// An attach that may wait for its other side.
struct AcceptedAttach {
    protocol::TcpAttach attach;
    HostBinding binding;                             ///< of the host
    std::optional<AuthorizedController> controller;  ///< when one proved who it is

    bool is_host() const { return attach.role == "host"; }
};

/// Judges the first frames of those who come over TCP. Refusals are the end of a log line, which begins with
/// "tcp relay attach rejected".
class AttachChecks {
 public:
    AttachChecks(TcpRelayPlace place, const HostBindings& bindings, const ClientGrants& grants)
        : place_(std::move(place)), bindings_(bindings), grants_(grants) {}

    std::expected<IssuedChallenge, std::string> check_challenge_request(const protocol::Frame& frame,
                                                                        const base::IpAddress& source,
                                                                        Instant now);
    std::expected<AcceptedAttach, std::string> check_attach(const protocol::Frame& frame,
                                                            const base::IpAddress& source,
                                                            const std::optional<IssuedChallenge>& challenge,
                                                            Instant now);

 private:
    bool names_this_relay(const protocol::TcpAttachChallengeRequest& leg) const;
    Outcome<std::string> check_host(const AcceptedAttach& host);
    Outcome<std::string> check_client(AcceptedAttach& client, const base::IpAddress& source,
                                      const std::optional<IssuedChallenge>& challenge, Instant now);

    const TcpRelayPlace place_;
    const HostBindings& bindings_;
    const ClientGrants& grants_;

    ReplayTable host_attaches_;
    ClientAuthzReplayCache client_authorizations_;
    base::ShareLimiter<std::pair<std::uint64_t, base::IpAddress>> attaches_to_host_{2};
    base::ShareLimiter<base::IpAddress> attaches_{20};
    /// Of a known host, or of all others at its address: hosts ask all the time, and many may have one
    /// address.
    base::ShareLimiter<std::pair<std::uint64_t, base::IpAddress>> challenge_requests_{8};
};

}  // namespace quillomar::pop
