#include "host/video/loop_statistics.h"

#include <fmt/format.h>

#include <algorithm>

namespace quillomar::host {
namespace {

constexpr std::string_view kStageNames[] = {"other",        "audio",      "drain",  "housekeeping",
                                            "capture_wait", "pre_encode", "submit", "collect",
                                            "post_encode",  "pack",       "send"};
static_assert(std::size(kStageNames) == static_cast<std::size_t>(LoopStage::End));

double window_seconds(Instant start, Instant now) {
    return std::max(std::chrono::duration<double>(now - start).count(), 0.001);
}

}  // namespace

void StageTimer::add_elapsed_time(Instant now) {
    const Duration elapsed = std::max(now - last_switch_, Duration::zero());
    stage_us_[static_cast<std::size_t>(current_)] += base::microseconds(elapsed);
    last_switch_ = now;
}

void StageTimer::enter(LoopStage stage, Instant now) {
    add_elapsed_time(now);
    current_ = stage;
    if (stage == LoopStage::Audio) ++iterations_;
}

void StageTimer::add(const VideoPacer::Totals& pacer) {
    pace_sleep_us_ += pacer.slept_us;
    sent_bytes_ += pacer.bytes_sent;
}

std::string StageTimer::summary(Instant now) {
    add_elapsed_time(now);
    const double seconds = window_seconds(window_start_, now);
    std::string text = "ms-per-second:";
    for (std::size_t i = 0; i < kStages; ++i) {
        text += fmt::format(" {}={:.0f}", kStageNames[i], static_cast<double>(stage_us_[i]) / 1000 / seconds);
    }
    text += fmt::format(
        " (pacer thread, not this loop: pace_sleep={:.0f}) iterations={:.1f}/s sent_payload_kB={:.0f}/s",
        static_cast<double>(pace_sleep_us_) / 1000 / seconds, static_cast<double>(iterations_) / seconds,
        static_cast<double>(sent_bytes_) / 1024 / seconds);

    const LoopStage current = current_;
    *this = StageTimer(now);
    current_ = current;
    return text;
}

void FpsWindow::add(const VideoPacer::Totals& pacer) {
    sent += pacer.frames_sent;
    send_failed += pacer.frames_failed;
}

std::string FpsWindow::summary(Instant now) {
    const double seconds = window_seconds(window_start, now);
    auto rate = [&](std::uint64_t count) { return static_cast<double>(count) / seconds; };
    std::string text = fmt::format(
        "window={:.1f}s received={:.1f}/s paced_out={:.1f}/s submitted={:.1f}/s encoded={:.1f}/s "
        "queued={:.1f}/s sent={:.1f}/s send_failed={} collect_none={} ({:.1f}ms total)",
        seconds, rate(received), rate(paced_out), rate(submitted), rate(encoded), rate(queued), rate(sent),
        send_failed, collect_none, static_cast<double>(collect_none_us) / 1000);
    *this = FpsWindow(now);
    return text;
}

void FpsWindow::log_remaining(Instant now) {
    const bool traffic = received != 0 || queued != 0 || sent != 0 || send_failed != 0;
    const std::string text = summary(now);
    if (traffic) fmt::print(stderr, "    [fps] final partial {}\n", text);
}

}  // namespace quillomar::host
