#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>

#include "base/poller.h"
#include "base/tcp_stream.h"
#include "pop/federation/tunnel_streams.h"

namespace quillomar::pop {

/// The TCP connection of a host or a controller whose peer is in another region.
struct SplicedLeg {
    /// `when_over` is called when the connection has ended, or was given up before it was used.
    SplicedLeg(base::TcpStream stream, std::function<void()> when_over);

    std::shared_ptr<const base::TcpStream> socket;
    std::shared_ptr<const void> life;
};

/// Copies data between the streams of one tunnel and TCP connections. Doesn't block: reads from each side
/// only as much as the other side accepts.
class SplicedLegs {
 public:
    /// The poller's tokens are the generations of the streams.
    SplicedLegs(TunnelStreams& streams, base::Poller& poller) : streams_(streams), poller_(poller) {}
    ~SplicedLegs();
    SplicedLegs(const SplicedLegs&) = delete;
    SplicedLegs& operator=(const SplicedLegs&) = delete;

    void start(StreamRef stream, SplicedLeg leg, Instant now);
    bool carries(StreamRef stream) const { return legs_.contains(stream.generation); }

    // Called for events of the tunnel
    void deliver(StreamRef stream, ByteView bytes, Instant now);
    /// Data that was received before the end is still delivered.
    void stream_closed(StreamRef stream, Instant now);
    void stream_has_room(StreamRef stream);

    // Called for events of the poller
    void ready(const base::Poller::Ready& event, Instant now);
    /// Closes connections that haven't accepted any data for too long.
    void check_timers(Instant now);

 private:
    struct Leg {
        StreamRef stream;
        SplicedLeg leg;
        base::ByteQueue outgoing;
        Instant last_progress;
        bool stream_closed = false;
    };
    using Legs = std::map<std::uint64_t, Leg>;

    static constexpr std::size_t kReadAtOnce = 16379;  // fills one frame

    bool read_from(Leg& leg);
    bool write_to(Leg& leg, Instant now);
    void watch(const Leg& leg);
    void end(Legs::iterator leg, Instant now);

    TunnelStreams& streams_;
    base::Poller& poller_;
    Legs legs_;
    std::array<std::uint8_t, kReadAtOnce> buffer_;
};

}  // namespace quillomar::pop
