#pragma once

#include <memory>
#include <optional>

#include "client/link/outbound_arbiter.h"
#include "client/session/session_state.h"
#include "client/video/cursor_shapes.h"
#include "client/video/video_statistics.h"
#include "protocol/input/input_ack.h"

namespace quillomar::client {

/// Handles the host's messages on the control channel, and answers them. Use only on the I/O thread.
class ControlMessages {
 public:
    ControlMessages(std::shared_ptr<SessionState> state, OutboundArbiter outbound,
                    VideoRuntimeCounters& counters)
        : state_(std::move(state)), outbound_(std::move(outbound)), counters_(counters) {}

    /// Handles a decrypted frame. Ignores unknown types.
    void on_frame(const protocol::Frame& frame, Instant now);
    void on_input_ack(ByteView payload, Instant now);

    /// Shows the host and the network that the client is still active. The host's echo is used to measure the
    /// round-trip time.
    Outcome<transport::ConnectError> send_uplink_keepalive(std::string_view reason, Instant now);
    Instant last_keepalive_at() const { return last_keepalive_at_; }

    /// Returns the smoothed round-trip time, measured at the session's start and with keepalives and input
    /// events.
    std::optional<Duration> smoothed_round_trip() const { return smoothed_round_trip_; }
    void record_round_trip(Duration round_trip);
    const CursorShapes& cursor() const { return cursor_; }
    const std::optional<protocol::DisplayNegotiation>& display() const { return display_; }

 private:
    void on_ping(ByteView payload, Instant now);
    void on_close(ByteView payload);
    void on_display_ack(ByteView payload);
    void on_test_delay(const protocol::Frame& frame);
    std::uint32_t loss_permille_since_last_report();

    std::shared_ptr<SessionState> state_;
    OutboundArbiter outbound_;
    VideoRuntimeCounters& counters_;

    CursorShapes cursor_;
    std::optional<protocol::DisplayNegotiation> display_;
    Instant last_keepalive_at_ = counters_.started_at;
    bool echo_awaited_ = false;
    std::optional<Duration> smoothed_round_trip_;
    protocol::AckStatus last_ack_status_ = protocol::AckStatus::OsInjectOk;
    std::uint64_t reported_lost_chunks_ = 0;
    std::uint64_t reported_packets_received_ = 0;
};

}  // namespace quillomar::client
