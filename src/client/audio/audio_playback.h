#pragma once

#include <memory>

#include "base/bytes.h"
#include "base/channel.h"
#include "base/thread.h"
#include "client/audio/audio_diagnostics.h"
#include "platform/sound_output.h"
#include "protocol/audio/audio_packets.h"

namespace quillomar::client {

/// Plays the host's audio on its own thread. Thread-safe.
class AudioPlayback {
 public:
    ~AudioPlayback() { end_session(); }

    /// Starts the playback thread. If there is no output device, it retries, and status() contains the
    /// reason.
    void start(std::shared_ptr<platform::SoundOutput> output);

    // For the I/O loop. These functions don't block.
    void on_payload(ByteView payload, bool host_accepted);
    void end_session() { packets_.close(); }

    void set_muted(bool muted) { muted_ = muted; }
    AudioStatus status() const { return diagnostics_.snapshot(); }

 private:
    static constexpr std::size_t kQueuedPackets = 64;

    base::Channel<protocol::AudioOpusPacket> packets_{kQueuedPackets};
    std::atomic<bool> muted_ = false;
    AudioDiagnostics diagnostics_;
    base::Thread thread_;  // last member, so that it stops before the others are destroyed
};

}  // namespace quillomar::client
