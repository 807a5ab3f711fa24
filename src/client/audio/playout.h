#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "client/audio/audio_diagnostics.h"

namespace quillomar::client {

/// Decoded samples on their way to the sound output. One thread writes them, the sound system's takes them;
/// neither waits for the other.
class Playout {
 public:
    explicit Playout(std::size_t limit);

    /// Takes as many as there is room for and says how many.
    std::size_t write(std::span<const float> samples);

    // For the thread that plays.
    std::size_t queued() const { return written_.load(std::memory_order_acquire) - read_.load(); }
    /// At most what is queued.
    float take();
    void drop(std::size_t count);
    /// Leaves out so many samples, or some milliseconds less, and joins the ends where they are most alike.
    void shorten(std::size_t count);

 private:
    /// So many samples after the next one.
    float& ahead(std::size_t count) {
        return ring_[(read_.load(std::memory_order_relaxed) + count) & (ring_.size() - 1)];
    }

    const std::size_t limit_;
    std::vector<float> ring_;  ///< its size is a power of two
    std::atomic<std::uint64_t> written_ = 0;
    std::atomic<std::uint64_t> read_ = 0;
};

/// Fills the sound output's buffers from a Playout. Waits for a small reserve before it begins; the reserve
/// grows each time it runs out, until all is well again. What lies unused for a while is left out, for it
/// makes the sound late.
class Renderer {
 public:
    Renderer(Playout& playout, AudioDiagnostics& diagnostics, const std::atomic<bool>& muted,
             std::uint32_t sample_rate, std::uint16_t channels);

    /// Interleaved by channel: each hears the same.
    void render(std::span<float> buffer);

 private:
    void begin(std::size_t queued);
    void ran_out();
    void shed_delay(std::size_t frames);
    void watch_anew();

    Playout& playout_;
    AudioDiagnostics& diagnostics_;
    const std::atomic<bool>& muted_;
    const std::size_t sample_rate_;
    const std::size_t channels_;

    bool primed_ = false;
    std::size_t reserve_;
    std::size_t since_ran_out_;  ///< what was played, in samples; like the following
    std::size_t watch_for_;      ///< before anything is left out
    std::size_t watched_ = 0;
    std::size_t lowest_queued_;  ///< meanwhile
};

/// Silences all sessions of this process.
void set_muted(bool muted);

}  // namespace quillomar::client
