#include "client/audio/playout.h"

#include <algorithm>
#include <bit>
#include <limits>

namespace quillomar::client {
namespace {

// Parts of a second.
constexpr std::size_t kLeastReserve = 25;  ///< two packets: hardly behind the picture
constexpr std::size_t kMostReserve = 4;

constexpr int kCalmSeconds = 10;
constexpr std::size_t kNothingSeen = std::numeric_limits<std::size_t>::max();

std::atomic<bool> all_muted = false;

}  // namespace

void set_muted(bool muted) { all_muted = muted; }

Playout::Playout(std::size_t limit) : limit_(limit), ring_(std::bit_ceil(limit)) {}

std::size_t Playout::write(std::span<const float> samples) {
    const std::uint64_t end = written_.load(std::memory_order_relaxed);
    const std::size_t room = limit_ - (end - read_.load(std::memory_order_acquire));
    const std::size_t count = std::min(samples.size(), room);
    for (std::size_t i = 0; i < count; ++i) ring_[(end + i) & (ring_.size() - 1)] = samples[i];
    written_.store(end + count, std::memory_order_release);
    return count;
}

float Playout::take() {
    const std::uint64_t at = read_.load(std::memory_order_relaxed);
    const float sample = ring_[at & (ring_.size() - 1)];
    read_.store(at + 1, std::memory_order_release);
    return sample;
}

void Playout::drop(std::size_t count) { read_.fetch_add(count, std::memory_order_release); }

Renderer::Renderer(Playout& playout, AudioDiagnostics& diagnostics, const std::atomic<bool>& muted,
                   std::uint32_t sample_rate, std::uint16_t channels)
    : playout_(playout),
      diagnostics_(diagnostics),
      muted_(muted),
      sample_rate_(sample_rate),
      channels_(channels),
      reserve_(sample_rate / kLeastReserve),
      lowest_queued_(kNothingSeen) {}

void Renderer::render(std::span<float> buffer) {
    diagnostics_.count(AudioCount::RenderCallbacks);
    std::ranges::fill(buffer, 0.0F);
    std::size_t queued = playout_.queued();
    if (all_muted || muted_) {
        playout_.drop(queued);
        primed_ = false;
        return;
    }
    if (!primed_ && queued < reserve_) return;
    primed_ = true;

    const std::size_t frames = buffer.size() / channels_;
    const std::size_t played = std::min(frames, queued);
    for (std::size_t i = 0; i < played; ++i) {
        std::ranges::fill(buffer.subspan(i * channels_, channels_), playout_.take());
    }
    diagnostics_.count(AudioCount::FramesPlayed, played);
    if (played < frames) return grow_reserve();
    shed_delay(frames);
}

void Renderer::grow_reserve() {
    diagnostics_.count(AudioCount::Underruns);
    primed_ = false;
    reserve_ = std::min(2 * reserve_, sample_rate_ / kMostReserve);
    lowest_queued_ = kNothingSeen;
    played_in_second_ = 0;
    calm_seconds_ = 0;
}

/// A stalled network ends in a burst, and the clocks of two computers drift apart.
void Renderer::shed_delay(std::size_t frames) {
    lowest_queued_ = std::min(lowest_queued_, playout_.queued());
    played_in_second_ += frames;
    if (played_in_second_ < sample_rate_) return;
    const std::size_t half = reserve_ / 2;
    if (lowest_queued_ > reserve_) playout_.drop(lowest_queued_ - half);
    calm_seconds_ = lowest_queued_ > half ? calm_seconds_ + 1 : 0;
    if (calm_seconds_ == kCalmSeconds) {
        reserve_ = std::max(half, sample_rate_ / kLeastReserve);
        calm_seconds_ = 0;
    }
    lowest_queued_ = kNothingSeen;
    played_in_second_ = 0;
}

}  // namespace quillomar::client
