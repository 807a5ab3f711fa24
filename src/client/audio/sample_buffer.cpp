#include "client/audio/sample_buffer.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>

#include "base/clock.h"
#include "codec/opus_codec.h"

namespace quillomar::client {
namespace {

constexpr Duration kMinReserve = 40ms;  // the length of two packets
constexpr Duration kMaxReserve = 250ms;
constexpr Duration kMinQueued = 5ms;  // remains queued even at the lowest point
constexpr Duration kMinObservation = 1s;
constexpr Duration kMaxObservation = 60s;

constexpr std::size_t samples_in(Duration time, std::size_t sample_rate) {
    return static_cast<std::size_t>(time / 1ms) * sample_rate / 1000;
}

constexpr std::size_t kCrossfadeSamples = samples_in(5ms, codec::kAudioRate);
/// Search range for the best place. Contains one period of the lowest voices.
constexpr std::size_t kSearchSamples = samples_in(10ms, codec::kAudioRate);
constexpr std::size_t kMaxRepeatedSamples = kSearchSamples + kCrossfadeSamples / 2;

constexpr float kSilence = 1e-4F;

constexpr std::size_t kUnknown = std::numeric_limits<std::size_t>::max();

std::atomic<bool> all_muted = false;

}  // namespace

void set_muted(bool muted) { all_muted = muted; }

SampleBuffer::SampleBuffer(std::size_t limit)
    : limit_(limit), ring_(std::bit_ceil(limit + kMaxRepeatedSamples)) {}

std::size_t SampleBuffer::write(std::span<const float> samples) {
    const std::uint64_t end = written_.load(std::memory_order_relaxed);
    // A repetition can lead to more samples than the limit.
    const std::size_t room = limit_ - std::min(limit_, end - read_.load(std::memory_order_acquire));
    const std::size_t count = std::min(samples.size(), room);
    for (std::size_t i = 0; i < count; ++i) ring_[(end + i) & (ring_.size() - 1)] = samples[i];
    written_.store(end + count, std::memory_order_release);
    return count;
}

float SampleBuffer::take() {
    const std::uint64_t at = read_.load(std::memory_order_relaxed);
    const float sample = ring_[at & (ring_.size() - 1)];
    read_.store(at + 1, std::memory_order_release);
    return sample;
}

void SampleBuffer::drop(std::size_t count) { read_.fetch_add(count, std::memory_order_release); }

void SampleBuffer::skip_seamlessly(std::size_t count) {
    if (count < kSearchSamples || queued() < count + kCrossfadeSamples) return;
    continue_near(count - kSearchSamples);
}

void SampleBuffer::repeat_seamlessly() {
    const std::uint64_t written = written_.load(std::memory_order_relaxed);
    if (written == written_at_repetition_ || queued() < kCrossfadeSamples) return;
    written_at_repetition_ = written;
    continue_near(-kMaxRepeatedSamples);
}

/// Continues up to 10 ms after the sample that is `min_count` places after the next one. `min_count` can wrap
/// around to samples that were already played.
void SampleBuffer::continue_near(std::size_t min_count) {
    std::array<float, kCrossfadeSamples> before;
    std::array<float, kSearchSamples + kCrossfadeSamples> after;
    for (std::size_t i = 0; i < before.size(); ++i) before[i] = ahead(i);
    for (std::size_t i = 0; i < after.size(); ++i) after[i] = ahead(min_count + i);

    std::size_t best = 0;
    float min_difference = std::numeric_limits<float>::max();
    for (std::size_t place = kSearchSamples; place > 0; --place) {
        float difference = 0;
        for (std::size_t i = 0; i < kCrossfadeSamples; ++i) {
            difference += (after[place + i] - before[i]) * (after[place + i] - before[i]);
        }
        if (difference >= min_difference) continue;
        min_difference = difference;
        best = place;
    }
    drop(min_count + best);
    for (std::size_t i = 0; i < kCrossfadeSamples; ++i) {
        const float part = static_cast<float>(i) / kCrossfadeSamples;
        ahead(i) = before[i] + part * (after[best + i] - before[i]);
    }
}

Renderer::Renderer(SampleBuffer& sample_buffer, AudioDiagnostics& diagnostics, const std::atomic<bool>& muted,
                   std::uint32_t sample_rate, std::uint16_t channels)
    : sample_buffer_(sample_buffer),
      diagnostics_(diagnostics),
      muted_(muted),
      sample_rate_(sample_rate),
      channels_(channels),
      reserve_(samples_in(kMinReserve, sample_rate)),
      samples_since_underrun_(samples_in(kMaxObservation, sample_rate)),
      observation_length_(samples_in(kMinObservation, sample_rate)),
      lowest_queued_(kUnknown) {}

void Renderer::render(std::span<float> buffer) {
    diagnostics_.count(AudioCount::RenderCallbacks);
    std::ranges::fill(buffer, 0.0F);
    const std::size_t queued = sample_buffer_.queued();
    if (all_muted || muted_) {
        sample_buffer_.drop(queued);
        primed_ = false;
        return;
    }
    if (!primed_ && queued < reserve_) return;
    if (!primed_) begin(queued);

    const std::size_t frames = buffer.size() / channels_;
    const std::size_t spare = samples_in(kMinQueued, sample_rate_);
    if (sample_buffer_.queued() < frames + spare / 2) {
        sample_buffer_.repeat_seamlessly();
        restart_observation();
    }
    const std::size_t played = std::min(frames, sample_buffer_.queued());
    for (std::size_t i = 0; i < played; ++i) {
        last_sample_ = sample_buffer_.take();
        std::ranges::fill(buffer.subspan(i * channels_, channels_), last_sample_);
    }
    diagnostics_.count(AudioCount::FramesPlayed, played);
    samples_since_underrun_ += played;
    if (played < frames) return on_underrun();
    reduce_delay(frames);
}

/// Starts playing with a small reserve. Drops older samples, because a burst that follows a network
/// interruption is mostly late.
void Renderer::begin(std::size_t queued) {
    sample_buffer_.drop(queued - reserve_);
    primed_ = true;
    restart_observation();
}

/// Increases the reserve. If interruptions are frequent, the larger reserve is kept for longer. An underrun
/// in silence isn't an interruption, because hosts don't send silence.
void Renderer::on_underrun() {
    diagnostics_.count(AudioCount::Underruns);
    primed_ = false;
    if (std::abs(last_sample_) < kSilence) return;
    reserve_ = std::min(2 * reserve_, samples_in(kMaxReserve, sample_rate_));
    const std::size_t min_length = samples_in(kMinObservation, sample_rate_);
    const std::size_t max_length = samples_in(kMaxObservation, sample_rate_);
    observation_length_ = samples_since_underrun_ < max_length
                              ? std::clamp(2 * samples_since_underrun_, min_length, max_length)
                              : min_length;
    samples_since_underrun_ = 0;
}

/// Reduces the delay if more samples were queued than necessary. This happens if the clocks of the two
/// computers differ, or if the network has become better.
void Renderer::reduce_delay(std::size_t frames) {
    lowest_queued_ = std::min(lowest_queued_, sample_buffer_.queued());
    observed_samples_ += frames;
    if (observed_samples_ < observation_length_) return;
    const std::size_t spare = samples_in(kMinQueued, sample_rate_);
    if (lowest_queued_ > spare) sample_buffer_.skip_seamlessly(lowest_queued_ - spare);
    reserve_ = samples_in(kMinReserve, sample_rate_);
    restart_observation();
}

void Renderer::restart_observation() {
    observed_samples_ = 0;
    lowest_queued_ = kUnknown;
}

}  // namespace quillomar::client
