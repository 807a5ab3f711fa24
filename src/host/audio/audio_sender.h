#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/channel.h"
#include "base/thread.h"
#include "codec/opus_codec.h"
#include "host/desktop/platform_backend.h"
#include "host/desktop/sound_stamp.h"
#include "host/link/session_link.h"

namespace quillomar::host {

/// Whether a session sends sound: QUILLOMAR_AUDIO_STREAM says so with 1, or it is not set and the desktop
/// real.
bool audio_stream_enabled(bool real_desktop);

/// Sends what the host's computer plays: a capture on a thread of its own, made mono and compressed by the
/// stream loop, to which the rest belongs. Sound that can't be had or sent is left out; the session goes on.
class AudioSender {
 public:
    /// Nothing when there is no sound to be had, which the log tells. `stamp` hears of what is sent; it may
    /// be absent.
    static std::unique_ptr<AudioSender> start(SessionLink& link, PlatformBackend& backend,
                                              const AudioDeviceId& device, std::shared_ptr<SoundStamp> stamp);
    ~AudioSender() { chunks_->close(); }

    /// Sends what was captured since the last call. A relay stream in which more than so many bytes wait gets
    /// none.
    void send_captured(std::uint64_t backlog_limit);

 private:
    using Chunks = base::Channel<AudioChunk>;

    AudioSender(SessionLink& link, codec::OpusEncoder encoder, std::shared_ptr<SoundStamp> stamp)
        : link_(link), encoder_(std::move(encoder)), stamp_(std::move(stamp)) {}

    void mix(const AudioChunk& chunk);
    std::optional<Bytes> encode_next();
    void report();
    void send(Bytes opus, std::uint64_t backlog_limit);

    static constexpr std::size_t kMostChunks = 64;

    SessionLink& link_;
    codec::OpusEncoder encoder_;
    const std::shared_ptr<SoundStamp> stamp_;

    std::vector<float> mono_;  ///< not sent yet
    std::uint64_t frames_ = 0;
    std::uint64_t dropped_ = 0;  ///< for the relay's backlog
    // For the report every two seconds.
    float peak_ = 0;
    std::uint32_t last_rate_ = 0;
    std::uint8_t last_channels_ = 0;

    std::shared_ptr<Chunks> chunks_ = std::make_shared<Chunks>(kMostChunks);
    base::Thread capture_;
};

}  // namespace quillomar::host
