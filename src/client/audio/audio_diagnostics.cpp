/*
 * Gathers status from several threads in two ways: counters are atomics that are raised without a
 * lock, while state, text, output and format are written under one mutex.
 */
#include "client/audio/audio_diagnostics.h"

#include <algorithm>

namespace quillomar::client {

void AudioDiagnostics::set_state(AudioState state, std::string text) {
    std::lock_guard lock(status_lock_);
    status_.state = state;
    status_.text = std::move(text);
}

void AudioDiagnostics::set_output(std::string output) {
    std::lock_guard lock(status_lock_);
    status_.output = std::move(output);
}

void AudioDiagnostics::set_format(std::uint32_t sample_rate, std::uint32_t channels) {
    std::lock_guard lock(status_lock_);
    status_.sample_rate = sample_rate;
    status_.channels = channels;
}

void AudioDiagnostics::record_stream_error(const std::string& error) {
    // Comes before the lock is tried, so the error is counted even if its text is lost.
    count(AudioCount::StreamErrors);
    std::unique_lock lock(status_lock_, std::try_to_lock);
    if (lock) status_.text = "stream error: " + error;
}

AudioStatus AudioDiagnostics::snapshot() const {
    std::lock_guard lock(status_lock_);
    AudioStatus status = status_;
    // The atomics are read one by one while other threads may raise them, so the totals can stem
    // from slightly different moments.
    std::ranges::copy(counts_, status.counts.begin());
    return status;
}

}  // namespace quillomar::client
