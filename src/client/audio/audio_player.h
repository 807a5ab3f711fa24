#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/channel.h"
#include "client/audio/audio_diagnostics.h"
#include "client/audio/audio_lifecycle.h"
#include "client/audio/sample_buffer.h"
#include "codec/opus_codec.h"
#include "platform/sound_output.h"
#include "protocol/audio/audio_packets.h"

namespace quillomar::client {

/// Limits a message to one line per five seconds, and counts the lines that were left out.
class LogRateLimiter {
 public:
    /// Returns the number of lines left out since the last one, or std::nullopt if this line must be left
    /// out, too.
    std::optional<std::uint64_t> allow(Instant now);

 private:
    std::optional<Instant> last_;
    std::uint64_t left_out_ = 0;
};

/// Decodes a session's audio and keeps an output open for it. Reopens the output if it fails or stalls, and
/// closes it while the app is in the background.
class AudioPlayer {
 public:
    struct Setup {
        platform::SoundOutput& output;
        AudioLifecycle& lifecycle;
        const std::atomic<bool>& muted;
        AudioDiagnostics& diagnostics;
    };
    AudioPlayer(const Setup& setup, codec::OpusDecoder decoder)
        : setup_(setup), decoder_(std::move(decoder)) {}
    ~AudioPlayer();

    /// Opens, closes or reopens the output if necessary. Must be called at least ten times per second.
    void maintain_output(Instant now);
    /// Decodes a packet and queues it for playback. Conceals packets that were lost just before it.
    void play(const protocol::AudioOpusPacket& packet, Instant now);

 private:
    /// An open output and its buffer. Destroyed in reverse order.
    struct Open {
        OutputTicket ticket;
        std::unique_ptr<SampleBuffer> sample_buffer;
        std::unique_ptr<platform::PlayingSound> sound;
    };

    void pause();
    void open(Instant now);
    std::expected<Open, std::string> try_open(OutputTicket ticket);
    void watch_callbacks(Instant now);
    void put(std::vector<float> samples, Instant now);
    void clamp(std::vector<float>& samples, Instant now);

    const Setup setup_;
    codec::OpusDecoder decoder_;
    std::optional<std::uint64_t> next_sequence_;
    std::optional<Open> open_;
    bool has_played_ = false;

    std::uint32_t failures_ = 0;
    Instant next_attempt_{};
    std::string paused_text_;

    std::uint64_t callbacks_seen_ = 0;
    Instant callback_at_{};

    LogRateLimiter decode_log_;
    LogRateLimiter clamp_log_;
};

/// Plays the packets of a session until the channel is closed and empty.
void run_playback(base::Channel<protocol::AudioOpusPacket>& packets, platform::SoundOutput& output,
                  const std::atomic<bool>& muted, AudioDiagnostics& diagnostics);

}  // namespace quillomar::client
