#include "client/video/video_statistics.h"

namespace quillomar::client {
namespace {

constexpr Duration kWindow = 2s;

double per_second(std::uint64_t amount, Duration time) {
    return time > Duration::zero() ? static_cast<double>(amount) / std::chrono::duration<double>(time).count()
                                   : 0;
}

}  // namespace

bool RateWindow::add(std::uint64_t amount, Instant now) {
    amount_ += amount;
    if (now - started_at_ < kWindow) return false;
    last_rate_ = per_second(amount_, now - started_at_);
    started_at_ = now;
    amount_ = 0;
    return true;
}

double RateWindow::rate(std::uint64_t total, Duration session_age, Instant now) const {
    if (now - started_at_ >= kWindow) return per_second(amount_, now - started_at_);
    return last_rate_ > 0 ? last_rate_ : per_second(total, session_age);
}

VideoRuntimeStats VideoRuntimeCounters::snapshot(Instant now) const {
    VideoRuntimeStats stats;
    stats.counts = counts;
    stats.session_age = now - started_at;
    stats.decoded_fps = decoded.rate(counts.frames_decoded, stats.session_age, now);
    stats.bitrate_kbps = received_bytes.rate(counts.bytes_received, stats.session_age, now) * 8 / 1000;
    if (counts.packets_received > 0) {
        stats.loss_percent =
            static_cast<double>(counts.lost_chunks()) * 100 / static_cast<double>(counts.packets_received);
    }
    if (counts.frames_decoded > 0) {
        stats.mean_decode_time = total_decode_time / static_cast<std::int64_t>(counts.frames_decoded);
    }
    if (last_video_at) stats.since_last_video = now - *last_video_at;
    return stats;
}

}  // namespace quillomar::client
