#pragma once

#include <map>
#include <unordered_map>

#include "pop/federation/tunnel_frame_buffer.h"
#include "pop/federation/tunnel_role.h"

namespace quillomar::pop {

/// Identifies a stream for its whole lifetime. Afterwards, the peer may reuse the id, but not the generation.
struct StreamRef {
    std::uint32_t id = 0;
    std::uint64_t generation = 0;
    DEBUG_FIELDS(StreamRef, id, generation)
};

enum class CloseReason : std::uint8_t { Violation, Timeout, Ended, Refused };

namespace tunnel_event {
/// The peer has opened a stream with a request.
struct PeerOpened {
    StreamRef stream;
    DEBUG_FIELDS(PeerOpened, stream)
};
/// Received data. It counts against the peer's credit until consumed() is called.
struct StreamData {
    StreamRef stream;
    Bytes bytes;
    DEBUG_FIELDS(StreamData, stream, bytes)
};
/// Not reported for streams that this relay has closed.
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

/// Limits the memory that the streams of a tunnel use together. Each stream has a small reserved part, so
/// that slow streams can't block the others.
class StreamMemory {
 public:
    static constexpr std::size_t kMaxStreams = 512;
    static constexpr std::size_t kMaxPerStream = 262144;

    /// Returns how much more memory a stream may use that already holds `held` bytes.
    std::size_t room(std::size_t held) const;
    void change(std::size_t held_before, std::size_t held_now);

 private:
    static constexpr std::size_t kReservedPerStream = 16384;
    static constexpr std::size_t kShared = 33292288 - kMaxStreams * kReservedPerStream;

    static std::size_t beyond_reserved(std::size_t held) {
        return held > kReservedPerStream ? held - kReservedPerStream : 0;
    }

    std::size_t taken_ = 0;  // used part of the shared memory
};

/// The protocol in a tunnel: many byte streams with flow control, and single messages. Has no socket and no
/// clock. A stream ends when either side closes it, if it isn't confirmed within 15 seconds, or after 30
/// seconds without activity.
class TunnelStreams {
 public:
    TunnelStreams(TunnelRole role, Instant now);

    // Called by this relay. Calls for streams that have ended have no effect.

    /// Opens a stream that waits for confirm(). Returns std::nullopt if there are too many streams, or too
    /// many with this key.
    std::optional<StreamRef> open(std::uint64_t key, Instant now);
    void confirm(StreamRef stream);
    bool is_open(StreamRef stream) const;
    /// Returns how many bytes send() accepts now.
    std::size_t room(StreamRef stream) const;
    /// Each call starts a new frame.
    void send(StreamRef stream, Bytes bytes);
    /// Allows the peer to send this many more bytes.
    void consumed(StreamRef stream, std::size_t bytes);
    /// Closes the stream after all its data was sent.
    void finish(StreamRef stream, CloseReason reason, Instant now);
    /// Closes the stream immediately, to make room for another one.
    void drop(StreamRef stream, CloseReason reason, Instant now);
    /// Returns true if the maximum number of streams is reached. Closed streams count until the peer has
    /// confirmed their end.
    bool is_full() const { return streams_.size() >= StreamMemory::kMaxStreams; }
    /// Like is_full(), but for streams with this key.
    bool is_crowded(std::uint64_t key) const;
    /// The maximum size is 1024 bytes.
    void send_message(Bytes message);

    /// Returns true if the peer reads so slowly that it should receive no further requests for now.
    bool is_busy() const { return control_.size() >= kMaxControlFrames; }

    // Called by the connection

    std::size_t input_room() const { return input_.room(); }
    void receive(ByteView bytes, Instant now) { input_.append(bytes, now); }
    std::optional<TunnelEvent> next_event(Instant now);

    struct Outgoing {
        Bytes frame;
        std::optional<StreamRef> stream;  ///< stream that can accept more data now
    };
    std::optional<Outgoing> next_frame(Instant now);

    /// Call it about once per second.
    void check_timers(Instant now);
    /// Returns the reason why the tunnel must end, if there is one.
    std::optional<TunnelEnd> end() const { return end_; }

 private:
    static constexpr std::size_t kMaxControlFrames = 256;

    struct TunnelStream {
        std::uint64_t generation = 0;
        std::uint64_t key = 0;
        Instant last_activity;
        std::optional<Instant> deadline;  ///< for the confirmation, for the last DATA, or for the CLOSE_ACK
        bool pending = true;              ///< not confirmed yet
        std::optional<CloseReason> finishing;  ///< set if the stream is to be closed after the last DATA
        bool closing = false;                  ///< CLOSE was sent

        std::deque<Bytes> outbound;
        std::size_t outbound_size = 0;
        std::uint64_t send_credit = 0;
        std::uint64_t bytes_sent = 0;
        bool queued = false;  ///< listed in sendable_

        std::size_t buffered = 0;     ///< received data that is still in this relay
        std::size_t outstanding = 0;  ///< credit that the peer hasn't used
        std::uint64_t received = 0;
    };

    TunnelStream* find(StreamRef stream);
    const TunnelStream* find(StreamRef stream) const;
    std::optional<StreamRef> add_stream(std::uint32_t id, std::uint64_t key, bool pending, Instant now);
    void stop_pending(TunnelStream& stream);
    void exclude_from_limits(TunnelStream& stream);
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

    std::uint32_t next_id_;  // even or odd, depending on the role
    std::uint64_t last_generation_ = 0;
    std::map<std::uint32_t, TunnelStream> streams_;
    std::unordered_map<std::uint64_t, std::size_t> streams_of_key_;
    std::size_t pending_ = 0;
    StreamMemory inbound_, outbound_;

    TunnelFrameBuffer input_;
    std::deque<TunnelEvent> events_;
    std::deque<protocol::TunnelFrame> control_;
    std::deque<std::uint32_t> sendable_;  // streams with data and credit, in the order in which they may send

    Instant last_frame_;
    Instant last_ping_;
    std::optional<TunnelEnd> end_;
};

}  // namespace quillomar::pop
