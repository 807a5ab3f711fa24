#pragma once

#include "pop/tcp/bridge_context.h"
#include "pop/tcp/leg_stream.h"

namespace quillomar::pop {

/// A host and the controller that it accepted.
struct JoinedLegs {
    std::uint64_t connection_id;
    LegStream host;
    LegStream client;
    std::optional<crypto::Ed25519PublicKey> controller;
    std::vector<TcpConnSlot> slots;
    std::unique_ptr<const BridgeRegistry::BridgeRegistration> registration;
};

/// Records that are between one side and the relay only.
bool ends_at_relay(ByteView frame, Side from, std::uint64_t connection_id);

/// Lets the controllers that wait for a host speak to it one after the other, until it accepts one.
class Pairing {
 public:
    /// The poller's tokens are `token` for the host, and the next number for the controller.
    Pairing(PendingPair pair, std::uint64_t token, const BridgeContext& context, base::Poller& poller,
            std::span<std::uint8_t> buffer, Instant now);
    ~Pairing();
    Pairing(const Pairing&) = delete;
    Pairing& operator=(const Pairing&) = delete;

    enum class State { Going, Accepted, Over };
    State ready(Side side, const base::Poller::Ready& event, Instant now);
    /// Begins and ends attempts; the first one too.
    State check_timers(Instant now);

    std::uint64_t connection_id() const { return connection_id_; }
    /// Once the host has accepted a controller. The poller still watches the two.
    JoinedLegs take_accepted();
    /// Once it is over: the controllers that can still meet the host on another leg.
    std::deque<ClientCandidate> take_untried() { return std::move(untried_); }

 private:
    /// The controller whose turn it is.
    struct Attempt {
        ClientCandidate candidate;  ///< without its stream
        LegStream stream;
        Instant began;
        bool said_hello = false;
        bool authenticated = false;
        State verdict = State::Going;  ///< Over: of this attempt
    };

    void begin_attempt(Instant now);
    std::optional<protocol::BridgeRefusal> bridge_refusal() const;
    void copy(Side from, Instant now);
    RecordFate judge(ByteView frame, Side from);
    void client_failed(Instant now);
    void host_failed();
    void watch();
    void forget_client();
    std::string cid() const;

    const std::uint64_t connection_id_;
    const std::uint64_t token_;
    const BridgeContext& context_;
    base::Poller& poller_;
    const std::span<std::uint8_t> buffer_;  // the loop's

    const std::uint64_t authorization_serial_;
    std::vector<TcpConnSlot> host_slots_;
    LegStream host_;
    std::unique_ptr<const BridgeRegistry::BridgeRegistration> registration_;
    std::deque<ClientCandidate> untried_;
    std::optional<Attempt> attempt_;

    State state_ = State::Going;
    const Instant started_;
    Instant next_attempt_;
    int attempts_ = 0;
};

}  // namespace quillomar::pop
