/*
 * Turns the starts and ends of sessions into notices, at most one per call of next(). The end of a
 * session is counted in ended_ if the last notice covered its controller, otherwise in missed_.
 * next() first looks at the live sessions or, when there are none, at the end of the period, and
 * then at missed_. It changes the state as if the notice had been seen; undo() takes this back for
 * starts and summaries, using the values saved in shown_before_ and missed_told_.
 */
#include "host/desktop/notice_plan.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace quillomar::host {
namespace {

using namespace notice_event;

/// time without sessions that ends a period; also the minimum interval of summaries
constexpr Duration kQuietTime = 8s;
// Limits the memory that a Tally takes for device keys. Further devices still count as
// connections, but no longer raise device_count().
constexpr std::size_t kMostDevices = 256;

std::uint32_t saturating_sum(std::uint32_t a, std::uint32_t b) {
    return b > std::numeric_limits<std::uint32_t>::max() - a ? std::numeric_limits<std::uint32_t>::max()
                                                             : a + b;
}

}  // namespace

void NoticePlan::Tally::add(const Who& who, std::uint32_t count) {
    connections = saturating_sum(connections, count);
    if (!who) {
        password = true;
    } else if (devices.size() < kMostDevices) {
        devices.insert(*who);
    }
}

void NoticePlan::Tally::merge(const Tally& other) {
    connections = saturating_sum(connections, other.connections);
    // Both counts may stand for the same devices, so the larger one is taken: 3 and 2 give 3, not
    // 5.
    more_devices = std::max(more_devices, other.more_devices);
    for (const auto& device : other.devices) {
        if (devices.size() < kMostDevices) devices.insert(device);
    }
    password |= other.password;
}

void NoticePlan::start(SessionId session, const Who& who, std::shared_ptr<const SoundStamp> sound) {
    live_[session] = {who, std::move(sound)};
}

void NoticePlan::end(SessionId session, Instant now) {
    // An unknown or already ended session gives an empty node and changes nothing. Otherwise the
    // node owns the entry, so `who` stays valid after the removal.
    const auto ended = live_.extract(session);
    if (!ended) return;
    const Who& who = ended.mapped().who;
    if (shown_ && shown_->who.contains(who)) {
        ended_.add(who, 1);
        ++ended_since_shown_[who];
    } else {
        missed_.add(who, 1);
        missed_failures_ = 0;
    }
    note_idle(now);
}

// Quiet time is measured only while a notice counts as shown and no session is live. A time that
// is already set stays, so repeated calls don't prolong the period.
void NoticePlan::note_idle(Instant now) {
    if (!live_.empty() || !shown_) {
        idle_since_.reset();
    } else if (!idle_since_) {
        idle_since_ = now;
    }
}

std::set<NoticePlan::Who> NoticePlan::present() const {
    std::set<Who> who;
    for (const auto& [id, session] : live_) who.insert(session.who);
    return who;
}

Started NoticePlan::current(Instant now) const {
    const std::set<Who> who = present();
    const bool password = who.contains(std::nullopt);
    return {.audio = std::ranges::any_of(
                live_, [&](const auto& session) { return session.second.sound->sounds(now); }),
            .account_devices = who.size() - password,
            .password_channel = password};
}

std::optional<NoticeEvent> NoticePlan::next(Instant now, const ScreenLocked& screen_locked) {
    auto notice = live_.empty() ? about_end(now, screen_locked) : about_sessions(now, screen_locked);
    return notice ? notice : about_missed(now, screen_locked);
}

std::optional<NoticeEvent> NoticePlan::about_sessions(Instant now, const ScreenLocked& screen_locked) {
    idle_since_.reset();
    std::set<Who> who = present();
    const Started notice = current(now);
    const bool all_told = shown_ && std::ranges::includes(shown_->who, who);
    // No notice is due if it would add neither a controller nor sound. Storing the smaller set
    // forgets those who have left, so they are announced again if they return.
    if (all_told && (shown_->sound || !notice.audio)) {
        shown_->who = std::move(who);
        return std::nullopt;
    }
    if (screen_locked()) return std::nullopt;
    // The new value is built before the exchange, so it still reads the old `sound`. The flag is
    // carried over to later notices, so that a pause in the sound doesn't cause another one.
    shown_before_ = std::exchange(shown_, Shown{std::move(who), notice.audio || (shown_ && shown_->sound)});
    ended_since_shown_.clear();
    return notice;
}

std::optional<NoticeEvent> NoticePlan::about_end(Instant now, const ScreenLocked& screen_locked) {
    if (!idle_since_ || now - *idle_since_ < kQuietTime) return std::nullopt;
    idle_since_.reset();
    // The period is closed before the lock is checked, so an end that falls into a screen lock is
    // dropped rather than announced late.
    shown_.reset();
    const Tally ended = std::exchange(ended_, {});
    if (std::exchange(start_failed_, false)) {
        missed_.merge(ended);
        missed_failures_ = 0;
        return std::nullopt;
    }
    if (screen_locked()) return std::nullopt;
    return Ended{ended.connections};
}

std::optional<NoticeEvent> NoticePlan::about_missed(Instant now, const ScreenLocked& screen_locked) {
    if (missed_.connections == 0 || (missed_told_at_ && now - *missed_told_at_ < kQuietTime) ||
        screen_locked()) {
        return std::nullopt;
    }
    missed_told_ = std::exchange(missed_, {});
    missed_told_before_ = std::exchange(missed_told_at_, now);
    return Missed{missed_told_.connections, missed_told_.device_count(), missed_told_.password};
}

bool NoticePlan::holds(const NoticeEvent& notice, Instant now, const ScreenLocked& screen_locked) const {
    if (screen_locked()) return false;
    if (std::holds_alternative<Ended>(notice)) return live_.empty();
    const auto* started = std::get_if<Started>(&notice);
    // A change in sound, device count or password channel makes a Started notice outdated. A
    // Missed notice stays correct, since its sessions are already over.
    return !started || (!live_.empty() && *started == current(now));
}

void NoticePlan::undo(const NoticeEvent& notice, Instant now) {
    if (std::holds_alternative<Started>(notice)) {
        shown_ = shown_before_;
        for (const auto& [who, count] : std::exchange(ended_since_shown_, {})) {
            // These connections were already announced by an earlier notification.
            if (shown_ && shown_->who.contains(who)) continue;
            ended_.connections -= std::min(count, ended_.connections);
            missed_.add(who, count);
            missed_failures_ = 0;
        }
        note_idle(now);
    } else if (std::holds_alternative<Missed>(notice)) {
        missed_.merge(missed_told_);
        missed_told_at_ = missed_told_before_;
    }
}

bool NoticePlan::failed(const NoticeEvent& notice) {
    if (std::holds_alternative<Started>(notice)) start_failed_ = true;
    const auto* summary = std::get_if<Missed>(&notice);
    if (!summary) return true;
    // The first three refusals put the summary back into missed_; the fourth gives it up, unless
    // newly missed sessions have reset the counter.
    if (missed_failures_ == kRetries) return false;
    ++missed_failures_;
    missed_.merge({.connections = summary->connections,
                   .more_devices = summary->account_devices,
                   .devices = {},
                   .password = summary->password_channel});
    missed_told_at_.reset();
    return true;
}

}  // namespace quillomar::host
