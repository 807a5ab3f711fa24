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

/// An attempt of a controller in another region to connect to a host of this relay, until the controller has
/// proved its identity.
struct FedAttempt {
    protocol::FedAttemptOpen open;
    std::uint64_t admission_generation = 0;  ///< generation of the host when the attempt started
    std::uint64_t challenge_id = 0;
    protocol::Nonce32 challenge{};
    Instant created;
};

/// A successful attempt. The host's waiting connection may be joined to the stream.
struct FedAdmission {
    std::uint64_t challenge_id = 0;  ///< unique per attempt
    std::uint64_t connection_id = 0;
    std::string host_id;
    std::uint64_t attach_nonce = 0;  ///< nonce of the waiting connection
    DEBUG_FIELDS(FedAdmission, challenge_id, connection_id, host_id, attach_nonce)
};

/// The attempts and sessions from other regions, for all hosts that are registered at this relay. Errors are
/// messages for the log. Thread-safe. Verifies signatures without holding the lock.
class FedHosts {
 public:
    /// Identifies this relay in the data that the controller signs.
    struct Home {
        std::string region;
        base::SocketAddress relay_addr;
    };

    FedHosts(Home home, const HostBindings& bindings);

    const Home& home() const { return home_; }

    /// Starts an attempt. The controller must answer its challenge within 15 seconds. Requests for
    /// controllers that the host doesn't admit are rejected immediately, because any sender can use any
    /// controller's name.
    std::expected<FedAttempt, std::string_view> open(const protocol::FedAttemptOpen& open, StreamRef stream,
                                                     Instant now, std::uint64_t now_ms);
    /// Completes an attempt. The host must have a waiting connection in `tcp`.
    std::expected<FedAdmission, std::string_view> admit(const FedAttempt& attempt, ByteView proof,
                                                        TcpRelay& tcp, Instant now, std::uint64_t now_ms);
    /// Assigns the host's connection to the session, so that it ends when the host leaves. Returns false if
    /// the host has already left.
    bool join(const FedAdmission& admission, const std::shared_ptr<const base::TcpStream>& leg);
    /// Ends the session.
    void release(const FedAdmission& admission);

    /// Drops pending attempts, because the list of admitted controllers has changed.
    void forget_attempts(const std::string& host_id);
    /// Ends all attempts and sessions of the host.
    void remove(const std::string& host_id);
    std::size_t sessions(const std::string& host_id) const;

    /// Removes expired entries. Call it every few seconds.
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
    /// Checks that the controller may control the host with its current registration.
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
