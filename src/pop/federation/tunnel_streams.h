#pragma once

#include <map>
#include <unordered_map>

#include "pop/federation/tunnel_frame_buffer.h"
#include "pop/federation/tunnel_role.h"

namespace quillomar::pop {

/// Names a stream of a tunnel for as long as it lives; afterwards the peer may use its id again.
struct StreamRef {
    std::uint32_t id = 0;
    std::uint64_t generation = 0;
    DEBUG_FIELDS(StreamRef, id, generation)
};

enum class CloseReason : std::uint8_t { Violation, Timeout, Ended, Refused };
DEBUG_ENUM(CloseReason, Violation, Timeout, Ended, Refused)

namespace tunnel_event {
/// The peer asks for something on a stream of its own.
struct PeerOpened {
    StreamRef stream;
    DEBUG_FIELDS(PeerOpened, stream)
};
/// Counts against the peer's credit until took() gives it back.
struct StreamData {
    StreamRef stream;
    Bytes bytes;
    DEBUG_FIELDS(StreamData, stream, bytes)
};
/// Not for a stream that this relay closed itself.
struct StreamClosed {
    StreamRef stream;
    CloseReason reason;
    DEBUG_FIELDS(StreamClosed, stream, reason)
};
struct MessageReceived {
    Bytes bytes;
    DEBUG_FIELDS(MessageReceived, bytes)
};
}  // namespace tunnel_event

using TunnelEvent = std::variant<tunnel_event::PeerOpened, tunnel_event::StreamData,
                                 tunnel_event::StreamClosed, tunnel_event::MessageReceived>;

/// Memory that the streams of a tunnel share. Each has a small part for itself, so that one that others leave
/// waiting can't hold up the rest.
class StreamMemory {
 public:
    static constexpr std::size_t kMostStreams = 512;
    static constexpr std::size_t kMostEach = 262144;

    /// How much more a stream may take that holds so much.
    std::size_t room(std::size_t held) const;
    void change(std::size_t held_before, std::size_t held_now);

 private:
    static constexpr std::size_t kOwn = 16384;
    static constexpr std::size_t kShared = 33292288 - kMostStreams * kOwn;

    static std::size_t beyond_own(std::size_t held) { return held > kOwn ? held - kOwn : 0; }

    std::size_t taken_ = 0;  // of the shared part
};

/// The protocol inside a tunnel: many streams of bytes with credits, and single messages. Owns no socket and
/// no clock. A stream ends with the first end that closes it; one that stays unconfirmed for 15 seconds or
/// silent for 30 is closed by itself.
class TunnelStreams {
 public:
    TunnelStreams(TunnelRole role, Instant now);

    // What this relay wants. A stream that has ended takes everything and does nothing.

    /// Nothing when there are too many streams, or too many with this key. The new one waits for confirm().
    std::optional<StreamRef> open(std::uint64_t key, Instant now);
    void confirm(StreamRef stream);
    bool lives(StreamRef stream) const;
    /// How many bytes send() takes now.
    std::size_t room(StreamRef stream) const;
    /// The peer gets no bytes of two calls in one frame.
    void send(StreamRef stream, Bytes bytes);
    /// The peer may send as many bytes more.
    void took(StreamRef stream, std::size_t bytes);
    /// Closes the stream once all that was sent on it is on its way.
    void finish(StreamRef stream, CloseReason reason, Instant now);
    /// Closes it at once, so that there is room for another one.
    void drop(StreamRef stream, CloseReason reason, Instant now);
    /// Whether there are as many streams as there may be, those included whose end the peer hasn't confirmed.
    bool is_full() const { return streams_.size() >= StreamMemory::kMostStreams; }
    /// The same for streams with this key.
    bool is_crowded(std::uint64_t key) const;
    /// At most 1024 bytes.
    void send_message(Bytes message);

    /// The peer reads so slowly that nothing more should be asked of it for now.
    bool is_busy() const { return control_.size() >= kMostControlFrames; }

    // What the connection does.

    std::size_t input_room() const { return input_.room(); }
    void receive(ByteView bytes, Instant now) { input_.append(bytes, now); }
    std::optional<TunnelEvent> next_event(Instant now);

    struct Outgoing {
        Bytes frame;
        std::optional<StreamRef> stream;  ///< which now has room for more
    };
    std::optional<Outgoing> next_frame(Instant now);

    /// Call it about once a second.
    void check_timers(Instant now);
    /// Why the tunnel has to end, once it has.
    std::optional<TunnelEnd> end() const { return end_; }

 private:
    static constexpr std::size_t kMostControlFrames = 256;

    struct TunnelStream {
        std::uint64_t generation = 0;
        std::uint64_t key = 0;
        Instant last_activity;
        std::optional<Instant> deadline;       ///< of the confirmation, the last DATA, or the CLOSE_ACK
        bool pending = true;                   ///< not confirmed yet
        std::optional<CloseReason> finishing;  ///< to be closed after the last DATA
        bool closing = false;                  ///< CLOSE is sent

        std::deque<Bytes> outbound;
        std::size_t outbound_size = 0;
        std::uint64_t send_credit = 0;
        std::uint64_t bytes_sent = 0;
        bool queued = false;  ///< is in sendable_

        std::size_t buffered = 0;     ///< received, and still in this relay
        std::size_t outstanding = 0;  ///< credit that the peer hasn't used
        std::uint64_t received = 0;
    };

    TunnelStream* find(StreamRef stream);
    const TunnelStream* find(StreamRef stream) const;
    std::optional<StreamRef> add_stream(std::uint32_t id, std::uint64_t key, bool pending, Instant now);
    void stop_pending(TunnelStream& stream);
    void make_room_of(TunnelStream& stream);
    void remove(std::uint32_t id);
    void close(std::uint32_t id, TunnelStream& stream, CloseReason reason, Instant now);
    void give_up(std::uint32_t id, TunnelStream& stream, CloseReason reason, Instant now);
    void grant_receive_credit(std::uint32_t id, TunnelStream& stream);
    void queue_if_sendable(std::uint32_t id, TunnelStream& stream);
    Bytes take_outbound(TunnelStream& stream);

    void handle(protocol::tunnel::Open& open, Instant now);
    void handle(protocol::tunnel::Data& data, Instant now);
    void handle(protocol::tunnel::Credit& credit, Instant now);
    void handle(protocol::tunnel::Close& close, Instant now);
    void handle(protocol::tunnel::CloseAck& ack, Instant now);
    void handle(protocol::tunnel::Ping&, Instant) { control_.push_back(protocol::tunnel::Pong{}); }
    void handle(protocol::tunnel::Pong&, Instant) {}
    void handle(protocol::tunnel::Message& message, Instant now);

    std::uint32_t next_id_;  // its parity is this side's
    std::uint64_t last_generation_ = 0;
    std::map<std::uint32_t, TunnelStream> streams_;
    std::unordered_map<std::uint64_t, std::size_t> streams_of_key_;
    std::size_t pending_ = 0;
    StreamMemory inbound_, outbound_;

    TunnelFrameBuffer input_;
    std::deque<TunnelEvent> events_;
    std::deque<protocol::TunnelFrame> control_;
    std::deque<std::uint32_t> sendable_;  // streams with something to send and the credit for it, in turn

    Instant last_frame_;
    Instant last_ping_;
    std::optional<TunnelEnd> end_;
};

}  // namespace quillomar::pop
