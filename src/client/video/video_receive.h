#pragma once

#include <memory>

#include "client/video/cursor_shapes.h"
#include "client/video/decode_result_handler.h"
#include "client/video/reference_order_gate.h"
#include "client/video/video_requests.h"
#include "protocol/video/video_reassembler.h"

namespace quillomar::client {

/// Reassembles the host's video and passes it to the decode worker frame by frame. Requests lost chunks and
/// keyframes. Use only on the I/O thread.
class VideoReceive {
 public:
    struct Dependencies {
        OutboundArbiter outbound;
        const CursorShapes& cursor;
        const std::optional<protocol::DisplayNegotiation>& display;
        const bool over_tcp_relay;
        VideoRuntimeCounters& counters;
        VideoRequests& requests;
        DecodeResultHandler& decode_results;
        std::shared_ptr<DecodeJobs> jobs;
    };
    explicit VideoReceive(Dependencies dependencies) : dependencies_(std::move(dependencies)) {}

    /// Counts a packet of the video channel, before it is decrypted.
    void on_packet(const protocol::Frame& frame, Instant now);
    /// Handles a decrypted packet of the video channel.
    void on_frame(const protocol::Frame& frame, Instant now);

    /// Handles the decoder's results, and everything that is due. Call this in each iteration of the I/O
    /// loop.
    void tick(Instant now);
    /// Returns how long the next call to tick() can be delayed if nothing is received.
    Duration timeout() const;

    VideoRuntimeStats stats(Instant now) const;

 private:
    using Result = Outcome<transport::ConnectError>;

    Result on_chunk(const protocol::Frame& frame, Instant now);
    Result on_reassembly_error(const protocol::VideoPayloadError& error, bool keyframe, Instant now);
    Result on_assembled_frame(protocol::AssembledVideoFrame frame, Instant now);
    Result act_on(const GateOutcome& outcome, Instant now);
    Result dispatch_ready_frames(Instant now);
    /// Returns false if the decoder's queue is full. The frame is then unchanged.
    std::expected<bool, transport::ConnectError> try_dispatch(HeldFrame& held, Instant now);
    /// Does nothing on a reliable stream, which can't lose data.
    Result request_keyframe_unless_reliable(std::string_view reason, Instant now);
    Result send_video_repair_nack(Instant now);

    Dependencies dependencies_;
    protocol::Reassembler reassembler_{8192, 5s};
    ReferenceOrderGate gate_;
    std::uint64_t newest_timestamp_us_ = 0;  ///< timestamp of the newest video packet
    Instant last_repair_at_{};
};

}  // namespace quillomar::client
