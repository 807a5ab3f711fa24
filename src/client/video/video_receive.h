#pragma once

#include <memory>

#include "client/video/cursor_shapes.h"
#include "client/video/decoded_frame_drain.h"
#include "client/video/reference_order_gate.h"
#include "client/video/video_requests.h"
#include "protocol/video/video_reassembler.h"

namespace quillomar::client {

/// Puts the host's video together and hands it to the decode worker, frame by frame; asks for chunks that got
/// lost and for keyframes. The I/O thread owns it.
class VideoReceive {
 public:
    struct Neighbours {
        OutboundArbiter outbound;
        const CursorShapes& cursor;
        const std::optional<protocol::DisplayNegotiation>& display;
        const bool over_tcp_relay;
        VideoRuntimeCounters& counters;
        VideoRequests& requests;
        DecodedFrameDrain& drain;
        std::shared_ptr<DecodeJobs> jobs;
    };
    explicit VideoReceive(Neighbours neighbours) : at_(std::move(neighbours)) {}

    /// Counts a packet of the video channel as it came from the network.
    void on_packet(const protocol::Frame& frame, Instant now);
    /// Takes a decrypted frame.
    void on_frame(const protocol::Frame& frame, Instant now);

    /// Takes what the decoder has done and does what the passing of time makes due. Once a turn of the I/O
    /// loop.
    void tick(Instant now);
    /// How long tick() can wait when nothing comes.
    Duration patience() const;

    VideoRuntimeStats stats(Instant now) const;

 private:
    using Result = Outcome<transport::ConnectError>;

    Result take_chunk(const protocol::Frame& frame, Instant now);
    Result on_reassembly_error(const protocol::VideoPayloadError& error, bool keyframe, Instant now);
    Result take_assembled(protocol::AssembledVideoFrame frame, Instant now);
    Result act_on(const GateOutcome& outcome, Instant now);
    Result pump_reference_gate(Instant now);
    /// False when the decoder's queue is full; the frame then stays as it was.
    std::expected<bool, transport::ConnectError> try_dispatch(HeldFrame& held, Instant now);
    /// For damage that a reliable stream can't have.
    Result request_keyframe_unless_reliable(std::string_view reason, Instant now);
    Result send_video_repair_nack(Instant now);

    Neighbours at_;
    protocol::Reassembler reassembler_{8192, 5s};
    ReferenceOrderGate gate_;
    std::uint64_t newest_timestamp_us_ = 0;  ///< of the video's frames
    Instant last_repair_at_{};
};

}  // namespace quillomar::client
