/*
 * Tracks which controllers are connected and what the last notification said of them, and derives
 * from the difference what to announce. start() and end() only update this state; next() evaluates
 * it and returns at most one notification. Ended connections go to ended_ if their controller was
 * announced and to missed_ otherwise, and these totals feed the closing notification and the
 * summary. The caller reports back with reschedule() or failed(), through which connections that
 * nobody was told of can reach a later summary.
 */
#include "host/desktop/notification_scheduler.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace quillomar::host {
namespace {

using namespace notice_event;

/// time without sessions that ends a period; also the minimum interval of summaries
constexpr Duration kQuietTime = 8s;
constexpr std::size_t kMaxDevices = 256;

// The limit is tested before adding, since an unsigned sum would wrap. For a = 4294967290 and b =
// 10 only 5 is left, so the result is 4294967295.
std::uint32_t saturating_sum(std::uint32_t a, std::uint32_t b) {
    return b > std::numeric_limits<std::uint32_t>::max() - a ? std::numeric_limits<std::uint32_t>::max()
                                                             : a + b;
}

}  // namespace

void NotificationScheduler::EndedSessions::add(const ControllerId& controller, std::uint32_t count) {
    connections = saturating_sum(connections, count);
    if (!controller) {
        password = true;
    } else if (devices.size() < kMaxDevices) {
        devices.insert(*controller);
    }
}

void NotificationScheduler::EndedSessions::merge(const EndedSessions& other) {
    connections = saturating_sum(connections, other.connections);
    min_devices = std::max(min_devices, other.min_devices);
    for (const auto& device : other.devices) {
        if (devices.size() < kMaxDevices) devices.insert(device);
    }
    password |= other.password;
}

void NotificationScheduler::start(SessionId session, const ControllerId& controller,
                                  std::shared_ptr<const AudioActivity> sound) {
    running_[session] = {controller, std::move(sound)};
}

void NotificationScheduler::end(SessionId session, Instant now) {
    const auto ended = running_.extract(session);
    if (!ended) return;
    const ControllerId& controller = ended.mapped().controller;
    if (shown_ && shown_->controllers.contains(controller)) {
        ended_.add(controller, 1);
        ++ended_since_shown_[controller];
    } else {
        missed_.add(controller, 1);
        // Newly missed sessions give the summary a fresh set of retries.
        missed_failures_ = 0;
    }
    note_idle(now);
}

void NotificationScheduler::note_idle(Instant now) {
    if (!running_.empty() || !shown_) {
        idle_since_.reset();
    } else if (!idle_since_) {
        idle_since_ = now;
    }
}

std::set<NotificationScheduler::ControllerId> NotificationScheduler::current_controllers() const {
    std::set<ControllerId> controllers;
    for (const auto& [id, session] : running_) controllers.insert(session.controller);
    return controllers;
}

Started NotificationScheduler::current(Instant now) const {
    const std::set<ControllerId> controllers = current_controllers();
    // All password users share the single entry std::nullopt, and `password` counts as 1 in the
    // subtraction below: two devices and two password users give 3 entries, so 3 - 1 = 2 devices.
    const bool password = controllers.contains(std::nullopt);
    return {.audio = std::ranges::any_of(
                running_, [&](const auto& session) { return session.second.sound->is_active(now); }),
            .account_devices = controllers.size() - password,
            .password_channel = password};
}

std::optional<NoticeEvent> NotificationScheduler::next(Instant now, const ScreenLocked& screen_locked) {
    auto notice = running_.empty() ? end_notice(now, screen_locked) : running_notice(now, screen_locked);
    // A summary can also be due while sessions are running, but the other kinds come first.
    return notice ? notice : missed_notice(now, screen_locked);
}

