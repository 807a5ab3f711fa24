#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>

#include "crypto/suite.h"
#include "host/desktop/notice_events.h"
#include "host/desktop/sound_stamp.h"

namespace quillomar::host {

/// Decides what whoever sits at the computer is told of the sessions, and when.
///
/// A period runs from the first notice to 8 seconds after the last session's end. Whoever came and went
/// before a notice told of them is summed up afterwards, so nobody controls the computer unnoticed.
class NoticePlan {
 public:
    using SessionId = std::uint64_t;
    /// Whether nobody could read a notice now. Asked only when there is one.
    using ScreenLocked = std::function<bool()>;

    /// A device of the account; all who came with a password or a one-time code are one.
    using Who = std::optional<crypto::Ed25519PublicKey>;

    void start(SessionId session, const Who& who, std::shared_ptr<const SoundStamp> sound);
    void end(SessionId session, Instant now);

    /// The notice that is due, if any; the plan counts it as shown. Ask for the next one only when the
    /// desktop has taken it, or after undo() or failed().
    std::optional<NoticeEvent> next(Instant now, const ScreenLocked& screen_locked);
    /// Whether a notice still says what is so, and can be seen.
    bool holds(const NoticeEvent& notice, Instant now, const ScreenLocked& screen_locked) const;
    /// Nobody has seen the notice, and it will be decided anew.
    void undo(const NoticeEvent& notice, Instant now);
    /// The desktop refuses the notice. False when the plan gives it up, and only the log can tell.
    bool failed(const NoticeEvent& notice);

    /// Nothing will be due before another session starts.
    bool idle() const { return live_.empty() && !shown_ && missed_.connections == 0; }

    static constexpr int kRetries = 3;  ///< of a summary

 private:
    struct Live {
        Who who;
        std::shared_ptr<const SoundStamp> sound;
    };
    struct Shown {
        std::set<Who> who;
        bool sound;
    };
    /// Sessions that have ended.
    struct Tally {
        std::uint32_t connections = 0;
        std::uint64_t more_devices = 0;  ///< in all, where they aren't known one by one
        std::set<crypto::Ed25519PublicKey> devices;
        bool password = false;

        void add(const Who& who, std::uint32_t count);
        void merge(const Tally& other);
        std::uint64_t device_count() const { return std::max<std::uint64_t>(more_devices, devices.size()); }
    };

    notice_event::Started current(Instant now) const;
    std::set<Who> present() const;
    std::optional<NoticeEvent> about_sessions(Instant now, const ScreenLocked& screen_locked);
    std::optional<NoticeEvent> about_end(Instant now, const ScreenLocked& screen_locked);
    std::optional<NoticeEvent> about_missed(Instant now, const ScreenLocked& screen_locked);
    void note_idle(Instant now);

    std::map<SessionId, Live> live_;

    // The period.
    std::optional<Shown> shown_;         ///< what the last notice told of, without those who have left
    std::optional<Shown> shown_before_;  ///< for undo()
    std::map<Who, std::uint32_t> ended_since_shown_;
    Tally ended_;
    bool start_failed_ = false;
    std::optional<Instant> idle_since_;

    Tally missed_;
    int missed_failures_ = 0;
    std::optional<Instant> missed_told_at_;
    Tally missed_told_;  ///< for undo()
    std::optional<Instant> missed_told_before_;
};

}  // namespace quillomar::host
