#include "client/video/decode_result_handler.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "client/video/codec_choice.h"
#include "codec/decoder_report.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using namespace decode_result;

constexpr std::uint64_t kMinFramesForRate = 8;
constexpr Duration kRateRequestInterval = 1s;
constexpr Duration kRepeatRateAfter = 30s;
constexpr double kShareOfCapacity = 0.8;

const char* name(DecoderFailure::Kind kind) {
    switch (kind) {
        case DecoderFailure::Kind::Stalled: return "stalled";
        case DecoderFailure::Kind::Swallowing: return "swallowing";
        case DecoderFailure::Kind::Erroring: return "erroring";
    }
    return "";
}

/// Returns true if the difference is too small to notify the host.
bool nearly_the_same(int last_requested, int next) {
    return last_requested != 0 && std::abs(last_requested - next) * 10 < last_requested;
}

}  // namespace

void DecodeResultHandler::handle_decode_results(Instant now) {
    while (auto result = results_->try_recv()) {
        std::visit([&](auto& one) { handle(std::move(one), now); }, *result);
    }
}

void DecodeResultHandler::handle(Picture picture, Instant now) {
    count(picture.frame, now);
    const auto unseen = state_.newest_frame.change([&](std::optional<VideoFrame>& newest) {
        // the old frame is destroyed outside the lock
        return std::exchange(newest, std::move(picture.frame));
    });
    if (unseen) ++counters_.counts.frames_superseded;
    adapt_frame_rate(now);
}

void DecodeResultHandler::handle(const KeyframeNeeded& needed, Instant now) {
    requests_.awaiting_keyframe = true;
    (void)requests_.send_keyframe_request(needed.reason, now);
}

void DecodeResultHandler::handle(const DecoderEvent& event, Instant now) {
    if (!state_.over_tcp_relay) (void)requests_.send_keyframe_request(event.reason, now);
}

void DecodeResultHandler::handle(const CodecUnusable& unusable, Instant) {
    record_unusable_codec(unusable.codec);
    (void)requests_.resend_video_options();
    transport::diagnostic_event("[09]", "video_codec_proved_unusable",
                                {{"codec_id", std::to_string(static_cast<int>(unusable.codec))},
                                 {"reason", std::string(unusable.reason)},
                                 {"probe", codec::hardware_decode_probe_report()}});
}

void DecodeResultHandler::handle(const DecoderFailing& failing, Instant now) {
    requests_.awaiting_keyframe = true;
    const DecoderFailure& failure = failing.failure;
    const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(failure.elapsed);
    std::string issue =
        fmt::format("{} codec={} {}x{} backend=videotoolbox fed={} decoded={} errors={} over={}ms action={}",
                    name(failure.kind), codec_name(failing.codec), failing.width, failing.height, failure.fed,
                    failure.decoded, failure.errors, elapsed.count(), recover_from(failing, now));
    transport::diagnostic_event("[09]", "video_decoder_failing", {{"issue", issue}});
    ++counters_.counts.decoder_issues;
    counters_.counts.last_decoder_issue = std::move(issue);
}

/// The first time, tries the worker's new decoder. After that, requests a different codec. Returns the action
/// for the log.
std::string DecodeResultHandler::recover_from(const DecoderFailing& failing, Instant now) {
    const std::uint8_t bit = codec_bit(failing.codec);
    if (!failing.failure.repeated || (state_.failing_codecs.fetch_or(bit) & bit) != 0) {
        (void)requests_.send_keyframe_request("decoder-failing", now);
        return "rebuild+keyframe";
    }
    const auto sent = requests_.resend_video_options();
    return sent ? fmt::format("switch-to-{}", codec_name(sent->codec)) : "switch-send-failed";
}

void DecodeResultHandler::count(const VideoFrame& frame, Instant now) {
    VideoCounts& counts = counters_.counts;
    ++counts.frames_decoded;
    if (counters_.decoded.add(1, now)) {
        const std::uint64_t dropped = counts.dropped_queue_full;
        undisturbed_fps_ = dropped == dropped_before_window_ ? counters_.decoded.last_rate() : 0;
        dropped_before_window_ = dropped;
    }
    counts.width = frame.picture.width;
    counts.height = frame.picture.height;
    counts.last_decode_time = frame.decode_duration;
    counts.smoothed_decode_time = counts.smoothed_decode_time == Duration::zero()
                                      ? frame.decode_duration
                                      : (7 * counts.smoothed_decode_time + frame.decode_duration) / 8;
    counters_.total_decode_time += frame.decode_duration;
}

/// Limits the host's frame rate to what the decoder can handle, or to a low rate if the video isn't visible.
void DecodeResultHandler::adapt_frame_rate(Instant now) {
    if (counters_.counts.frames_decoded < kMinFramesForRate) return;
    if (rate_requested_at_ && now - *rate_requested_at_ < kRateRequestInterval) return;
    const std::uint16_t fps_milli = fps_milli_to_request();
    if (fps_milli == 0) return;

    const std::uint16_t current = state_.options.get().max_fps_milli;
    const bool requested_recently = rate_requested_at_ && now - *rate_requested_at_ < kRepeatRateAfter;
    if (requested_recently && nearly_the_same(current, fps_milli)) return;
    rate_requested_at_ = now;
    (void)requests_.limit_frame_rate(fps_milli);
}

/// Returns 0 if the decoding time isn't known yet.
std::uint16_t DecodeResultHandler::fps_milli_to_request() {
    if (!state_.visible) return kHiddenFpsMilli;
    const std::chrono::duration<double> decode_time = counters_.counts.smoothed_decode_time;
    if (decode_time.count() <= 0) return 0;
    const double fps = std::max(kShareOfCapacity / decode_time.count(), undisturbed_fps_);
    constexpr double kMaxFpsMilli = std::numeric_limits<std::uint16_t>::max();
    const auto fps_milli =
        static_cast<std::uint16_t>(std::clamp(std::round(fps * 1000), 1000.0, kMaxFpsMilli));
    state_.visible_fps_milli = fps_milli;
    return fps_milli;
}

}  // namespace quillomar::client
