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

 private:
    const std::size_t limit_;
    std::vector<float> ring_;  ///< its size is a power of two
    std::atomic<std::uint64_t> written_ = 0;
    std::atomic<std::uint64_t> read_ = 0;
};

/// Fills the sound output's buffers from a Playout. Waits for a small reserve before it begins; the reserve
/// grows each time it runs out, and shrinks again when all is well. What always lies unused is dropped, for
/// it makes the sound late.
class Renderer {
 public:
    Renderer(Playout& playout, AudioDiagnostics& diagnostics, const std::atomic<bool>& muted,
             std::uint32_t sample_rate, std::uint16_t channels);

    /// Interleaved by channel: each hears the same.
    void render(std::span<float> buffer);

 private:
    void grow_reserve();
    void shed_delay(std::size_t frames);

    Playout& playout_;
    AudioDiagnostics& diagnostics_;
    const std::atomic<bool>& muted_;
    const std::size_t sample_rate_;
    const std::size_t channels_;

    std::size_t reserve_;
    bool primed_ = false;
    std::size_t lowest_queued_;  ///< in this second
    std::size_t played_in_second_ = 0;
    int calm_seconds_ = 0;  ///< in a row, in which half of the reserve would have done
};

/// Silences all sessions of this process.
void set_muted(bool muted);

}  // namespace quillomar::client
