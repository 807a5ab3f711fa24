#pragma once

#include <memory>

#include "base/bytes.h"
#include "base/channel.h"
#include "base/thread.h"
#include "client/audio/audio_diagnostics.h"
#include "platform/sound_output.h"
#include "protocol/audio/audio_packets.h"

namespace quillomar::client {

/// Plays the host's sound, on a thread of its own. Any thread may call it.
class AudioPlayback {
 public:
    ~AudioPlayback() { end_session(); }

    /// Without an output it tries again and again, and says in its status why.
    void start(std::shared_ptr<platform::SoundOutput> output);

    // For the I/O loop, which never waits.
    void on_payload(ByteView payload, bool host_accepted);
    void end_session() { packets_.close(); }

    void set_muted(bool muted) { muted_ = muted; }
    AudioStatus status() const { return diagnostics_.snapshot(); }

 private:
    static constexpr std::size_t kQueuedPackets = 64;

    base::Channel<protocol::AudioOpusPacket> packets_{kQueuedPackets};
    std::atomic<bool> muted_ = false;
    AudioDiagnostics diagnostics_;
    base::Thread thread_;  // last, so that it ends before the rest goes
};

}  // namespace quillomar::client
