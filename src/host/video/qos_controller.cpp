#include "host/video/qos_controller.h"

#include <fmt/format.h>

#include <charconv>

#include "base/environment.h"

namespace quillomar::host {

std::optional<protocol::TestDelayBody> QosController::next_probe(Instant now, std::uint64_t sent_bytes,
                                                                 const Burst& burst) {
    const auto id = path_monitor_.next_probe(now, sent_bytes, burst);
    if (!id) return std::nullopt;
    return protocol::TestDelayBody{.probe_id = *id,
                                   .probe_sent_us = base::unix_time_us(),
                                   .bitrate_kbps = settings().target_bitrate_kbps};
}

std::optional<std::uint32_t> QosController::on_probe_reply(const protocol::TestDelayBody& reply,
                                                           Instant now) {
    const auto answer = path_monitor_.on_reply(reply, now);
    if (!answer) return std::nullopt;
    if (answer->loss_updated) {
        const PathCondition path = path_monitor_.condition(now);
        fmt::print(stderr,
                   "    [qos] probe_bitrate={}kbps net_delay={}ms loss_permille={} zero_loss={} ratio={:.2f} "
                   "bitrate={}kbps fps={}\n",
                   reply.bitrate_kbps, answer->delay_ms, path.loss_permille, path.zero_loss_streak, ratio(),
                   settings().target_bitrate_kbps, fps());
    }
    return answer->delay_ms;
}

void QosController::reset_path(Instant now, std::uint64_t sent_bytes) {
    path_monitor_.reset_path(now, sent_bytes);
    frame_rate_.reset_path();
}

std::optional<codec::EncoderSettings> QosController::tick(Instant now, codec::Size size, bool dynamic) {
    const PathCondition path = path_monitor_.condition(now);
    frame_rate_.tick(now, path, dynamic);
    return quality_.tick(now, path, size, fps());
}

FileAllowance QosController::file_allowance(Instant now) const {
    constexpr FileAllowance kNone{0}, kSmall{16'384}, kUsual{32'768}, kLarge{65'536};
    constexpr std::uint32_t kHeavyLossPermille = 101;
    constexpr std::uint64_t kHighBytesPerSecond = 5'000'000;

    // Only the delay in addition to the usual round trip indicates congestion. A long distance or a still
    // desktop doesn't.
    const PathCondition condition = path_monitor_.condition(now);
    const Duration probe_age = bandwidth().unanswered_for(now);
    if (condition.delay_ms >= 80U || condition.loss_permille >= kHeavyLossPermille ||
        probe_age - bandwidth().min_round_trip() >= 250ms) {
        return kNone;
    }
    const std::uint32_t max_rtt = path_monitor_.max_rtt_ms();
    FileAllowance allowance = kUsual;
    if (now - started_at_ < 2s || fps() < 42 || max_rtt >= 80) {
        allowance = kSmall;
    } else if (fps() >= 54 && max_rtt < 40 && probe_age < 120ms) {
        allowance = kLarge;
    }
    if (bandwidth().bytes_per_second() < kHighBytesPerSecond)
        allowance.path_bytes_per_second = bandwidth().pace();
    return allowance;
}

std::string QosController::inputs_text(bool dynamic) const {
    return fmt::format("{} dynamic={}", path_monitor_.text(), dynamic);
}

float qos_ratio_floor() {
    const std::string text = base::environment("QUILLOMAR_QOS_RATIO_FLOOR").value_or("");
    float ratio = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), ratio);
    const bool usable = error == std::errc() && end == text.data() + text.size() &&
                        ratio >= PictureQuality::kMinRatio && ratio <= PictureQuality::kMaxRatio;
    return usable ? ratio : PictureQuality::kMinRatio;
}

}  // namespace quillomar::host
