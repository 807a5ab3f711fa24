/*
 * Hands the host's Opus packets from the I/O loop to a playback thread through a bounded channel,
 * where a packet that can't be queued is counted and dropped.
 */
#include "client/audio/audio_playback.h"

#include "client/audio/audio_player.h"

namespace quillomar::client {

void AudioPlayback::start(std::shared_ptr<platform::SoundOutput> output) {
    // The lambda owns a share of the output, while the channel, flag and diagnostics are reached
    // through this.
    auto thread = base::Thread::start("quillomar-audio-playback", [this, output = std::move(output)] {
        run_playback(packets_, *output, muted_, diagnostics_);
    });
    if (thread) {
        thread_ = *std::move(thread);
    } else {
        diagnostics_.set_state(AudioState::Disabled,
                               "playback thread spawn failed: " + thread.error().message());
    }
}

void AudioPlayback::on_payload(ByteView payload, bool host_accepted) {
    // Counted before the checks, so the difference to PacketsAccepted is the number of payloads
    // that were refused or malformed.
    diagnostics_.count(AudioCount::PacketsReceived);
    if (!host_accepted) return;
    auto packet = protocol::AudioOpusPacket::decode(payload);
    if (!packet) return;
    diagnostics_.count(AudioCount::PacketsAccepted);
    if (packets_.try_send(*std::move(packet)) != base::Sent::Ok) {
        diagnostics_.count(AudioCount::PacketsQueueFull);
    }
}

}  // namespace quillomar::client
