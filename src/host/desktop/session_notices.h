#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "base/channel.h"
#include "base/thread.h"
#include "host/desktop/notice_helper.h"
#include "host/desktop/notification_scheduler.h"
#include "platform/screen_lock.h"

namespace quillomar::host {

/// The functions of the desktop that notifications need. Tests replace them.
struct NoticeDesktop {
    std::function<std::expected<base::ChildProcess, std::string>(const NoticeTexts&)> post =
        spawn_notice_helper;
    std::function<bool()> screen_locked = [] { return platform::screen_locked().value_or(false); };
};

/// Notifies the user of this computer about who controls it. There is one instance per process, with its own
/// thread. Errors are only logged and don't affect sessions.
class SessionNotices {
 public:
    explicit SessionNotices(NoticeDesktop desktop = {});

    /// The session is treated as running until the returned object is destroyed. The session must record
    /// there when it sends sound.
    std::shared_ptr<AudioActivity> announce_session(const NotificationScheduler::ControllerId& controller);
    /// Returns true if no session is running and no notification is due. While the screen is locked,
    /// notifications remain due. Thread-safe.
    // `changes_` is checked first, because the thread removes changes only after it has reset `idle_`.
    bool idle() const { return changes_->size() == 0 && idle_; }

 private:
    struct Change {
        NotificationScheduler::SessionId session;
        NotificationScheduler::ControllerId controller;
        std::shared_ptr<const AudioActivity> sound;  ///< nullptr if the session has ended
    };
    struct Posted {
        NoticeEvent notice;
        base::ChildProcess helper;
    };

    void run(const std::stop_token& stop);
    void step(Instant now);
    void post(const NoticeEvent& notice, Instant now);
    void give_up(const NoticeEvent& notice);

    const NoticeDesktop desktop_;
    const std::shared_ptr<base::Channel<Change>> changes_ = std::make_shared<base::Channel<Change>>();
    const std::shared_ptr<const base::Waker> waker_ = std::make_shared<const base::Waker>();
    std::atomic<NotificationScheduler::SessionId> last_session_ = 0;
    std::atomic<bool> idle_ = true;  ///< true if idle after all changes that the thread has received

    // Used only by the thread.
    NotificationScheduler scheduler_;
    std::optional<Posted> posted_;
    base::Thread thread_;
};

}  // namespace quillomar::host
