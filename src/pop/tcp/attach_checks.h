#pragma once

#include "base/rate_limits.h"
#include "pop/client_grants.h"
#include "pop/host_bindings.h"
#include "pop/replay_table.h"
#include "pop/tcp/client_authorization.h"
#include "protocol/frame.h"

namespace quillomar::pop {

/// The region and address of this relay, which connecting peers must name.
struct TcpRelayPlace {
    std::string region;
    base::SocketAddress advertised;
};

/// The challenge that was sent on a connection.
struct IssuedChallenge {
    std::uint64_t connection_id = 0;
    protocol::Nonce32 nonce{};
    bool for_host = false;
};

/// An accepted attach that may wait for the other side.
struct AcceptedAttach {
    protocol::TcpAttach attach;
    HostBinding binding;                             ///< binding of the host
    std::optional<AuthorizedController> controller;  ///< set if the controller has proved its identity

    bool is_host() const { return attach.role == "host"; }
};

/// Checks the first frames of TCP connections. Errors are the end of a log line that begins with "tcp relay
/// attach rejected".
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
    base::PerKeyRateLimiter<std::pair<std::uint64_t, base::IpAddress>> attaches_to_host_{2};
    base::PerKeyRateLimiter<base::IpAddress> attaches_{20};
    /// Counted per known host, and for all unknown hosts of an address together. Hosts send these requests
    /// regularly, and many hosts may share an address.
    base::PerKeyRateLimiter<std::pair<std::uint64_t, base::IpAddress>> challenge_requests_{8};
};

}  // namespace quillomar::pop
