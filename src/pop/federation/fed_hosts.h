#pragma once

#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "base/tcp_stream.h"
#include "pop/federation/tunnel_streams.h"
#include "pop/host_bindings.h"
#include "pop/tcp_port.h"
#include "protocol/relay/federation_request.h"

namespace quillomar::pop {

/// A controller's wish to reach a host of this relay from another region, until it has proved who it is.
struct FedAttempt {
    protocol::FedAttemptOpen open;
    std::uint64_t admission_generation = 0;  ///< of the host, when the attempt began
    std::uint64_t challenge_id = 0;
    protocol::Nonce32 challenge{};
    Instant created;
};

/// The attempt has succeeded: the host's waiting leg may be joined to the stream.
struct FedAdmission {
    std::uint64_t challenge_id = 0;  ///< no other attempt has it
    std::uint64_t connection_id = 0;
    std::string host_id;
    std::uint64_t attach_nonce = 0;  ///< of the waiting leg
    DEBUG_FIELDS(FedAdmission, challenge_id, connection_id, host_id, attach_nonce)
};

/// The federated attempts and sessions of the hosts that are registered here. Refusals are the words that say
/// why. Any thread may call any operation; signatures are checked while nobody waits for it.
class FedHosts {
 public:
    /// What the controller signs with its proof: this relay as its own region knows it.
    struct Home {
        std::string region;
        base::SocketAddress relay_addr;
    };

    FedHosts(Home home, const HostBindings& bindings);

    const Home& home() const { return home_; }

    /// Begins an attempt, whose challenge the controller has 15 seconds to answer. Anybody can ask in any
    /// controller's name, so those that the host doesn't let in take no place from the others.
    std::expected<FedAttempt, std::string_view> open(const protocol::FedAttemptOpen& open, StreamRef stream,
                                                     Instant now, std::uint64_t now_ms);
    /// The host must have a leg waiting in `tcp`.
    std::expected<FedAdmission, std::string_view> admit(const FedAttempt& attempt, ByteView proof,
                                                        TcpRelay& tcp, Instant now, std::uint64_t now_ms);
    /// The session has its host leg, which ends when the host leaves. False when the host has left already.
    bool join(const FedAdmission& admission, const std::shared_ptr<const base::TcpStream>& leg);
    /// The session is over.
    void release(const FedAdmission& admission);

    /// Who may reach the host has changed: pending attempts count no more.
    void forget_attempts(const std::string& host_id);
    /// Ends the attempts and sessions of the host.
    void remove(const std::string& host_id);
    std::size_t sessions(const std::string& host_id) const;

    /// Forgets what is too old. Called every few seconds.
    void sweep(Instant now);
    std::size_t size() const;

 private:
    using AttemptKey = std::tuple<std::uint64_t, crypto::Ed25519PublicKey, protocol::Nonce32>;

    struct Host {
        std::map<AttemptKey, FedAttempt> attempts;
        std::map<std::uint64_t, std::weak_ptr<const base::TcpStream>> admitted;  ///< by challenge id
        std::map<crypto::Signature, Instant> proofs;

        void sweep(Instant now);
        bool empty() const { return attempts.empty() && admitted.empty() && proofs.empty(); }
    };

    static AttemptKey key_of(const protocol::FedAttemptOpen& open);
    protocol::Nonce32 challenge_for(const FedAttempt& attempt, StreamRef stream) const;
    Outcome<std::string_view> check_pending(const FedAttempt& attempt, const crypto::Signature& proof,
                                            Instant now);
    /// Whether the controller may reach the host, as it is registered now.
    Outcome<std::string_view> check_fed_attempt_policy(const FedAttempt& attempt, std::uint64_t now_ms) const;

    const Home home_;
    const HostBindings& bindings_;
    crypto::Secret32 admission_key_;
    std::uint32_t epoch_ = 0;

    mutable std::mutex hosts_lock_;
    std::unordered_map<std::string, Host> hosts_;
    std::uint32_t challenges_ = 0;
};

}  // namespace quillomar::pop
