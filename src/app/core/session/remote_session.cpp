#include "app/core/session/remote_session.h"

#include <QtConcurrent>

#include <fmt/format.h>

#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/logged_name.h"
#include "app/core/session/display_mode.h"
#include "app/core/session/lent_frames.h"
#include "app/shell/video_textures.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

constexpr std::chrono::milliseconds kPollShown{16}, kPollHidden{500};
constexpr std::chrono::seconds kStatistics{1};
constexpr int kBackgroundDimension = 480;

}  // namespace

RemoteSession::RemoteSession(Library& library, Navigator& navigator,
                             TransmitResolutionStore& transmit_resolution, const SessionTab& tab,
                             SessionLink::Reconnect reconnect)
    : LiveSession(tab.session),
      link(library, navigator, *this, std::move(reconnect)),
      input(library, *this),
      clipboard_sync(library, navigator, *this),
      sound(library, *this),
      video_options(library, *this),
      display_resolution(library, *this),
      path(library, *this),
      library_(library),
      label_(tab.label),
      texture_(shell::create_texture([this] {
          QMetaObject::invokeMethod(this, &RemoteSession::frame_available, Qt::QueuedConnection);
      })),
      adaptive_resolution_(transmit_resolution.mode()),
      sampler_([this](const std::string& line) { log_info("video", in_log(line)); },
               [this](const std::string& line) { log_warn("video", in_log(line)); }) {
    poll_timer_.setTimerType(Qt::PreciseTimer);
    poll_timer_.setSingleShot(true);
    background_timer_.setSingleShot(true);
    connect(&poll_timer_, &QTimer::timeout, this, &RemoteSession::session_frame_poll);
    connect(&statistics_timer_, &QTimer::timeout, this, &RemoteSession::sample_statistics);
    connect(&background_timer_, &QTimer::timeout, this, [this] { set_background(true); });
    connect(&transmit_resolution, &TransmitResolutionStore::changed, this,
            [this, &transmit_resolution] { adaptive_resolution_.set_mode(transmit_resolution.mode()); });
    connect(&adaptive_resolution_, &AdaptiveResolution::changed, this, [this] {
        video_options.set_max_dimension(max_dimension());
        Q_EMIT changed();
    });
    connect(&link, &SessionLink::changed, this, &RemoteSession::changed);
    connect(&link, &SessionLink::reconnect_failed, this, &RemoteSession::restart_session_timers);
    connect(&video_options, &SessionVideoOptions::changed, this, &RemoteSession::changed);
    connect(&video_options, &SessionVideoOptions::refused, this, &RemoteSession::show_refused_options);
    connect(&display_resolution, &DisplayResolutionRequestTracker::changed, this, &RemoteSession::changed);
    connect(&display_resolution, &DisplayResolutionRequestTracker::requested, this,
            [this] { video_options.apply_video_options(true); });
    video_options.set_max_dimension(max_dimension());
    attach_display_texture();
    restart_session_timers();
}

RemoteSession::~RemoteSession() { shell::dispose_texture(texture_); }

std::string RemoteSession::in_log(std::string_view line) const {
    return fmt::format("{} active={} {}", label_.toStdString(), shown_, line);
}

bool RemoteSession::has_expected_size(QSize picture) const {
    return picture == frame_size() && !size_guard_.must_hold_back(picture, base::monotonic_now());
}

QRect RemoteSession::remote_rect() const {
    if (!frame_) return {};
    const auto& shown = frame_->display_rect;
    if (!shown || shown->width <= 0 || shown->height <= 0) return {QPoint(), frame_size()};
    return {shown->x, shown->y, shown->width, shown->height};
}

void RemoteSession::set_view_mode(RemoteViewMode mode) {
    view_mode_ = mode;
    Q_EMIT changed();
}

int RemoteSession::max_dimension() const {
    return background_ ? kBackgroundDimension : adaptive_resolution_.max_dimension();
}

void RemoteSession::set_background(bool background) {
    background_ = background;
    video_options.set_max_dimension(max_dimension());
}

void RemoteSession::show_refused_options(const QString& why) {
    const SessionLinkState state = link.state();
    const bool is_connected = state != SessionLinkState::Reconnecting && state != SessionLinkState::Lost;
    if (shown_ && is_connected) link.set_fault(SessionFault::VideoOptions, why);
}

// Visibility

void RemoteSession::set_shown(bool shown) {
    if (shown == shown_) return;
    shown_ = shown;
    library_.ask<call::session_set_visible>(session_, shown);
    restart_session_timers();
    if (!shown) return;
    set_background(false);
    link.on_shown();
}

void RemoteSession::restart_session_timers() {
    statistics_timer_.stop();
    background_timer_.stop();
    poll_timer_.stop();
    clipboard_sync.watch(shown_ && !link.is_lost() && !ending_);
    if (ending_) return;
    if (!link.is_lost()) poll_timer_.start(shown_ ? kPollShown : kPollHidden);
    if (shown_) {
        statistics_timer_.start(kStatistics);
    } else {
        background_timer_.start(background_delay);
    }
}

void RemoteSession::set_session(std::int64_t session) {
    if (session == session_) return;
    session_ = session;
    polling_ = false;
    size_guard_ = {};
    last_resolutions_ = 0;
    Q_EMIT renewed();
    attach_display_texture();
    if (!shown_) library_.ask<call::session_set_visible>(session_, false);
    restart_session_timers();
    Q_EMIT changed();
}

