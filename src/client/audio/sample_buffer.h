#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "client/audio/audio_diagnostics.h"

namespace quillomar::client {

/// Buffers decoded samples for the audio output. One thread writes samples and the sound system's thread
/// reads them, without locks.
class SampleBuffer {
 public:
    explicit SampleBuffer(std::size_t limit);

    /// Writes as many samples as there is room for, and returns their number.
    std::size_t write(std::span<const float> samples);

    // For the thread that plays the samples
    std::size_t queued() const { return written_.load(std::memory_order_acquire) - read_.load(); }
    /// Returns the next sample. queued() must not be 0.
    float take();
    void drop(std::size_t count);
    /// Skips up to `count` samples. Chooses a place up to 10 ms earlier where the two ends match best, and
    /// crossfades them.
    void skip_seamlessly(std::size_t count);
    /// Plays a few milliseconds again, as inaudibly as skip_seamlessly(). Does so only once until new samples
    /// arrive, because more repetitions would buzz.
    void repeat_seamlessly();

 private:
    void continue_near(std::size_t min_count);
    /// Returns a reference to the sample `count` places after the next one.
    float& ahead(std::size_t count) {
        return ring_[(read_.load(std::memory_order_relaxed) + count) & (ring_.size() - 1)];
    }

    const std::size_t limit_;
    std::vector<float> ring_;  ///< the size is a power of two
    std::atomic<std::uint64_t> written_ = 0;
    std::atomic<std::uint64_t> read_ = 0;
    std::uint64_t written_at_repetition_ = 0;
};

/// Fills the buffers of the audio output from a SampleBuffer. Starts when a small reserve is queued. The
/// reserve grows each time the samples run out, and shrinks again after a while without interruptions.
/// Samples that stay queued for too long are skipped, because they delay the audio. If the samples are about
/// to run out, for example because this computer's clock is faster than the host's, some are repeated.
class Renderer {
 public:
    Renderer(SampleBuffer& sample_buffer, AudioDiagnostics& diagnostics, const std::atomic<bool>& muted,
             std::uint32_t sample_rate, std::uint16_t channels);

    /// Fills an interleaved buffer with the same samples on every channel.
    void render(std::span<float> buffer);

 private:
    void begin(std::size_t queued);
    void on_underrun();
    void reduce_delay(std::size_t frames);
    void restart_observation();

    SampleBuffer& sample_buffer_;
    AudioDiagnostics& diagnostics_;
    const std::atomic<bool>& muted_;
    const std::size_t sample_rate_;
    const std::size_t channels_;

    bool primed_ = false;
    std::size_t reserve_;
    std::size_t samples_since_underrun_;
    std::size_t observation_length_;  ///< number of samples after which the delay may be reduced
    std::size_t observed_samples_ = 0;
    std::size_t lowest_queued_;  ///< minimum during the observation
    float last_sample_ = 0;
};

/// Mutes all sessions of this process.
void set_muted(bool muted);

}  // namespace quillomar::client
