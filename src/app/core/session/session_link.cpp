#include "app/core/session/session_link.h"

#include <fmt/format.h>

#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/logged_name.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

constexpr Duration kStall = 6s;

constexpr Text kBudgetSpent{
    u"Disconnected. Reconnected automatically 3 times in 5 min, so automatic reconnect is paused.",
    u"已断开。5 分钟内已自动重新连接 3 次，因此已暂停自动重连。",
    u"已中斷連線。5 分鐘內已自動重新連線 3 次，因此已暫停自動重新連線。"};

}  // namespace

SessionLink::SessionLink(Library& library, Navigator& navigator, const LiveSession& session,
                         Reconnect reconnect)
    : library_(library), navigator_(navigator), session_(session), reconnect_(std::move(reconnect)) {
    resume_check_timer_.setSingleShot(true);
    connect(&resume_check_timer_, &QTimer::timeout, this, &SessionLink::check_whether_frozen);
    connect(&session, &LiveSession::renewed, this, &SessionLink::reset);
    // Users who return after a while must not find a frozen picture.
    connect(&session, &LiveSession::user_returned, this, [this](Duration absence) {
        if (absence < timeouts.long_absence) return;
        frames_at_resume_ = frames_;
        resume_check_timer_.start(timeouts.resume_check);
    });
}

/// Keeps the state until the new session has received a video frame.
void SessionLink::reset() {
    reconnecting_ = lost_ = stall_logged_ = false;
    failure_.reset();
    last_frame_time_.reset();
}

LocalizedText SessionLink::status_text() const {
    if (failure_) return failure_->text;
    if (fault_) return fault_text(fault_->kind, fault_->detail);
    if (is_reconnect_paused()) return kBudgetSpent;
    return link_state_text(state_);
}

bool SessionLink::is_reconnect_paused() const {
    const bool is_down = state_ == SessionLinkState::Lost || state_ == SessionLinkState::Fault;
    return reconnect_budget_spent_ && is_down;
}

/// Changes the state and clears earlier errors.
void SessionLink::set_state(SessionLinkState state) {
    state_ = state;
    fault_.reset();
    reconnect_budget_spent_ = false;
    Q_EMIT changed();
}

void SessionLink::set_fault(SessionFault fault, const QString& detail) {
    const Fault now{fault, detail};
    if (fault_ == now) return;  // reported by each poll until it is resolved
    state_ = SessionLinkState::Fault;
    fault_ = now;
    Q_EMIT changed();
}

void SessionLink::on_connection_lost(const bridge::SessionLinkLost& why) {
    if (std::exchange(lost_, true)) return;
    log_warn("session",
             fmt::format("link lost: reason={} silence={}ms detail={} active={} frames={}", why.code,
                         why.downlink_idle_ms, why.message, session_.is_shown(), frames_));
    if (why.code == "remote_control_off") {
        Q_EMIT remote_control_turned_off();
        return;
    }
    failure_ = classify_host_screen_failure(why);
    if (!failure_ && session_.is_shown()) {
        start_automatic_reconnect();
        return;
    }
    set_state(SessionLinkState::Lost);
    if (failure_ && session_.is_shown()) navigator_.show_error(failure_->text, failure_->details);
}

void SessionLink::on_shown() {
    if (failure_) return navigator_.show_error(failure_->text, failure_->details);
    if (lost_) start_automatic_reconnect();
}

QFuture<void> SessionLink::start_automatic_reconnect() {
    if (reconnecting_ || session_.is_ending()) co_return;
    reconnecting_ = true;
    set_state(SessionLinkState::Reconnecting);
    const std::int64_t before = session_.session();
    const bool allowed = co_await reconnect_();
    if (session_.session() != before || session_.is_ending()) co_return;
    if (!allowed) log_warn("session", "automatic reconnect paused: reconnect budget used up (3 per 5 min)");
    reconnecting_ = false;
    Q_EMIT reconnect_failed();
    set_state(lost_ ? SessionLinkState::Lost : SessionLinkState::Fault);
    reconnect_budget_spent_ = !allowed;
    Q_EMIT changed();
}

/// Reconnects if the host has been silent for too long. Missing video frames aren't a sign of a lost
/// connection, because none are sent while nothing moves on the remote screen.
QFuture<void> SessionLink::check_whether_frozen() {
    const auto is_in_doubt = [this] {
        return !session_.is_ending() && !lost_ && !reconnecting_ && frames_ == frames_at_resume_;
    };
    if (!is_in_doubt()) co_return;
    const std::int64_t session = session_.session();
    const auto stats = co_await library_.ask<call::session_stats>(session);
    if (session != session_.session() || !is_in_doubt()) co_return;
    const bool is_responding =
        stats && stats->last_heard_ms && *stats->last_heard_ms < timeouts.resume_check.count();
    if (!is_responding) start_automatic_reconnect();
}

void SessionLink::on_frame_shown() {
    ++frames_;
    if (fault_ || state_ != SessionLinkState::Connected) set_state(SessionLinkState::Connected);
}

void SessionLink::on_polled(Duration took, bool frame_received) {
    const Instant now = base::monotonic_now();
    if (frame_received) {
        last_frame_time_ = now;
        stall_logged_ = false;
        return;
    }
    if (!last_frame_time_ || stall_logged_ || now - *last_frame_time_ < kStall) return;
    stall_logged_ = true;
    const std::string fault = fault_ ? "SessionFault." + logged_name(fault_->kind) : "null";
    log_warn("session", fmt::format("video stalled: no frame for {}ms; last poll returned in {}ms; "
                                    "link=SessionLinkState.{} fault={} active={} frames={}",
                                    (now - *last_frame_time_) / 1ms, took / 1ms, logged_name(state_), fault,
                                    session_.is_shown(), frames_));
}

}  // namespace quillomar::app
