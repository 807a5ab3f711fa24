#pragma once

#include "pop/tcp/bridge_context.h"
#include "pop/tcp/leg_stream.h"

namespace quillomar::pop {

/// A host, and the controller that it has accepted.
struct JoinedLegs {
    std::uint64_t connection_id;
    LegStream host;
    LegStream client;
    std::optional<crypto::Ed25519PublicKey> controller;
    std::vector<TcpConnSlot> slots;
    std::unique_ptr<const BridgeRegistry::BridgeRegistration> registration;
};

/// Returns true for records between one side and the relay, which aren't forwarded.
bool ends_at_relay(ByteView frame, Side from, std::uint64_t connection_id);

/// Connects a host with the waiting controllers, one after another, until it accepts one of them.
class Pairing {
 public:
    /// The poller's tokens are `token` for the host and `token` + 1 for the controller.
    Pairing(PendingPair pair, std::uint64_t token, const BridgeContext& context, base::Poller& poller,
            std::span<std::uint8_t> buffer, Instant now);
    ~Pairing();
    Pairing(const Pairing&) = delete;
    Pairing& operator=(const Pairing&) = delete;

    enum class State { InProgress, Accepted, Ended };
    State ready(Side side, const base::Poller::Ready& event, Instant now);
    /// Starts and ends attempts, including the first one.
    State check_timers(Instant now);

    std::uint64_t connection_id() const { return connection_id_; }
    /// Returns the connections after the host has accepted a controller. They remain registered with the
    /// poller.
    JoinedLegs take_accepted();
    /// Returns the remaining controllers after the pairing has ended. They can still be connected with the
    /// next connection of the host.
    std::deque<ClientCandidate> take_untried() { return std::move(untried_); }

 private:
    /// The controller that currently communicates with the host.
    struct Attempt {
        ClientCandidate candidate;  ///< without its stream
        LegStream stream;
        Instant started_at;
        bool hello_received = false;
        bool authenticated = false;
        State verdict = State::InProgress;  ///< Ended: only this attempt has ended
    };

    void begin_attempt(Instant now);
    std::optional<protocol::BridgeRefusal> bridge_refusal() const;
    void copy(Side from, Instant now);
    RecordAction judge(ByteView frame, Side from);
    void client_failed(Instant now);
    void host_failed();
    void watch();
    void forget_client();
    std::string cid() const;

    const std::uint64_t connection_id_;
    const std::uint64_t token_;
    const BridgeContext& context_;
    base::Poller& poller_;
    const std::span<std::uint8_t> buffer_;  // buffer of the loop

    const std::uint64_t authorization_serial_;
    std::vector<TcpConnSlot> host_slots_;
    LegStream host_;
    std::unique_ptr<const BridgeRegistry::BridgeRegistration> registration_;
    std::deque<ClientCandidate> untried_;
    std::optional<Attempt> attempt_;

    State state_ = State::InProgress;
    const Instant started_;
    Instant next_attempt_;
    int attempts_ = 0;
};

}  // namespace quillomar::pop
