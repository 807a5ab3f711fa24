#include "client/audio/playout.h"

#include <algorithm>
#include <array>
#include <bit>
#include <limits>

#include "codec/opus_codec.h"

namespace quillomar::client {
namespace {

// Fractions of a second (1/n)
constexpr std::size_t kLeastReserve = 25;  ///< the length of two packets
constexpr std::size_t kMostReserve = 4;
constexpr std::size_t kSpare = 200;  ///< remains queued even at the lowest point

// Seconds
constexpr std::size_t kLeastWatch = 1;
constexpr std::size_t kMostWatch = 60;

// Samples
constexpr std::size_t kJoint = codec::kAudioRate / 200;  ///< length of the crossfade between two ends
/// search range for the best place; contains one period of the lowest voices
constexpr std::size_t kJointChoice = codec::kAudioRate / 100;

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

void Playout::shorten(std::size_t count) {
    std::array<float, kJoint> before;
    std::array<float, kJointChoice + kJoint> after;
    if (count < kJointChoice || queued() < count + kJoint) return;
    const std::size_t least = count - kJointChoice;
    for (std::size_t i = 0; i < before.size(); ++i) before[i] = ahead(i);
    for (std::size_t i = 0; i < after.size(); ++i) after[i] = ahead(least + i);

    std::size_t best = 0;
    float least_difference = std::numeric_limits<float>::max();
    for (std::size_t place = kJointChoice; place > 0; --place) {
        float difference = 0;
        for (std::size_t i = 0; i < kJoint; ++i) {
            difference += (after[place + i] - before[i]) * (after[place + i] - before[i]);
        }
        if (difference >= least_difference) continue;
        least_difference = difference;
        best = place;
    }
    drop(least + best);
    for (std::size_t i = 0; i < kJoint; ++i) {
        const float part = static_cast<float>(i) / kJoint;
        ahead(i) = before[i] + part * (after[best + i] - before[i]);
    }
}

Renderer::Renderer(Playout& playout, AudioDiagnostics& diagnostics, const std::atomic<bool>& muted,
                   std::uint32_t sample_rate, std::uint16_t channels)
    : playout_(playout),
      diagnostics_(diagnostics),
      muted_(muted),
      sample_rate_(sample_rate),
      channels_(channels),
      reserve_(sample_rate / kLeastReserve),
      since_ran_out_(kMostWatch * sample_rate),
      watch_for_(kLeastWatch * sample_rate),
      lowest_queued_(kNothingSeen) {}

void Renderer::render(std::span<float> buffer) {
    diagnostics_.count(AudioCount::RenderCallbacks);
    std::ranges::fill(buffer, 0.0F);
    const std::size_t queued = playout_.queued();
    if (all_muted || muted_) {
        playout_.drop(queued);
        primed_ = false;
        return;
    }
    if (!primed_ && queued < reserve_) return;
    if (!primed_) begin(queued);

    const std::size_t frames = buffer.size() / channels_;
    const std::size_t played = std::min(frames, playout_.queued());
    for (std::size_t i = 0; i < played; ++i) {
        std::ranges::fill(buffer.subspan(i * channels_, channels_), playout_.take());
    }
    diagnostics_.count(AudioCount::FramesPlayed, played);
    since_ran_out_ += played;
    if (played < frames) return ran_out();
    shed_delay(frames);
}

/// Starts playing with a small reserve. Drops older samples, because a burst that follows a network
/// interruption is mostly late.
void Renderer::begin(std::size_t queued) {
    playout_.drop(queued - reserve_);
    primed_ = true;
    watch_anew();
}

/// Increases the reserve. If interruptions are frequent, the larger reserve is kept for longer.
void Renderer::ran_out() {
    diagnostics_.count(AudioCount::Underruns);
    primed_ = false;
    reserve_ = std::min(2 * reserve_, sample_rate_ / kMostReserve);
    const std::size_t least = kLeastWatch * sample_rate_, most = kMostWatch * sample_rate_;
    watch_for_ = since_ran_out_ < most ? std::clamp(2 * since_ran_out_, least, most) : least;
    since_ran_out_ = 0;
}

/// Reduces the delay if more samples were queued than necessary. This happens if the clocks of the two
/// computers differ, or if the network has become better.
void Renderer::shed_delay(std::size_t frames) {
    lowest_queued_ = std::min(lowest_queued_, playout_.queued());
    watched_ += frames;
    if (watched_ < watch_for_) return;
    const std::size_t spare = sample_rate_ / kSpare;
    if (lowest_queued_ > spare) playout_.shorten(lowest_queued_ - spare);
    reserve_ = sample_rate_ / kLeastReserve;
    watch_anew();
}

void Renderer::watch_anew() {
    watched_ = 0;
    lowest_queued_ = kNothingSeen;
}

}  // namespace quillomar::client
