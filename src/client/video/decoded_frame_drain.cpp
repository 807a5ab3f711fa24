/*
 * Empties the decode worker's results queue and acts on each entry. A picture is counted, put into
 * the slot for the newest frame and then used to reconsider the frame rate; a problem becomes a
 * request to the host and, for a failing decoder or codec, a diagnostic event. count() must run
 * before adapt_frame_rate(), which relies on the smoothed decoding time and the undisturbed rate
 * that it maintains. VideoState holds what is shared with the rest of the session, such as the
 * slot and the current options.
 */
#include "client/video/decoded_frame_drain.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "client/video/codec_choice.h"
#include "codec/hardware_decoding.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using namespace decode_result;

constexpr std::uint64_t kFramesToJudgeBy = 8;
constexpr Duration kAskRateEvery = 1s;
// After this time even an unchanged rate is requested again.
constexpr Duration kRepeatRateAfter = 30s;
// Leaves a fifth of the decoder's time spare.
constexpr double kShareOfCapacity = 0.8;

const char* name(DecoderTrouble::Kind kind) {
    switch (kind) {
        case DecoderTrouble::Kind::Stalled: return "stalled";
        case DecoderTrouble::Kind::Swallowing: return "swallowing";
        case DecoderTrouble::Kind::Erroring: return "erroring";
    }
    return "";
}

/// Returns true if the difference is too small to notify the host.
bool nearly_the_same(int asked_before, int wanted) {
    return asked_before != 0 && std::abs(asked_before - wanted) * 10 < asked_before;
}

}  // namespace

void DecodedFrameDrain::drain_decoded_results(Instant now) {
    while (auto result = results_->try_recv()) {
        std::visit([&](auto& one) { take(std::move(one), now); }, *result);
    }
}

void DecodedFrameDrain::take(Picture picture, Instant now) {
    // Must come first, because the frame is moved into the slot below.
    count(picture.frame, now);
    const auto unseen = state_.newest_frame.change([&](std::optional<VideoFrame>& newest) {
        // the old frame is destroyed outside the lock
        return std::exchange(newest, std::move(picture.frame));
    });
    // A frame still in the slot was never taken out. Three pictures in one pass leave the third
    // there and count two as superseded.
    if (unseen) ++counters_.counts.frames_superseded;
    adapt_frame_rate(now);
}

void DecodedFrameDrain::take(const KeyframeNeeded& needed, Instant now) {
    requests_.awaiting_keyframe = true;
    (void)requests_.send_keyframe_request(needed.reason, now);
}

void DecodedFrameDrain::take(const DecoderEvent& event, Instant now) {
    // Unlike KeyframeNeeded, an event leaves awaiting_keyframe alone, and over a TCP relay it
    // requests nothing.
    if (!state_.over_tcp_relay) (void)requests_.send_keyframe_request(event.reason, now);
}

void DecodedFrameDrain::take(const CodecUnusable& unusable, Instant) {
    // Recorded before the options are sent again, so that their choice of codec can take it into
    // account.
    record_unusable_codec(unusable.codec);
    (void)requests_.resend_video_options();
    transport::diagnostic_event("[09]", "video_codec_proved_unusable",
                                {{"codec_id", std::to_string(static_cast<int>(unusable.codec))},
                                 {"reason", std::string(unusable.reason)},
                                 {"probe", codec::hardware_decode_probe_report()}});
}

void DecodedFrameDrain::take(const DecoderFailing& failing, Instant now) {
    requests_.awaiting_keyframe = true;
    const DecoderTrouble& trouble = failing.trouble;
    const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(trouble.elapsed);
    // react_to() runs as an argument here, so the request to the host is made before the event is
    // logged.
    std::string issue =
        fmt::format("{} codec={} {}x{} backend=videotoolbox fed={} decoded={} errors={} over={}ms action={}",
                    name(trouble.kind), codec_name(failing.codec), failing.width, failing.height, trouble.fed,
                    trouble.decoded, trouble.errors, elapsed.count(), react_to(failing, now));
    transport::diagnostic_event("[09]", "video_decoder_failing", {{"issue", issue}});
    ++counters_.counts.decoder_issues;
    counters_.counts.last_decoder_issue = std::move(issue);
}

