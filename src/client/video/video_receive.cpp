#include "client/video/video_receive.h"

#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using protocol::PayloadType;
using transport::ConnectError;

/// Minimum interval between repair requests. Allows some time for packets that arrive out of order.
constexpr Duration kRepairEvery = 5ms;
constexpr std::size_t kMaxReady = 16;

void record_drop(const Outcome<ConnectError>& outcome) {
    if (outcome) return;
    transport::diagnostic_event("[09]", "video_frame_drop", {{"error", transport::message(outcome.error())}});
}

}  // namespace

void VideoReceive::on_packet(const protocol::Frame& frame, Instant now) {
    const std::size_t bytes = frame.payload.size() + protocol::Frame::kHeaderLen;
    ++dependencies_.counters.counts.packets_received;
    dependencies_.counters.counts.bytes_received += bytes;
    dependencies_.counters.received_bytes.add(bytes, now);
    dependencies_.counters.last_video_at = now;
}

void VideoReceive::on_frame(const protocol::Frame& frame, Instant now) {
    VideoCounts& counts = dependencies_.counters.counts;
    ++counts.packets_accepted;
    // Repairs overtake packets that are still queued.
    if (frame.stream_id == protocol::Frame::kVideoStream)
        counts.packets_sent = std::max(counts.packets_sent, frame.seq);
    if (frame.payload_type == PayloadType::VideoChunk) record_drop(on_chunk(frame, now));
}

VideoReceive::Result VideoReceive::on_chunk(const protocol::Frame& frame, Instant now) {
    const bool keyframe = (frame.flags & protocol::Frame::kFlagKeyframe) != 0;
    auto chunk = protocol::VideoChunkPacket::decode(frame.payload, frame.flags);
    if (!chunk) {
        return keyframe ? request_keyframe_unless_reliable("keyframe-chunk-decode-failed", now) : Result{};
    }
    newest_timestamp_us_ = frame.timestamp_us;
    if (const std::size_t purged = reassembler_.purge_stale(now); purged > 0) {
        dependencies_.counters.counts.frames_incomplete += purged;
        TRY_DO(request_keyframe_unless_reliable("incomplete-frame-purged", now));
    }
    auto assembled = reassembler_.feed(*chunk, now);
    if (!assembled) return on_reassembly_error(assembled.error(), keyframe, now);
    return *assembled ? on_assembled_frame(**std::move(assembled), now) : Result{};
}

VideoReceive::Result VideoReceive::on_reassembly_error(const protocol::VideoPayloadError& error,
                                                       bool keyframe, Instant now) {
    using namespace protocol::video_error;
    const bool lost_data =
        std::holds_alternative<EndOfFrameFlagOnNonFinalChunk>(error) ||
        std::holds_alternative<FinalChunkMissingEndOfFrame>(error) ||
        std::holds_alternative<InvariantMismatch>(error) || std::holds_alternative<DuplicateChunk>(error) ||
        std::holds_alternative<OverlappingChunk>(error) || std::holds_alternative<AssemblyBufferFull>(error);
    if (!lost_data) return fail(transport::connect_error::Video{base::debug(error)});
    return keyframe ? request_keyframe_unless_reliable("keyframe-reassembly-failed", now) : Result{};
}

VideoReceive::Result VideoReceive::on_assembled_frame(protocol::AssembledVideoFrame frame, Instant now) {
    ++dependencies_.counters.counts.frames_assembled;
    dependencies_.counters.counts.codec = frame.codec;
    TRY_DO(act_on(gate_.offer({std::move(frame), base::unix_time_us()}, now, dependencies_.over_tcp_relay),
                  now));
    return dispatch_ready_frames(now);
}

VideoReceive::Result VideoReceive::act_on(const GateOutcome& outcome, Instant now) {
    GateCounts& counts = dependencies_.counters.counts.gate;
    counts.dropped += outcome.dropped;
    counts.flushed += outcome.flushed;
    if (outcome.held) ++counts.held;
    if (!outcome.keyframe_needed) return {};
    ++counts.give_ups;
    dependencies_.requests.awaiting_keyframe = true;
    return dependencies_.requests.send_keyframe_request("reference-gap", now);
}