std::optional<NoticeEvent> NotificationScheduler::running_notice(Instant now,
                                                                 const ScreenLocked& screen_locked) {
    idle_since_.reset();
    std::set<ControllerId> controllers = current_controllers();
    const Started notice = current(now);
    // Both sets are sorted the same way, as std::ranges::includes() requires. If A and B were
    // shown and only A is connected, all are notified; a new C changes that.
    const bool all_notified = shown_ && std::ranges::includes(shown_->controllers, controllers);
    if (all_notified && (shown_->sound || !notice.audio)) {
        shown_->controllers = std::move(controllers);
        return std::nullopt;
    }
    // shown_ is still unchanged here, so the notification stays due while the session goes on and
    // the screen is locked.
    if (screen_locked()) return std::nullopt;
    shown_before_ =
        std::exchange(shown_, Shown{std::move(controllers), notice.audio || (shown_ && shown_->sound)});
    ended_since_shown_.clear();
    return notice;
}

std::optional<NoticeEvent> NotificationScheduler::end_notice(Instant now, const ScreenLocked& screen_locked) {
    if (!idle_since_ || now - *idle_since_ < kQuietTime) return std::nullopt;
    idle_since_.reset();
    shown_.reset();
    const EndedSessions ended = std::exchange(ended_, {});
    // If the desktop has refused a start, the connections of the period go into a summary instead
    // of an Ended notification. The same call of next() can already return that summary.
    if (std::exchange(start_failed_, false)) {
        missed_.merge(ended);
        missed_failures_ = 0;
        return std::nullopt;
    }
    if (screen_locked()) return std::nullopt;
    return Ended{ended.connections};
}

std::optional<NoticeEvent> NotificationScheduler::missed_notice(Instant now,
                                                                const ScreenLocked& screen_locked) {
    if (missed_.connections == 0 || (last_summary_at_ && now - *last_summary_at_ < kQuietTime) ||
        screen_locked()) {
        return std::nullopt;
    }
    last_summary_ = std::exchange(missed_, {});
    previous_summary_at_ = std::exchange(last_summary_at_, now);
    return Missed{last_summary_.connections, last_summary_.device_count(), last_summary_.password};
}

bool NotificationScheduler::is_still_valid(const NoticeEvent& notice, Instant now,
                                           const ScreenLocked& screen_locked) const {
    if (screen_locked()) return false;
    if (std::holds_alternative<Ended>(notice)) return running_.empty();
    const auto* started = std::get_if<Started>(&notice);
    return !started || (!running_.empty() && *started == current(now));
}

void NotificationScheduler::reschedule(const NoticeEvent& notice, Instant now) {
    if (std::holds_alternative<Started>(notice)) {
        // Goes back to what was known before the withdrawn notification. Suppose A was shown, then
        // A and B, and one session of each has ended, so ended_ has 2 connections. A was in the
        // earlier notification and stays there; the connection of B moves to missed_, which leaves
        // 1 in each.
        shown_ = shown_before_;
        for (const auto& [controller, count] : std::exchange(ended_since_shown_, {})) {
            // These connections were already announced by an earlier notification.
            if (shown_ && shown_->controllers.contains(controller)) continue;
            // The minimum keeps the unsigned count from wrapping below zero.
            ended_.connections -= std::min(count, ended_.connections);
            missed_.add(controller, count);
            missed_failures_ = 0;
        }
        note_idle(now);
    } else if (std::holds_alternative<Missed>(notice)) {
        missed_.merge(last_summary_);
        // With the earlier time restored, the withdrawn summary doesn't delay its own repetition
        // by 8 seconds.
        last_summary_at_ = previous_summary_at_;
    }
}

bool NotificationScheduler::failed(const NoticeEvent& notice) {
    if (std::holds_alternative<Started>(notice)) start_failed_ = true;
    const auto* summary = std::get_if<Missed>(&notice);
    if (!summary) return true;
    if (missed_failures_ == kRetries) return false;
    ++missed_failures_;
    // The notification carries only a number of devices, not their keys, so the number goes into
    // min_devices. device_count() later takes the larger of it and the size of the set.
    missed_.merge({.connections = summary->connections,
                   .min_devices = summary->account_devices,
                   .devices = {},
                   .password = summary->password_channel});
    // Lets the next call repeat the summary without waiting for 8 seconds.
    last_summary_at_.reset();
    return true;
}

}  // namespace quillomar::host
