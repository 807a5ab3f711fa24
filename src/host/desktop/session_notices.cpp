#include "host/desktop/session_notices.h"

#include <fmt/format.h>

#include <csignal>

#include "platform/languages.h"

namespace quillomar::host {
namespace {

constexpr Duration kCheckInterval = 1s;  ///< interval for checking the screen lock, the sound and the clock

}  // namespace

SessionNotices::SessionNotices(NoticeDesktop desktop) : desktop_(std::move(desktop)) {
    changes_->set_waker(waker_);
    auto thread =
        base::Thread::start("quillomar-session-notice", [this](const std::stop_token& stop) { run(stop); });
    if (thread) {
        thread_ = *std::move(thread);
    } else {
        fmt::print(stderr, "[notice] could not start the notifier thread: {}; no session notices\n",
                   thread.error().message());
        changes_->close();
    }
}

std::shared_ptr<AudioActivity> SessionNotices::announce_session(
    const NotificationScheduler::ControllerId& controller) {
    struct Announcement {
        std::shared_ptr<base::Channel<Change>> changes;
        NotificationScheduler::SessionId session;
        std::shared_ptr<AudioActivity> sound = std::make_shared<AudioActivity>();
        ~Announcement() { changes->try_send({.session = session, .controller = {}, .sound = nullptr}); }
    };
    const auto announcement = std::make_shared<Announcement>(changes_, ++last_session_);
    changes_->try_send({announcement->session, controller, announcement->sound});
    return {announcement, announcement->sound.get()};
}

void SessionNotices::run(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        const Instant now = base::monotonic_now();
        waker_->clear();
        idle_ = false;
        while (auto change = changes_->try_recv()) {
            if (change->sound) {
                scheduler_.start(change->session, change->controller, std::move(change->sound));
            } else {
                scheduler_.end(change->session, now);
            }
        }
        step(now);
        const bool idle = !posted_ && scheduler_.idle();
        idle_ = idle;
        const auto deadline = idle ? std::nullopt : std::optional(now + kCheckInterval);
        (void)base::wait_for_input({waker_->fd(), posted_ ? posted_->helper.descriptor() : -1}, deadline,
                                   stop);
    }
}

void SessionNotices::step(Instant now) {
    if (posted_) {
        const NoticeEvent notice = posted_->notice;
        if (const auto status = posted_->helper.exited()) {
            fmt::print(stderr, "[notice] {}: helper exited {}: {}\n", base::debug(notice), status->text(),
                       notice_answer(posted_->helper));
            if (!status->success()) give_up(notice);
        } else if (scheduler_.is_still_valid(notice, now, desktop_.screen_locked)) {
            return;
        } else {
            posted_->helper.signal(SIGKILL);
            posted_->helper.wait();
            fmt::print(stderr, "[notice] withdrew {}: no longer true\n", base::debug(notice));
            scheduler_.reschedule(notice, now);
        }
        posted_.reset();
    }
    while (!posted_) {
        const auto notice = scheduler_.next(now, desktop_.screen_locked);
        if (!notice) return;
        post(*notice, now);
    }
}

void SessionNotices::post(const NoticeEvent& notice, Instant now) {
    auto helper =
        desktop_.post(notice_texts(notice, platform::supported_language(platform::preferred_language())));
    if (helper) {
        posted_.emplace(notice, *std::move(helper));
        return;
    }
    fmt::print(stderr, "[notice] could not show {}: {}\n", base::debug(notice), helper.error());
    if (scheduler_.is_still_valid(notice, now, desktop_.screen_locked)) {
        fmt::print(stderr, "[notice] balloon failed: no fallback on macOS\n");
    }
    give_up(notice);
}

void SessionNotices::give_up(const NoticeEvent& notice) {
    if (scheduler_.failed(notice)) return;
    fmt::print(
        stderr,
        "[notice] summary of {} connection(s) could not be delivered after {} retries; only in this log\n",
        std::get<notice_event::Missed>(notice).connections, NotificationScheduler::kRetries);
}

}  // namespace quillomar::host