VideoReceive::Result VideoReceive::dispatch_ready_frames(Instant now) {
    while (gate_.ready_count() > 0) {
        const auto dispatched = try_dispatch(gate_.next_ready(), now);
        if (dispatched && !*dispatched) break;
        gate_.drop_next_ready();
        if (!dispatched) return fail(dispatched.error());
    }
    if (gate_.ready_count() <= kMaxReady) return {};
    dependencies_.counters.counts.dropped_queue_full += gate_.give_up_now().flushed;
    dependencies_.requests.awaiting_keyframe = true;
    return dependencies_.requests.send_keyframe_request("decode-queue-full", now);
}

std::expected<bool, ConnectError> VideoReceive::try_dispatch(HeldFrame& held, Instant now) {
    if (dependencies_.requests.awaiting_keyframe && !held.frame.keyframe) {
        ++dependencies_.counters.counts.dropped_awaiting_keyframe;
        TRY_DO(dependencies_.requests.send_keyframe_request("awaiting-keyframe-after-gap", now));
        return true;
    }
    // No other thread sends to the queue, so there is still room for try_send() below.
    if (dependencies_.jobs->size() >= kDecodeJobs && !dependencies_.jobs->closed()) return false;
    DecodeJob job{std::move(held.frame),
                  {.arrived_us = held.arrived_us,
                   .cursor_position = dependencies_.cursor.position(),
                   .cursor_shape = dependencies_.cursor.shape(),
                   .display = dependencies_.display}};
    if (dependencies_.jobs->try_send(std::move(job)) != base::Sent::Ok) {
        return fail(transport::connect_error::Protocol{"decode worker stopped"});
    }
    dependencies_.requests.awaiting_keyframe = false;
    return true;
}

VideoReceive::Result VideoReceive::request_keyframe_unless_reliable(std::string_view reason, Instant now) {
    return dependencies_.over_tcp_relay ? Result{}
                                        : dependencies_.requests.send_keyframe_request(reason, now);
}

void VideoReceive::tick(Instant now) {
    dependencies_.decode_results.handle_decode_results(now);
    if (!gate_.empty()) {
        const Duration round_trip = dependencies_.counters.counts.round_trip.value_or(Duration::zero());
        record_drop(act_on(gate_.poll(now, reassembler_.in_progress_frame_ids(), round_trip), now));
        record_drop(dispatch_ready_frames(now));
    }
    if (now - last_repair_at_ >= kRepairEvery) {
        last_repair_at_ = now;
        record_drop(send_video_repair_nack(now));
    }
}

Duration VideoReceive::timeout() const {
    return reassembler_.in_progress_chunk_count() > 0 ? kRepairEvery : Duration::max();
}

VideoReceive::Result VideoReceive::send_video_repair_nack(Instant now) {
    if (dependencies_.over_tcp_relay) return {};
    protocol::VideoRepairNack nack{reassembler_.missing_chunks(now)};
    if (nack.requests.empty()) return {};
    dependencies_.counters.counts.repair_requested_chunks = reassembler_.missed_chunks();
    ++dependencies_.counters.counts.repair_messages;
    auto payload = nack.encode();
    if (!payload) return fail(transport::connect_error::Video{base::debug(payload.error())});
    return dependencies_.outbound.send(OutboundLane::Control, {.payload_type = PayloadType::VideoRepair,
                                                               .payload = *std::move(payload),
                                                               .timestamp_us = newest_timestamp_us_});
}

VideoRuntimeStats VideoReceive::stats(Instant now) const {
    VideoRuntimeStats stats = dependencies_.counters.snapshot(now);
    stats.frames_in_progress = reassembler_.in_progress_frame_ids().size();
    stats.chunks_in_progress = reassembler_.in_progress_chunk_count();
    stats.decode_queue = dependencies_.jobs->size();
    return stats;
}

}  // namespace quillomar::client
