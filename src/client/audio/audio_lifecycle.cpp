/*
 * Decides when outputs may be opened and when the audio session counts as inactive: foreground
 * reports and the number of open outputs meet under one lock, and deactivation waits until the app
 * is in the background and the last ticket is back.
 */
#include "client/audio/audio_lifecycle.h"

#include <fmt/format.h>

#include "base/make_leaked.h"

namespace quillomar::client {

AudioLifecycle& AudioLifecycle::instance() {
    static auto& lifecycle = base::make_leaked<AudioLifecycle>();
    return lifecycle;
}

std::string AudioLifecycle::report(bool foreground, std::uint64_t transition, std::uint64_t reporter) {
    std::lock_guard lock(lifecycle_lock_);
    // A new reporter starts its own numbering, so the last number is reset; transition 0 is stale
    // in any case.
    if (reporter != reporter_) {
        reporter_ = reporter;
        last_transition_ = 0;
    }
    if (transition <= last_transition_) {
        return fmt::format("stale transition #{} ignored (#{} applied)", transition, last_transition_);
    }
    last_transition_ = transition;
    foreground_ = foreground;
    if (foreground) return "";
    if (open_outputs_ == 0) return deactivate_locked();
    note_ = fmt::format("audio session deactivation deferred until {} output(s) close", open_outputs_);
    return note_;
}

std::string AudioLifecycle::note() const {
    std::lock_guard lock(lifecycle_lock_);
    return note_;
}

std::optional<OutputTicket> AudioLifecycle::take_ticket() {
    std::lock_guard lock(lifecycle_lock_);
    if (!foreground_) return std::nullopt;
    ++open_outputs_;
    active_ = true;
    return OutputTicket(*this);
}

void AudioLifecycle::return_ticket() {
    std::lock_guard lock(lifecycle_lock_);
    // Completes a deactivation that report() had to defer because outputs were still open.
    if (--open_outputs_ == 0 && !foreground_) deactivate_locked();
}

std::string AudioLifecycle::deactivate_locked() {
    // The exchange clears the flag, so a second background report without an output in between
    // says "not active".
    note_ = std::exchange(active_, false) ? "audio session deactivated" : "audio session not active";
    return note_;
}

}  // namespace quillomar::client
