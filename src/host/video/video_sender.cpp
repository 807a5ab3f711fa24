#include "host/video/video_sender.h"

#include <fmt/format.h>

#include <algorithm>

namespace quillomar::host {
namespace {

using protocol::Frame;
using protocol::VideoChunkPacket;

constexpr std::uint64_t kMinBacklogLimit = 512 * 1024;
/// The next frame is encoded when the previous one still needs this long to be sent, because encoding takes
/// time, too.
constexpr Duration kEncodingTime = 10ms;
constexpr Duration kRetryInterval = 10ms;
constexpr Duration kRepairAgainAfter = 35ms;
/// If the network needs longer than this for a missing frame and all later ones, a new keyframe arrives
/// sooner. This happens if the bandwidth drops while the picture is moving.
constexpr Duration kMaxCatchUpTime = 3s;
constexpr std::size_t kSealTag = 16;
/// `stream_id` of packets that are sent again. They overtake those that are still queued, which controllers
/// would reject as too old if both belonged to the same stream.
constexpr std::uint8_t kRepairStream = Frame::kVideoStream + 1;

SessionEnd pacer_gone() { return SessionEnd::because("video pacer thread stopped"); }

}  // namespace

bool EgressBudget::take(std::size_t bytes, Instant now) {
    const double elapsed = std::chrono::duration<double>(now - refilled_).count();
    bytes_ = std::min<double>(bytes_ + elapsed * kBytesPerSecond, kBytesPerSecond);
    refilled_ = now;
    if (static_cast<double>(bytes) > bytes_) return false;
    bytes_ -= static_cast<double>(bytes);
    return true;
}

Duration VideoSender::time_until_next_frame(const BandwidthEstimator& bandwidth, Instant now) const {
    if (now < paused_until_) return paused_until_ - now;
    const std::uint64_t queued = pacer_->queued_bytes();
    // A second frame before the bandwidth is known could occupy a slow network for seconds.
    if (bandwidth.available_bytes(sent_bytes(), now) == 0 || bandwidth.measuring(sent_bytes(), now))
        return kRetryInterval;
    const Duration to_send(queued * 1'000'000'000 / bandwidth.bytes_per_second());
    return std::max(to_send - kEncodingTime, Duration::zero());
}

std::uint64_t VideoSender::backlog() const {
    return link_.listener.relay_backlog_bytes().value_or(0) + pacer_->queued_bytes();
}

std::uint64_t VideoSender::backlog_limit(const SessionVideo& video) const {
    const std::uint64_t one_second = std::uint64_t{video.qos.settings().target_bitrate_kbps} * 125;
    return std::min(relay_backlog_cap_, std::max(kMinBacklogLimit, one_second));
}

bool VideoSender::may_send(const SessionVideo& video, const codec::EncodedFrame& frame, Instant now) {
    const std::uint64_t waiting = backlog();
    const std::uint64_t limit = backlog_limit(video);
    const bool log = dropped_.due_next();
    const std::uint64_t number = video.pipeline.packer.next_frame_id();
    const bool decodable = frame.keyframe || !awaiting_keyframe_;
    if (waiting <= limit && decodable) {
        if (budget_.take(frame.data.size(), now)) return true;
        if (log || frame.keyframe) {
            fmt::print(stderr,
                       "    [continuous] dropped frame={} keyframe={} bytes={} over egress budget "
                       "dropped_total={}\n",
                       number, frame.keyframe, frame.data.size(), dropped_.total() + 1);
        }
    }
    if (log) {
        fmt::print(stderr,
                   "    [continuous] dropped frame={} keyframe={} bytes={}: tcp relay backlog {} bytes (mark "
                   "{}), egress budget, or awaiting a keyframe; dropped_total={}\n",
                   number, frame.keyframe, frame.data.size(), waiting, limit, dropped_.total() + 1);
    }
    return false;
}

void VideoSender::drop(SessionVideo& video, Instant now) {
    dropped_.add();
    awaiting_keyframe_ = true;
    video.request_keyframe(now);
}

std::expected<std::size_t, SessionEnd> VideoSender::send(SessionVideo& video,
                                                         const codec::EncodedFrame& frame, StageTimer& stages,
                                                         Instant now) {
    stages.enter(LoopStage::Pack, base::monotonic_now());
    if (!may_send(video, frame, now)) {
        drop(video, now);
        return 0;
    }
    auto packed = video.pipeline.packer.packetize_frame(frame.data, frame.keyframe, frame.captured_at_us);
    if (!packed) {
        fmt::print(stderr, "    [continuous] dropped frame: pack: {}\n", base::debug(packed.error()));
        drop(video, now);
        return 0;
    }
    const bool lossless = link_.listener.reliable_ordered();
    PacketBatch batch;
    batch.reserve(packed->size() * Frame::kMaxLen);
    const auto add_chunks = [&](bool parity) -> Outcome<std::string> {
        for (std::size_t i = 0; i < packed->size(); ++i) {
            const VideoChunkPacket chunk = (*packed)[i];
            if (chunk.header.is_parity() != parity) continue;
            TRY_DO(add_to_batch(batch, chunk, Frame::kVideoStream, "video chunk"));
        }
        return {};
    };
    TRY_DO(add_chunks(false));
    const std::size_t own_bytes = batch.bytes();
    if (!lossless) {
        const BandwidthEstimator& bandwidth = video.qos.bandwidth();
        const RedundancyPolicy::Load load{batch.bytes(), batch.size(), bandwidth.min_round_trip()};
        const int times = redundancy_.copies_to_send(load, sent_bytes(), bandwidth, now);
        // The first copy of a keyframe is its parity data. It is also sent if the bandwidth is unknown.
        const bool has_parity = packed->size() > packed->data_chunk_count();
        if (times > 1 || (has_parity && !bandwidth.known())) TRY_DO(add_chunks(has_parity));
        if (times > 2) TRY_DO(add_chunks(false));
        redundancy_.sent(batch.bytes(), bandwidth, now);
        history_.insert(*packed);
    }

    stages.enter(LoopStage::Send, base::monotonic_now());
    const std::size_t bytes = batch.bytes();
    const std::size_t chunks = batch.size();
    newest_ = {packed->frame_id(), own_bytes, bytes - own_bytes};
    switch (pacer_->submit(std::move(batch), link_.peer, true)) {
        case VideoPacer::Submitted::Gone: return fail(pacer_gone());
        case VideoPacer::Submitted::OverBudget:
            if (dropped_.due_next()) {
                fmt::print(stderr,
                           "    [continuous] dropped frame={} keyframe={} over the pacer queue bound "
                           "dropped_total={}\n",
                           packed->frame_id(), frame.keyframe, dropped_.total() + 1);
            }
            drop(video, now);
            return 0;
        case VideoPacer::Submitted::Queued: break;
    }
    if (frame.keyframe) {
        awaiting_keyframe_ = false;
        newest_keyframe_id_ = packed->frame_id();
        video.keyframe_queued_at = base::monotonic_now();
        fmt::print("    [continuous] keyframe queued for sending frame={} bytes={} chunks={} capture_ts={}\n",
                   packed->frame_id(), frame.data.size(), chunks, frame.captured_at_us);
    }
    return bytes;
}

Outcome<std::string> VideoSender::add_to_batch(PacketBatch& batch, const VideoChunkPacket& chunk,
                                               std::uint8_t stream_id, std::string_view what) {
    chunk_frame_.payload_type = protocol::PayloadType::VideoChunk;
    chunk_frame_.channel = protocol::Channel::Video;
    chunk_frame_.stream_id = stream_id;
    chunk_frame_.flags = chunk.frame_flags;
    chunk_frame_.timestamp_us = chunk.header.frame_stamp;
    chunk_frame_.payload.reserve(chunk.encoded_len() + kSealTag);
    chunk_frame_.payload.resize(chunk.encoded_len());
    chunk.encode_into(chunk_frame_.payload);
    if (auto sealed = link_.seal(chunk_frame_); !sealed) {
        return fail(fmt::format("encrypt {}: {}", what, base::debug(sealed.error())));
    }
    if (auto added = batch.add(chunk_frame_); !added) return fail("pack: " + base::debug(added.error()));
    return {};
}

/// Returns true if the chunk belongs to the newest frame and is still queued for the first time. On a slow
/// network, controllers request the end of a frame although it isn't lost.
bool VideoSender::is_still_queued(const VideoChunkPacket& chunk) const {
    if (chunk.header.frame_id != newest_.frame_id) return false;
    const std::uint64_t queued = pacer_->queued_fresh_bytes();
    const std::uint64_t own = queued - std::min(queued, newest_.redundant_bytes);
    const std::uint64_t sent = newest_.bytes - std::min(own, newest_.bytes);
    return chunk.header.offset * newest_.bytes >= sent * chunk.header.coded_frame_bytes;
}

/// Ignores the last keyframe, because another one wouldn't arrive sooner.
bool VideoSender::is_too_far_behind(const protocol::VideoRepairNack& nack,
                                    const BandwidthEstimator& bandwidth) const {
    const std::uint64_t limit = bandwidth.bytes_per_second() * (kMaxCatchUpTime / 1s);
    return std::ranges::any_of(nack.requests, [&](const protocol::VideoRepairRequest& request) {
        return request.frame_id > newest_keyframe_id_ && history_.bytes_since(request.frame_id) > limit;
    });
}

StreamStep VideoSender::repair(const protocol::VideoRepairNack& nack, SessionVideo& video, Instant now) {
    const BandwidthEstimator& bandwidth = video.qos.bandwidth();
    if (awaiting_keyframe_) return {};  // it replaces all missing frames
    if (is_too_far_behind(nack, bandwidth)) {
        fmt::print(stderr, "    [video-repair] too much is missing: sending a keyframe instead\n");
        pacer_->discard_repairs();
        awaiting_keyframe_ = true;
        // The size of the keyframe depends on the estimated bandwidth, which is still too high until the
        // queue is empty.
        paused_until_ = now + std::min(bandwidth.queueing_delay(now), kMaxCatchUpTime);
        video.request_keyframe(now);
        return {};
    }
    // On a slow network, the controller requests chunks that are still in flight.
    if (bandwidth.available_bytes(sent_bytes(), now) == 0) return {};
    // A repair can still be in the queue when the controller requests it again.
    const Duration waiting(pacer_->queued_bytes() * 1'000'000'000 / bandwidth.bytes_per_second());
    const Duration interval = kRepairAgainAfter + bandwidth.queueing_delay(now) + waiting;
    std::uint64_t budget = pacer_->repair_budget();
    std::uint64_t shed = 0;
    PacketBatch batch;
    for (const protocol::VideoRepairRequest& request : nack.requests) {
        if (request.frame_id < newest_keyframe_id_) continue;
        for (const VideoChunkPacket& chunk : history_.chunks_covering(request)) {
            if (is_still_queued(chunk)) continue;
            const std::uint64_t size = Frame::kHeaderLen + chunk.encoded_len() + kSealTag;
            if (size > budget) {
                ++shed;
            } else if (!repair_limiter_.allow({chunk.header.frame_id, chunk.header.offset}, now, interval)) {
                ++refused_total_;
            } else {
                TRY_DO(add_to_batch(batch, chunk, kRepairStream, "video repair"));
                budget -= size;
            }
        }
    }
    const std::size_t resent = batch.size();
    const auto submitted =
        batch.empty() ? VideoPacer::Submitted::Queued : pacer_->submit(std::move(batch), link_.peer, false);
    if (submitted == VideoPacer::Submitted::Gone) return fail(pacer_gone());
    const bool refused = submitted == VideoPacer::Submitted::OverBudget;
    if (refused) shed += resent;
    if (shed_.add(shed)) {
        fmt::print(stderr, "    [video-repair] repair budget full: shed {} request(s), shed_total={}\n", shed,
                   shed_.total());
    }
    if (resent > 0 && !refused) {
        fmt::print(stderr, "    [video-repair] resent {} chunk(s), dropped={}\n", resent, refused_total_);
    }
    return {};
}

bool VideoSender::should_send_audio_twice(const BandwidthEstimator& bandwidth, Instant now) const {
    constexpr RedundancyPolicy::Load kPacket{.bytes = 400, .packets = 1, .delay_if_lost = 100ms};
    if (link_.listener.reliable_ordered()) return false;
    return bandwidth.is_new(now) || redundancy_.copies_to_send(kPacket, sent_bytes(), bandwidth, now) > 1;
}

void VideoSender::restart(std::unique_ptr<VideoPacer> pacer) {
    pacer_ = std::move(pacer);
    pacer_->set_waker(link_.waker);
    history_ = {};
    repair_limiter_ = {};
    newest_keyframe_id_ = 0;
    awaiting_keyframe_ = true;
    paused_until_ = {};
}

}  // namespace quillomar::host