void RemoteSession::end() {
    if (std::exchange(ending_, true)) return;
    restart_session_timers();
    Q_EMIT changed();
}

// Video frames

QFuture<void> RemoteSession::attach_display_texture() {
    const std::int64_t session = session_;
    const auto answer = co_await library_.ask<call::session_attach_display_texture>(session, texture_);
    if (session != session_) co_return;
    if (!answer) {
        display_path_.error = "texture refused: " + answer.error();
    } else if (!answer->attached) {
        display_path_.error = "texture refused: " + QString::fromStdString(answer->error_text);
    }
}

QFuture<void> RemoteSession::session_frame_poll() {
    if (polling_ || ending_ || link.is_lost() || link.is_reconnecting()) co_return;
    polling_ = true;
    const std::int64_t session = session_;
    const Instant started_at = base::monotonic_now();
    const auto updates = co_await library_.ask<call::session_receive_video_frame>(session);
    if (session != session_) co_return;  // the new session is already being polled
    polling_ = false;
    if (ending_) co_return;
    link.on_polled(base::monotonic_now() - started_at, updates.frame.has_value());
    apply_updates(updates);
    if (link.is_lost() || ending_) co_return;
    // The library has already waited. After a frame, poll again immediately, so that none of several frames
    // in quick succession is replaced.
    const bool immediately = shown_ && (updates.frame || base::monotonic_now() - started_at >= kPollShown);
    poll_timer_.start(immediately ? 0ms : shown_ ? kPollShown : kPollHidden);
}

void RemoteSession::apply_updates(const bridge::VideoFrameResult& updates) {
    if (updates.link_lost) return lose_link(*updates.link_lost);
    if (updates.error && updates.error->code == "invalid_session")
        return lose_link({.code = updates.error->code, .message = updates.error->message});
    if (const auto& change = updates.display_changed)
        size_guard_.expect_display_size({change->width, change->height}, base::monotonic_now());
    if (updates.supported_resolutions) apply_supported_resolutions(*updates.supported_resolutions);
    if (updates.clipboard_text && shown_) clipboard_sync.apply_remote_clipboard_text(*updates.clipboard_text);
    if (updates.frame) handle_frame(*updates.frame);
    if (!updates.error) return;
    if (updates.error->code == "clipboard_too_large") return clipboard_sync.show_remote_text_too_large();
    link.set_fault(SessionFault::Frame, QString::fromStdString(updates.error->message));
}

void RemoteSession::lose_link(const bridge::SessionLinkLost& why) {
    poll_timer_.stop();
    link.on_connection_lost(why);
}

void RemoteSession::handle_frame(const bridge::VideoFrame& frame) {
    const QSize size(frame.width, frame.height);
    const bool is_first = !frame_;
    if (!size_guard_.accept_frame_size(size, is_first, base::monotonic_now())) return;
    const auto rect_before = remote_rect();
    const QSize size_before = frame_size();
    frame_ = frame;
    choose_display_path(frame);
    input.set_remote_rect(remote_rect(), size);
    link.on_frame_shown();
    if (size != size_before || remote_rect() != rect_before) Q_EMIT changed();
    if (is_first) Q_EMIT first_frame_available();
}

void RemoteSession::choose_display_path(const bridge::VideoFrame& frame) {
    if (frame.display_path == bridge::DisplayPathDto::Texture) {
        display_path_ = {.kind = DisplayPathKind::Texture, .texture_present_us = frame.route_us};
        return;
    }
    display_path_.kind = DisplayPathKind::SharedBuffer;
    if (!frame.route_note.empty()) display_path_.error = QString::fromStdString(frame.route_note);
    if (frame.slot_frame_id == 0) return;
    lent_frame_pending_ = true;
    if (!pumping_) pump_lent_frames();
}

/// Frames that arrive while another one is being copied require only a single further copy.
QFuture<void> RemoteSession::pump_lent_frames() {
    pumping_ = true;
    const FrameLending lending = library_.frame_lending();
    if (!lending.acquire && display_path_.error.isEmpty())
        display_path_.error = "shared buffer accessors missing";
    while (lending.acquire && std::exchange(lent_frame_pending_, false)) {
        const Instant started_at = base::monotonic_now();
        const auto copying = QtConcurrent::run(copy_lent_frame, lending, session_);
        const auto copy = co_await copying;
        if (!copy.bgra) continue;
        zq_vtex_present(texture_, &copy);
        display_path_.last_copy_us = (base::monotonic_now() - started_at) / 1us;
    }
    pumping_ = false;
}

void RemoteSession::apply_supported_resolutions(const bridge::SupportedResolutions& report) {
    if (!accept_supported_resolutions(report, last_resolutions_)) return;
    display_resolution.handle_report(report);
    const int longer = std::max(report.current_pixel_width, report.current_pixel_height);
    adaptive_resolution_.set_host_pixel_limit(longer >= 1 ? std::optional(longer) : std::nullopt);
    Q_EMIT changed();
}

QFuture<void> RemoteSession::sample_statistics() {
    const std::int64_t session = session_;
    const auto stats = co_await library_.ask<call::session_stats>(session);
    if (!stats || session != session_) co_return;
    rates_ = sampler_.sample_frame_statistics(*stats, base::monotonic_now(), logged_name(display_path_.kind));
    statistics_ = *stats;
    if (shown_) Q_EMIT changed();
}

}  // namespace quillomar::app
