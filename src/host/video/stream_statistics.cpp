#include "host/video/stream_statistics.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace quillomar::host {
namespace {

using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr Duration kNoticeableGap = 500ms;
constexpr std::uint64_t kFramesPerWindow = 60;

double seconds(Duration time) { return std::max(std::chrono::duration<double>(time).count(), 0.000001); }

}  // namespace

void StreamStatistics::Times::add(Duration time) {
    ++count;
    sum += time;
    longest = std::max(longest, time);
}

double StreamStatistics::Times::average_ms() const {
    return count == 0 ? 0 : Milliseconds(sum).count() / static_cast<double>(count);
}

void StreamStatistics::downsampled(Duration time) { downsample_.add(time); }

void StreamStatistics::encoded(Duration submit, Duration collect) {
    submit_.add(submit);
    collect_.add(collect);
    encode_.add(submit + collect);
}

void StreamStatistics::note_freshness(const platform::CapturedFrame& source, Instant now) {
    if (last_captured_at_us_ == source.captured_at_us) {
        ++repeated_;
        return;
    }
    const Duration gap = now - last_fresh_;
    if (last_captured_at_us_ && gap >= kNoticeableGap) {
        fmt::print(stderr,
                   "    [capture-fresh] no new capture for {}ms before frame {} (repeated the last one "
                   "meanwhile)\n",
                   gap / 1ms, frames_);
    }
    longest_without_new_ = std::max(longest_without_new_, gap);
    last_captured_at_us_ = source.captured_at_us;
    last_fresh_ = now;
    ++fresh_;
}

void StreamStatistics::queued(const platform::CapturedFrame& source, const VideoPipeline& pipeline,
                              std::size_t wire_bytes, std::uint32_t target_fps, Instant now) {
    ++frames_;
    wire_bytes_ += wire_bytes;
    note_freshness(source, now);
    if (frames_ % kFramesPerWindow != 0 && now - window_start_ < 1s) return;

    fmt::print(stderr, "    [capture-fresh] window: fresh={} repeated={} longest_without_new={}ms\n", fresh_,
               repeated_, longest_without_new_ / 1ms);
    const double elapsed = seconds(now - started_);
    fmt::print(stderr,
               "    [continuous] {} frames queued for sending, {:.1f} fps avg (target {} fps), {:.1f} kB/s, "
               "dropped={}, submit_avg={:.1f}ms collect_avg={:.1f}ms depth=1 encode_max={:.1f}ms "
               "capture_wait_avg={:.1f}ms encode={}x{} source={}x{} codec={}\n",
               frames_, static_cast<double>(frames_) / elapsed, target_fps,
               static_cast<double>(wire_bytes_) / 1024 / elapsed, dropped_, submit_.average_ms(),
               collect_.average_ms(), Milliseconds(encode_.longest).count(),
               Milliseconds(capture_wait_).count() / static_cast<double>(frames_), pipeline.size.width,
               pipeline.size.height, source.width, source.height, base::debug(pipeline.codec));
    fmt::print(stderr,
               "    [encode-stages] downsample_avg={:.1f}ms ({} frames) encoder stages: not measured by this "
               "encoder capture_source=n/a\n",
               downsample_.average_ms(), downsample_.count);
    window_start_ = now;
    fresh_ = repeated_ = 0;
    longest_without_new_ = {};
    downsample_ = {};
}

void StreamStatistics::report(const VideoPacer::Totals& pacer, const QosController& qos, bool dynamic,
                              Instant now) {
    add(pacer);
    fmt::print(stderr, "    [fps] {} in_flight=0 depth=1 target={} client_cap={} qos_inputs: {}\n",
               fps.summary(now), qos.fps(), base::debug(qos.client_fps_cap()), qos.inputs_text(dynamic));
    fmt::print(stderr, "    [loop] {}\n", stages.summary(now));
}

StreamSummary StreamStatistics::finish(const VideoPacer::Totals& pacer, std::string reason, Instant now) {
    add(pacer);
    fps.log_remaining(now);
    const double elapsed = seconds(now - started_);
    fmt::print("    video stream done: {} frames in {:.2f}s ({:.1f} fps, {:.1f} kB/s wire)\n", frames_,
               elapsed, static_cast<double>(frames_) / elapsed,
               static_cast<double>(wire_bytes_) / 1024 / elapsed);
    const std::uint64_t average = encode_.count == 0 ? 0 : base::microseconds(encode_.sum) / encode_.count;
    return {std::move(reason), frames_, wire_bytes_, average, base::microseconds(encode_.longest)};
}

}  // namespace quillomar::host
