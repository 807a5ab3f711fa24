#include "app/ui/session/remote_session_view.h"

#include <QEvent>

#include "app/core/common/common_texts.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/window_class.h"
#include "app/ui/files/file_panel.h"
#include "app/ui/session/diagnostics_overlay.h"
#include "app/ui/session/problem_report.h"
#include "app/ui/session/remote_input_capture.h"
#include "app/ui/session/remote_video_view.h"
#include "app/ui/session/remote_view_controls.h"
#include "app/ui/session/session_switcher.h"
#include "app/ui/session/session_toolbar.h"
#include "app/ui/session/stream_settings_panel.h"

namespace quillomar::app {

RemoteSessionView::RemoteSessionView(App& app, std::int64_t tab)
    : app_(app),
      tab_(tab),
      session_(app.remote_sessions.of(tab)),
      video_(new RemoteVideoView(session_)),
      toolbar_(new SessionToolbar(session_)),
      switcher_(new SessionSwitcher(app.sessions)) {
    setObjectName(QString("session-view-%1").arg(tab));
    auto* const strip = new SessionLinkStrip(session_);
    auto* const input = new RemoteInputCapture(video_, session_);
    input->track_pointer_over(strip);
    setLayout(column({stretched(video_), strip}));
    settings_ = new StreamSettingsPanel(app, session_);
    controls_ = new RemoteViewControls(this, toolbar_, settings_, switcher_);
    diagnostics_ = new DiagnosticsOverlay(video_, session_);
    connect_again_ = new MacButton("session-connect-again", kConnectAgain, MacButtonVariant::Accent);
    connect_again_->setParent(this);
    connect_again_->hide();
    video_->installEventFilter(this);
    // After a click in the toolbar, keys are still sent to the remote computer.
    setFocusPolicy(Qt::ClickFocus);
    setFocusProxy(video_);

    connect(input, &RemoteInputCapture::toolbar_requested, controls_, &RemoteViewControls::focus_toolbar);
    connect(controls_, &RemoteViewControls::left, this, [this] {
        if (panel_ == Panel::StreamSettings) toggle(Panel::StreamSettings);
    });
    connect(settings_, &StreamSettingsPanel::hide_pressed, this, [this] { toggle(Panel::StreamSettings); });
    connect(toolbar_, &SessionToolbar::settings_pressed, this, [this] { toggle(Panel::StreamSettings); });
    connect(toolbar_, &SessionToolbar::files_pressed, this, [this] { toggle(Panel::Files); });
    connect(toolbar_, &SessionToolbar::diagnostics_pressed, this, [this] {
        diagnostics_shown_ = !diagnostics_shown_;
        refresh();
    });
    connect(toolbar_, &SessionToolbar::report_pressed, new ProblemReport(this, app.navigator),
            &ProblemReport::share_problem_report);
    connect(toolbar_, &SessionToolbar::sound_pressed, &session_.sound, &SessionSound::toggle_session_mute);
    connect(toolbar_, &SessionToolbar::fullscreen_pressed, this,
            [this] { app_.remote_sessions.set_full_view(!app_.remote_sessions.full_view()); });
    connect(toolbar_, &SessionToolbar::disconnect_pressed, this, [this] {
        app_.remote_sessions.set_full_view(false);
        Q_EMIT close_pressed();
    });
    connect(connect_again_, &MacButton::clicked, this, [this] {
        app_.connector.reset_reconnect_limit(tab_);
        session_.link.reconnect();
    });
    connect(&session_.link, &SessionLink::changed, this,
            [this] { connect_again_->setVisible(session_.link.is_reconnect_paused()); });
    connect(&session_.sound, &SessionSound::changed, this, &RemoteSessionView::refresh);
    connect(&app.sessions, &SessionRegistry::changed, this, &RemoteSessionView::refresh);
    connect(&app.remote_sessions, &RemoteSessions::full_view_changed, this, &RemoteSessionView::refresh);
    refresh();
}

void RemoteSessionView::toggle(Panel panel) {
    panel_ = panel_ == panel ? Panel::None : panel;
    refresh();
}

/// Opens or closes the file panel. It starts at the top folder each time, but keeps the transfers.
void RemoteSessionView::show_files(bool shown) {
    if (shown == (files_ != nullptr)) return;
    if (shown) {
        files_ = new FilePanel(app_.library, session_, PullQueue::of(app_.library, session_));
        static_cast<QBoxLayout*>(layout())->insertWidget(0, files_);
        connect(files_, &FilePanel::close_pressed, this, [this] { toggle(Panel::Files); });
    } else {
        std::exchange(files_, nullptr)->deleteLater();
    }
}

void RemoteSessionView::refresh() {
    const bool full_view = app_.remote_sessions.full_view();
    show_files(panel_ == Panel::Files);
    controls_->set_panels(panel_ == Panel::StreamSettings, panel_ == Panel::Files);
    diagnostics_->set_requested(diagnostics_shown_);
    controls_->set_switcher_offered(full_view && app_.sessions.tabs().size() > 1);
    toolbar_->show_state({
        .settings = panel_ == Panel::StreamSettings,
        .files = panel_ == Panel::Files,
        .diagnostics = diagnostics_shown_,
        .muted = session_.sound.muted(),
        .full_view = full_view,
        .disconnecting = app_.sessions.is_closing(tab_),
    });
}

bool RemoteSessionView::eventFilter(QObject* watched, QEvent* event) {
    const bool moved = event->type() == QEvent::Resize || event->type() == QEvent::Move;
    if (watched == video_ && moved) {
        controls_->set_area(video_->geometry());
        place_connect_again();
    }
    return false;
}

/// Moves the button below the message in the middle of the video.
void RemoteSessionView::place_connect_again() {
    constexpr int kBelowMiddle = 60;
    connect_again_->resize(connect_again_->sizeHint());
    QRect place = connect_again_->rect();
    place.moveCenter(video_->geometry().center());
    place.moveTop(video_->geometry().center().y() + kBelowMiddle);
    connect_again_->setGeometry(place);
}

void RemoteSessionView::resizeEvent(QResizeEvent*) {
    const bool compact = is_phone_width(this);
    toolbar_->adapt_to_width(width() - 2 * RemoteViewControls::kToolbarMargin, compact);
    settings_->set_compact(compact);
}

}  // namespace quillomar::app
