#include "host/link/attach_deadline.h"

namespace quillomar::host {
namespace {

using base::IoError;
using base::IoErrorKind;

constexpr Duration kAdmissionTimeout = 90s;
constexpr Duration kIdleTimeout = 90s;

}  // namespace

Outcome<IoError> AttachDeadline::State::check(Instant now) {
    if (phase == Phase::Authenticated) return {};
    if (phase == Phase::Failed) return fail(*failure);
    if (paired_at) {
        if (now - *paired_at < kAdmissionTimeout) return {};
        return latch(IoError::fixed(IoErrorKind::TimedOut, "pre-authentication lifetime passed"));
    }
    if (now - last_activity < kIdleTimeout) return {};
    return latch(IoError::fixed(IoErrorKind::TimedOut, "idle attach deadline passed"));
}

Outcome<IoError> AttachDeadline::State::latch(IoError error) {
    phase = Phase::Failed;
    failure = error;
    return fail(std::move(error));
}

Outcome<IoError> AttachDeadline::check(Instant now) {
    return state_.change([&](State& state) -> Outcome<IoError> {
        if (state.writer_failed)
            return fail(IoError::fixed(IoErrorKind::ConnectionAborted, "attach writer stopped"));
        return state.check(now);
    });
}

Outcome<IoError> AttachDeadline::claim(Instant now) {
    return state_.change([&](State& state) -> Outcome<IoError> {
        if (state.phase == Phase::Claimed) return {};
        TRY_DO(state.check(now));
        if (state.phase == Phase::Pending) state.phase = Phase::Claimed;
        return {};
    });
}

Outcome<IoError> AttachDeadline::commit(Instant now) {
    return state_.change([&](State& state) -> Outcome<IoError> {
        TRY_DO(state.check(now));
        state.phase = Phase::Authenticated;
        state.last_activity = now;
        return {};
    });
}

void AttachDeadline::controller_arrived(Instant now) {
    state_.change([&](State& state) {
        if (state.phase == Phase::Pending && !state.paired_at) state.paired_at = now;
    });
}

void AttachDeadline::record_activity(Instant now) {
    state_.change([&](State& state) { state.last_activity = now; });
}

void AttachDeadline::session_started() {
    state_.change([](State& state) { ++state.sessions; });
}

void AttachDeadline::session_ended(Instant now) {
    state_.change([&](State& state) {
        --state.sessions;
        if (state.phase == Phase::Authenticated) {
            state.paired_at.reset();
            state.last_activity = now;
        }
        if (state.phase != Phase::Failed) state.phase = Phase::Pending;
    });
}

void AttachDeadline::mark_in_use() {
    state_.change([](State& state) { state.in_use = state.had_session = true; });
}

bool AttachDeadline::release_if_idle() {
    return state_.change([](State& state) {
        if (state.sessions == 0) state.in_use = false;
        return !state.in_use;
    });
}

void AttachDeadline::writer_failed() {
    state_.change([](State& state) { state.writer_failed = true; });
}

bool AttachDeadline::cancel() {
    return state_.change([](State& state) {
        if (state.phase == Phase::Pending) {
            (void)state.latch(
                IoError::fixed(IoErrorKind::ConnectionAborted, "attach cancelled by its supervisor"));
        }
        return state.phase == Phase::Failed;
    });
}

AttachDeadline::Snapshot AttachDeadline::snapshot() const {
    return state_.read([](const State& state) -> Snapshot { return state; });
}

}  // namespace quillomar::host
