#pragma once

#include "base/rate_limits.h"
#include "pop/federation/federation_snapshot.h"
#include "pop/federation/restart_epoch.h"
#include "pop/federation/tunnel_runtime.h"
#include "pop/federation_port.h"
#include "pop/recent_events.h"
#include "pop/token_bucket.h"

namespace quillomar::pop {

/// Identifies this relay to the relays of other regions.
struct FederationSettings {
    std::string region;
    base::SocketAddress relay_addr;      ///< address that hosts sign in their records
    base::SocketAddress relay_tcp_addr;  ///< address for TCP connections
    std::vector<FederationPeer> peers;
    crypto::Secret32 secret;
    crypto::Secret32 signing_key;  ///< signs the answers to controllers
};

/// The relays of other regions, for the control loop and the TCP relay.
class RelayFederation final : public Federation {
 public:
    /// The environment determines whether there are tunnels. `socket` is the relay's UDP socket.
    RelayFederation(FederationSettings settings, const base::UdpSocket& socket, const HostBindings& bindings);
    ~RelayFederation() override { stop(); }

    bool has_peers() const override { return !settings_.peers.empty(); }
    bool is_peer(const base::SocketAddress& address) const override { return senders_.contains(address); }
    bool reaches(const std::string& region) const override {
        return !tunnel_enabled_ || connections_.find(region);
    }
    bool handle_delta(ByteView datagram, const base::SocketAddress& source, Instant now) override;
    const protocol::PeerRecord* find(std::uint64_t connection_id) const override;
    bool uses_tunnel(const protocol::PeerRecord& record, Instant now) const override;
    std::optional<EntryCookie> request(const protocol::ZqRv1FedRequest& request,
                                       const std::optional<protocol::Nonce32>& request_nonce,
                                       const base::SocketAddress& source, Instant now) override;
    std::unique_ptr<FederatedLeg> redeem(const protocol::ZqRv1FedAttach& attach) override;

    void host_bound(const crypto::Ed25519PublicKey& host_key) override;
    void host_published(std::uint64_t connection_id, const protocol::PeerRecord& record,
                        Instant now) override;
    void host_left(std::uint64_t connection_id, const crypto::Ed25519PublicKey& host_key) override;
    void housekeeping(Instant now) override;

    void start(TcpRelay& tcp) override;
    void stop() override { tunnels_.reset(); }

 private:
    void start_producer();
    void log_readiness(const std::string& host_id, std::uint64_t connection_id) const;

    const FederationSettings settings_;
    const bool tunnel_enabled_;
    const base::UdpSocket& socket_;

    /// The limits for datagrams from another relay. Its address can be forged.
    struct DeltaSender {
        std::string region;
        // Limits how many host signatures are verified for this relay. A flood of forged hosts doesn't block
        // the known ones.
        TokenBucket known_hosts, new_hosts;
    };

    // Used only by the control loop
    std::map<base::SocketAddress, DeltaSender> senders_;
    FedRegistry registry_;
    FederationSnapshot snapshot_;
    /// Requests by the number that the controller has assigned, so that a duplicate doesn't start a second
    /// attempt.
    RecentEvents<std::pair<std::uint64_t, protocol::Nonce32>> seen_requests_{300s, 65536};
    /// prevents that one address uses all streams of a tunnel
    base::PerKeyRateLimiter<base::IpAddress> attempts_{20};
    Instant last_sweep_{};

    // Shared with the tunnels
    FedHosts hosts_;
    EntryAttempts entry_;
    HomeStatusLedger ledger_;
    std::optional<base::FileLock> epoch_lock_;
    std::optional<HomeStatusProducer> producer_;
    TunnelConnections connections_;
    std::optional<FederationTables> tables_;
    std::optional<TunnelRuntime> tunnels_;
};

}  // namespace quillomar::pop
