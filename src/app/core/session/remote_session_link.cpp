#include <fmt/format.h>

#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/logged_name.h"
#include "app/core/session/remote_session.h"
#include "client/bridge/calls.h"

/// What a session does about a link that is lost, or may be.
namespace quillomar::app {
namespace {

constexpr Duration kStall = 6s;

constexpr Text kBudgetSpent{
    u"Disconnected. Reconnected automatically 3 times in 5 min, so automatic reconnect is paused. Close this session and connect again.",
    u"已断开。5 分钟内已自动重新连接 3 次，因此已暂停自动重连。请关闭此会话后重新连接。",
    u"已中斷連線。5 分鐘內已自動重新連線 3 次，因此已暫停自動重新連線。請關閉此工作階段後再重新連線。"};

}  // namespace

Words RemoteSession::session_status_text() const {
    if (failure_) return failure_->text;
    if (fault_) return fault_text(fault_->kind, fault_->detail);
    const bool is_down = link_state_ == SessionLinkState::Lost || link_state_ == SessionLinkState::Fault;
    if (reconnect_budget_spent_ && is_down) return kBudgetSpent;
    return link_state_text(link_state_);
}

/// Whatever was wrong before is over.
void RemoteSession::set_link_state(SessionLinkState state) {
    link_state_ = state;
    fault_.reset();
    reconnect_budget_spent_ = false;
    Q_EMIT changed();
}

void RemoteSession::set_session_fault(SessionFault fault, const QString& detail) {
    const Fault now{fault, detail};
    if (fault_ == now) return;  // it is told with each poll
    link_state_ = SessionLinkState::Fault;
    fault_ = now;
    Q_EMIT changed();
}

void RemoteSession::handle_link_lost(const bridge::SessionLinkLost& lost) {
    if (std::exchange(link_lost_, true)) return;
    poll_timer_.stop();
    log_warn("session", fmt::format("link lost: reason={} silence={}ms detail={} active={} frames={}",
                                    lost.code, lost.downlink_idle_ms, lost.message, shown_, frame_count_));
    failure_ = classify_host_screen_failure(lost);
    if (!failure_ && shown_) {
        start_automatic_reconnect();
        return;
    }
    set_link_state(SessionLinkState::Lost);
    if (failure_ && shown_) stage_.tell_failure(failure_->text, failure_->details);
}

QFuture<void> RemoteSession::start_automatic_reconnect() {
    if (reconnecting_ || ending_) co_return;
    reconnecting_ = true;
    set_link_state(SessionLinkState::Reconnecting);
    const std::int64_t before = session_;
    const bool allowed = co_await reconnect_();
    if (session_ != before || ending_) co_return;
    if (!allowed) log_warn("session", "automatic reconnect paused: reconnect budget used up (3 per 5 min)");
    reconnecting_ = false;
    restart_session_timers();
    set_link_state(link_lost_ ? SessionLinkState::Lost : SessionLinkState::Fault);
    reconnect_budget_spent_ = !allowed;
    Q_EMIT changed();
}

// Who comes back after a while mustn't find a frozen picture

void RemoteSession::set_away(bool away) {
    const Instant now = base::monotonic_now();
    if (away) {
        if (!away_since_) away_since_ = now;
        return;
    }
    const Duration absence = now - std::exchange(away_since_, std::nullopt).value_or(now);
    if (!shown_ || ending_) return;
    Q_EMIT came_back();
    if (absence < patience.long_absence) return;
    frames_at_resume_ = frame_count_;
    resume_check_timer_.start(patience.resume_check);
}

/// A remote screen on which nothing moves sends no pictures, but the host is heard all the same.
QFuture<void> RemoteSession::check_whether_frozen() {
    const auto is_in_doubt = [this] {
        return !ending_ && !link_lost_ && !reconnecting_ && frame_count_ == frames_at_resume_;
    };
    if (!is_in_doubt()) co_return;
    const std::int64_t session = session_;
    const auto stats = co_await library_.ask<call::session_stats>(session);
    if (session != session_ || !is_in_doubt()) co_return;
    const bool is_heard =
        stats && stats->last_heard_ms && *stats->last_heard_ms < patience.resume_check.count();
    if (!is_heard) start_automatic_reconnect();
}

void RemoteSession::log_video_stall(Duration poll_took, bool frame_came) {
    const Instant now = base::monotonic_now();
    if (frame_came) {
        last_frame_time_ = now;
        stall_logged_ = false;
        return;
    }
    if (!last_frame_time_ || stall_logged_ || now - *last_frame_time_ < kStall) return;
    stall_logged_ = true;
    const std::string fault = fault_ ? "SessionFault." + logged_name(fault_->kind) : "null";
    log_warn(
        "session",
        fmt::format("video stalled: no frame for {}ms; last poll returned in {}ms; link=SessionLinkState.{} "
                    "fault={} active={} frames={}",
                    (now - *last_frame_time_) / 1ms, poll_took / 1ms, logged_name(link_state_), fault, shown_,
                    frame_count_));
}

}  // namespace quillomar::app