/// The first time, tries the worker's new decoder. After that, requests a different codec. Returns the action
/// for the log.
std::string DecodedFrameDrain::react_to(const DecoderFailing& failing, Instant now) {
    const std::uint8_t bit = codec_bit(failing.codec);
    // A first failure stops at the left operand and leaves the bit unset. The first repeated one
    // sets the bit, finds it was clear and goes on to change the codec. Later ones find it set and
    // only request a keyframe.
    if (!failing.trouble.repeated || (state_.failing_codecs.fetch_or(bit) & bit) != 0) {
        (void)requests_.send_keyframe_request("decoder-failing", now);
        return "rebuild+keyframe";
    }
    const auto sent = requests_.resend_video_options();
    return sent ? fmt::format("switch-to-{}", codec_name(sent->codec)) : "switch-send-failed";
}

void DecodedFrameDrain::count(const VideoFrame& frame, Instant now) {
    VideoCounts& counts = counters_.counts;
    ++counts.frames_decoded;
    if (counters_.decoded.add(1, now)) {
        const std::uint64_t dropped = counts.dropped_queue_full;
        // If no frame was dropped during the window, the decoder has proved that it can keep up
        // with this rate. Otherwise the rate says nothing about its capacity and is discarded.
        undisturbed_fps_ = dropped == dropped_before_window_ ? counters_.decoded.last_rate() : 0;
        dropped_before_window_ = dropped;
    }
    counts.width = frame.picture.width;
    counts.height = frame.picture.height;
    counts.last_decode_time = frame.decode_duration;
    // The first value is taken as it is, and later ones weigh an eighth: 40 ms followed by 80 ms
    // gives (7 * 40 + 80) / 8 = 45 ms.
    counts.smoothed_decode_time = counts.smoothed_decode_time == Duration::zero()
                                      ? frame.decode_duration
                                      : (7 * counts.smoothed_decode_time + frame.decode_duration) / 8;
    counters_.total_decode_time += frame.decode_duration;
}

/// Limits the host's frame rate to what the decoder can handle, or to a low rate if the video isn't visible.
void DecodedFrameDrain::adapt_frame_rate(Instant now) {
    if (counters_.counts.frames_decoded < kFramesToJudgeBy) return;
    if (rate_asked_at_ && now - *rate_asked_at_ < kAskRateEvery) return;
    const std::uint16_t wanted = fps_milli_to_ask_for();
    if (wanted == 0) return;

    const std::uint16_t current = state_.options.get().max_fps_milli;
    // False before the first request, which therefore goes out whatever the current limit is.
    const bool asked_lately = rate_asked_at_ && now - *rate_asked_at_ < kRepeatRateAfter;
    if (asked_lately && nearly_the_same(current, wanted)) return;
    // Set whether or not sending succeeds, so a failed request also waits a second before the next
    // try.
    rate_asked_at_ = now;
    (void)requests_.limit_frame_rate(wanted);
}

/// Returns 0 if the decoding time isn't known yet.
std::uint16_t DecodedFrameDrain::fps_milli_to_ask_for() {
    // Returns before visible_fps_milli is written, so that keeps the last rate for visible video.
    if (!state_.visible) return kHiddenFpsMilli;
    const std::chrono::duration<double> decode_time = counters_.counts.smoothed_decode_time;
    if (decode_time.count() <= 0) return 0;
    // 40 ms a frame gives 0.8 / 0.04 = 20 frames a second. If the last window ran at 24 without
    // drops, 24 is used, since the estimate was too low.
    const double fps = std::max(kShareOfCapacity / decode_time.count(), undisturbed_fps_);
    constexpr double kLargest = std::numeric_limits<std::uint16_t>::max();
    // Limited before the cast, as converting a double that doesn't fit is undefined. At 5 ms a
    // frame, 160,000 becomes 65,535; the lower bound is one frame a second.
    const auto fps_milli = static_cast<std::uint16_t>(std::clamp(std::round(fps * 1000), 1000.0, kLargest));
    state_.visible_fps_milli = fps_milli;
    return fps_milli;
}

}  // namespace quillomar::client
