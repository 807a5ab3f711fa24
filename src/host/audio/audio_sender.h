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
#include "host/desktop/audio_activity.h"
#include "host/desktop/platform_backend.h"
#include "host/link/channel_link.h"
#include "host/link/session_part.h"

namespace quillomar::host {

/// Returns true if sessions send audio. QUILLOMAR_AUDIO_STREAM=1 enables it, any other value disables it. If
/// the variable isn't set, audio is only sent from real desktops.
bool audio_stream_enabled(bool real_desktop);

/// Sends what the host's computer plays, as compressed mono audio, on a separate thread. If audio can't be
/// captured or sent, the session continues without it.
class AudioSender : public SessionPart {
 public:
    /// Takes over the encryption of the audio channel from `link`. Returns nullptr if there is no audio, and
    /// logs the reason. Records in `activity` when audio is sent; it can be nullptr.
    static std::unique_ptr<AudioSender> start(SessionLink& link, PlatformBackend& backend,
                                              const AudioDeviceId& device,
                                              std::shared_ptr<AudioActivity> activity);

    /// Sets the number of queued bytes on a relay's TCP connection above which audio is dropped.
    void limit_backlog(std::uint64_t bytes) { backlog_limit_ = bytes; }
    void send_twice(bool all_packets) { twice_ = all_packets; }
    void restart(Instant) override {
        next_link_.set(ChannelLink::split_off(session_link_, protocol::Channel::Audio));
    }

 private:
    AudioSender(SessionLink& link, codec::OpusEncoder encoder, std::shared_ptr<AudioActivity> activity)
        : session_link_(link),
          link_(ChannelLink::split_off(link, protocol::Channel::Audio)),
          encoder_(std::move(encoder)),
          activity_(std::move(activity)) {}

    void run(AudioStream& stream, const std::stop_token& stop);
    void convert_to_mono(const AudioChunk& chunk);
    std::optional<Bytes> encode_next();
    void log_statistics();
    void send(Bytes opus);
    void send_copy();

    SessionLink& session_link_;  // used only on the session's thread
    std::atomic<std::uint64_t> backlog_limit_ = std::numeric_limits<std::uint64_t>::max();
    std::atomic<bool> twice_ = false;
    base::Guarded<std::optional<ChannelLink>> next_link_;

    // Used only on the audio thread.
    ChannelLink link_;
    std::optional<protocol::Frame> last_sent_;
    codec::OpusEncoder encoder_;
    const std::shared_ptr<AudioActivity> activity_;
    std::vector<float> mono_;  ///< samples that haven't been sent yet
    std::uint64_t frames_ = 0;
    std::uint64_t last_frame_to_send_ = 0;  ///< later frames are silent
    std::uint64_t dropped_ = 0;             ///< packets, because of the relay's backlog
    // For the log line every two seconds.
    float peak_ = 0;
    std::uint32_t last_rate_ = 0;
    std::uint8_t last_channels_ = 0;

    base::Thread thread_;  // last member: must end before the others are destroyed
};

}  // namespace quillomar::host
