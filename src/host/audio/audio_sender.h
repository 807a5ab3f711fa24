#pragma once

#include <atomic>
#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "base/thread.h"
#include "codec/opus_codec.h"
#include "host/desktop/platform_backend.h"
#include "host/desktop/sound_stamp.h"
#include "host/link/channel_link.h"

namespace quillomar::host {

/// Whether a session sends sound: QUILLOMAR_AUDIO_STREAM says so with 1, or it is not set and the desktop
/// real.
bool audio_stream_enabled(bool real_desktop);

/// Sends what the host's computer plays, made mono and compressed, from a thread of its own. Sound that can't
/// be had or sent is left out; the session goes on.
class AudioSender {
 public:
    /// From now on `link` carries no sound. Nothing when there is none to be had, which the log tells.
    /// `stamp` hears of what is sent; it may be absent.
    static std::unique_ptr<AudioSender> start(SessionLink& link, PlatformBackend& backend,
                                              const AudioDeviceId& device, std::shared_ptr<SoundStamp> stamp);

    /// A relay stream in which more than so many bytes wait gets no sound.
    void limit_backlog(std::uint64_t bytes) { backlog_limit_ = bytes; }
    void send_twice(bool all_packets) { twice_ = all_packets; }
    /// The controller has connected anew: the link has other keys, and perhaps another address.
    void restart(SessionLink& link) {
        next_link_.set(ChannelLink::split_off(link, protocol::Channel::Audio));
    }

 private:
    AudioSender(SessionLink& link, codec::OpusEncoder encoder, std::shared_ptr<SoundStamp> stamp)
        : link_(ChannelLink::split_off(link, protocol::Channel::Audio)),
          encoder_(std::move(encoder)),
          stamp_(std::move(stamp)) {}

    void run(AudioStream& stream, const std::stop_token& stop);
    void mix(const AudioChunk& chunk);
    std::optional<Bytes> encode_next();
    void report();
    void send(Bytes opus);
    void send_copy();

    std::atomic<std::uint64_t> backlog_limit_ = std::numeric_limits<std::uint64_t>::max();
    std::atomic<bool> twice_ = false;
    base::Guarded<std::optional<ChannelLink>> next_link_;

    // The thread's own.
    ChannelLink link_;
    std::optional<protocol::Frame> last_sent_;
    codec::OpusEncoder encoder_;
    const std::shared_ptr<SoundStamp> stamp_;
    std::vector<float> mono_;  ///< not sent yet
    std::uint64_t frames_ = 0;
    std::uint64_t dropped_ = 0;  ///< for the relay's backlog
    // For the report every two seconds.
    float peak_ = 0;
    std::uint32_t last_rate_ = 0;
    std::uint8_t last_channels_ = 0;

    base::Thread thread_;  // last, so that it ends before the rest goes
};

}  // namespace quillomar::host
