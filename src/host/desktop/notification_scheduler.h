#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>

#include "crypto/suite.h"
#include "host/desktop/audio_activity.h"
#include "host/desktop/notice_events.h"

namespace quillomar::host {

/// Decides when to notify the user of the controlled computer about sessions, and of what.
///
/// The first notification starts a period, which ends 8 seconds after the last session. Sessions that end
/// before they have been announced are summarized in a later notification, so nobody can control the computer
/// unnoticed. Not thread-safe.
class NotificationScheduler {
 public:
    using SessionId = std::uint64_t;
    /// Returns true if the screen is locked, so that notifications can't be read. Called only if one is due.
    using ScreenLocked = std::function<bool()>;

    /// The key of a device of the account. std::nullopt stands for all controllers that use a password or
    /// one-time code.
    using ControllerId = std::optional<crypto::Ed25519PublicKey>;

    void start(SessionId session, const ControllerId& controller, std::shared_ptr<const AudioActivity> sound);
    void end(SessionId session, Instant now);

    /// Returns the notification that is due, if any, and treats it as shown. Don't call it again until the
    /// desktop has accepted that notification, or after reschedule() or failed().
    std::optional<NoticeEvent> next(Instant now, const ScreenLocked& screen_locked);
    /// Returns true if the notification is still correct and can be seen.
    bool is_still_valid(const NoticeEvent& notice, Instant now, const ScreenLocked& screen_locked) const;
    /// Call if the notification was never visible. It will be scheduled again.
    void reschedule(const NoticeEvent& notice, Instant now);
    /// Call if the desktop has refused the notification. Returns false if it won't be repeated, so that the
    /// caller can log it.
    bool failed(const NoticeEvent& notice);

    /// Returns true if no notification will be due until another session starts.
    bool idle() const { return running_.empty() && !shown_ && missed_.connections == 0; }

    static constexpr int kRetries = 3;  ///< maximum for a summary

 private:
    struct RunningSession {
        ControllerId controller;
        std::shared_ptr<const AudioActivity> sound;
    };
    struct Shown {
        std::set<ControllerId> controllers;
        bool sound;
    };
    /// Summary of sessions that have ended.
    struct EndedSessions {
        std::uint32_t connections = 0;
        /// minimum total number of devices, for summaries that don't contain the single devices
        std::uint64_t min_devices = 0;
        std::set<crypto::Ed25519PublicKey> devices;
        bool password = false;

        void add(const ControllerId& controller, std::uint32_t count);
        void merge(const EndedSessions& other);
        std::uint64_t device_count() const { return std::max<std::uint64_t>(min_devices, devices.size()); }
    };

    notice_event::Started current(Instant now) const;
    std::set<ControllerId> current_controllers() const;
    std::optional<NoticeEvent> running_notice(Instant now, const ScreenLocked& screen_locked);
    std::optional<NoticeEvent> end_notice(Instant now, const ScreenLocked& screen_locked);
    std::optional<NoticeEvent> missed_notice(Instant now, const ScreenLocked& screen_locked);
    void note_idle(Instant now);

    std::map<SessionId, RunningSession> running_;

    // State of the current period.
    /// content of the last notification, without controllers that have left since
    std::optional<Shown> shown_;
    std::optional<Shown> shown_before_;  ///< previous value of `shown_`, for reschedule()
    std::map<ControllerId, std::uint32_t> ended_since_shown_;
    EndedSessions ended_;
    bool start_failed_ = false;
    std::optional<Instant> idle_since_;

    EndedSessions missed_;
    int missed_failures_ = 0;
    std::optional<Instant> last_summary_at_;
    EndedSessions last_summary_;  ///< content of the last summary, for reschedule()
    std::optional<Instant> previous_summary_at_;
};

}  // namespace quillomar::host
