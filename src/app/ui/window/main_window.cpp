#include "app/ui/window/main_window.h"

#include <QApplication>
#include <QCloseEvent>
#include <QIcon>
#include <QPainter>
#include <QScreen>

#include "app/ui/controls/notice_bar.h"
#include "app/ui/controls/overlay.h"
#include "app/ui/home/update_dialog.h"
#include "app/ui/theme/drawing.h"
#include "app/ui/window/pages.h"
#include "app/ui/window/question_dialog.h"

namespace quillomar::app {

namespace {

constexpr std::chrono::milliseconds kGeometryDelay{500};
constexpr std::chrono::seconds kFullScreenDelay{3};  // a busy window manager needs over a second

std::vector<QRect> available_screens() {
    std::vector<QRect> screens;
    for (const QScreen* const screen : QGuiApplication::screens())
        screens.push_back(screen->availableGeometry());
    return screens;
}

}  // namespace

MainWindow::MainWindow(App& app) : app_(app) {
    setObjectName("main-window");
    setWindowTitle("Quillomar");
    setFocusPolicy(Qt::ClickFocus);  // so that no control has the focus when the window opens
    setAttribute(Qt::WA_OpaquePaintEvent);
    geometry_timer_.setSingleShot(true);
    connect(&geometry_timer_, &QTimer::timeout, this, &MainWindow::save_position);
    connect(&app.navigator, &Navigator::changed, this, &MainWindow::refresh);
    full_screen_timer_.setSingleShot(true);
    connect(&full_screen_timer_, &QTimer::timeout, this, [this] {
        if (!app_.remote_sessions.full_view()) return leave_full_screen();  // ended in the meantime
        sync_full_screen_state();
    });
    connect(&app.remote_sessions, &RemoteSessions::full_view_changed, this, [this] {
        if (!app_.remote_sessions.full_view()) return leave_full_screen();
        if (isActiveWindow()) enter_full_screen();
    });
    connect(&app.sessions, &SessionRegistry::changed, this, [this] {
        const SessionTab* const active = app_.sessions.active();
        if (!active || active->session == session_) return;
        session_ = active->session;
        const bool has_reconnected = std::exchange(tab_, active->id) == active->id;
        if (page_ != Page::Sessions || Overlay::around(focusWidget())) return;
        if (has_reconnected) return typing_guard_.session_reconnected();
        typing_guard_.content_changed();
    });
    new UpdateDialog(this, app);
    refresh();
}

void MainWindow::show_at_saved_position() {
    setFocus();  // otherwise the first button would have the focus
    const WindowGeometry place = saved_geometry_.get();
    const auto& frame = place.frame;
    const QRect kept = frame.size() == 4 ? QRect(frame[0], frame[1], frame[2], frame[3]) : QRect();
    if (const auto fitting = fitting_window_frame(kept, available_screens())) {
        setGeometry(*fitting);
    } else if (const QScreen* const main = QGuiApplication::primaryScreen()) {
        setGeometry(default_large_window_frame(main->availableGeometry()));
    }
    if (place.is_zoomed) setWindowState(Qt::WindowMaximized);
    if (place.is_fullscreen) setWindowState(windowState() | Qt::WindowFullScreen);
    show();
}

void MainWindow::show_icon() {
    constexpr int kSide = 128;
    setWindowIcon(app_logo_pixmap(kSide));
}

void MainWindow::save_position() {
    WindowGeometry place = saved_geometry_.get();
    // A session's full screen ends with the session.
    place.is_fullscreen = isFullScreen() && !app_.remote_sessions.full_view();
    if (!isFullScreen()) {
        const QRect frame = normalGeometry();
        place.is_zoomed = isMaximized();
        place.frame = {frame.x(), frame.y(), frame.width(), frame.height()};
    }
    if (place != saved_geometry_.get()) saved_geometry_.set(std::move(place));
}

void MainWindow::bring_to_front() {
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    activateWindow();
}

void MainWindow::refresh() {
    show_pages();
    show_question();
    show_notice();
}

void MainWindow::show_pages() {
    const auto& open_pages = app_.navigator.pages();
    // This must happen before the focus moves, because input methods then send an event as if the user typed.
    if (std::exchange(page_, open_pages.back()) != open_pages.back()) content_changed();
    std::erase_if(pages_, [&](const auto& shown) {
        const auto& [page, widget] = shown;
        if (std::ranges::find(open_pages, page) != open_pages.end()) return false;
        widget->hide();
        widget->deleteLater();  // not now, because a button on this page may have caused the call
        return true;
    });
    for (const Page page : open_pages) {
        QWidget*& widget = pages_[page];
        if (!widget) {
            widget = make_page(page, app_);
            widget->setParent(this);
            widget->setGeometry(rect());
            widget->lower();
        }
        widget->setVisible(page == open_pages.back());
    }
}

/// Protects the new content from keys that were meant for the previous one. An open dialog or popover keeps
/// the focus, so its keys aren't discarded.
void MainWindow::content_changed() {
    if (!Overlay::around(focusWidget())) typing_guard_.content_changed();
}

/// Replaces the colours after the desktop has switched to a light or dark GTK theme. Before version 6.5, Qt
/// keeps those that it had at the start.
void MainWindow::follow_desktop_theme() {
    if (theme_ == style()->standardPalette()) return;
    theme_ = style()->standardPalette();
    QApplication::setPalette(theme_);
}

void MainWindow::show_question() {
    const Question* const question = app_.navigator.question();
    if (question == question_) return;
    question_ = question;
    if (question) show_question_dialog(this, app_.navigator);
}

void MainWindow::show_notice() {
    const int number = app_.navigator.notices();
    const auto& notice = app_.navigator.notice();
    if (notice && number == notice_shown_) return;
    delete notice_bar_;
    notice_shown_ = notice ? number : 0;
    if (!notice) return;
    notice_bar_ = new NoticeBar(this, notice->text, notice->action);
    connect(notice_bar_, &NoticeBar::pressed, this, [this, run = notice->run] {
        app_.navigator.dismiss_notice();
        if (run) run();
    });
}

/// Completes the layout before the window is painted. A change in a page or dialog reaches the layouts around
/// it one by one, and controls would be squeezed in the meantime.
///
/// If the control with the focus has disappeared while another window was active, takes over the focus.
/// Otherwise, Qt would move it to the first button, and typed text could press that.
bool MainWindow::event(QEvent* event) {
    constexpr int kMaxDepth = 10;
    if (event->type() == QEvent::WindowActivate) {
        if (!focusWidget() || !focusWidget()->isVisible()) setFocus();
        if (app_.remote_sessions.full_view() && !isFullScreen()) enter_full_screen();
    }
    if (event->type() == QEvent::ThemeChange) follow_desktop_theme();
    if (event->type() == QEvent::UpdateRequest) {
        for (int i = 0; i < kMaxDepth; ++i)
            QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
    }
    return QWidget::event(event);
}

void MainWindow::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), app_palette().window_background);
    Q_EMIT painted();
}

void MainWindow::resizeEvent(QResizeEvent*) {
    for (const auto& [page, widget] : pages_) widget->setGeometry(rect());
    geometry_timer_.start(kGeometryDelay);
}

void MainWindow::moveEvent(QMoveEvent*) { geometry_timer_.start(kGeometryDelay); }

void MainWindow::changeEvent(QEvent* event) {
    if (event->type() == QEvent::WindowStateChange) {
        geometry_timer_.start(kGeometryDelay);
        sync_full_screen_state();
    }
    QWidget::changeEvent(event);
}

/// Must be called only while this window is active. Otherwise, some window managers would activate it, and
/// what the user is typing into another program would reach the session.
void MainWindow::enter_full_screen() {
    full_screen_timer_.start(kFullScreenDelay);
    screens_before_session_ = available_screens();
    setWindowState(windowState() | Qt::WindowFullScreen);
}

void MainWindow::leave_full_screen() {
    if (isFullScreen()) QTimer::singleShot(kGeometryDelay, this, &MainWindow::keep_on_screen);
    setWindowState(windowState() & ~Qt::WindowFullScreen);
}

/// Makes sure that the window is visible after a session has filled the screen. The window manager moves it
/// back to its previous position, but the screen may have become smaller.
void MainWindow::keep_on_screen() {
    if (isFullScreen() || isMaximized() || available_screens() == screens_before_session_) return;
    const auto fitting = fitting_window_frame(geometry(), available_screens());
    if (fitting != geometry())
        setGeometry(fitting.value_or(default_large_window_frame(screen()->availableGeometry())));
}

/// Ends the session's full view if the window manager has ended full screen. While a window is changing to
/// full screen, other states are ignored, because a maximized window can go through some of them.
void MainWindow::sync_full_screen_state() {
    if (!isFullScreen() && !full_screen_timer_.isActive()) app_.remote_sessions.set_full_view(false);
}

bool MainWindow::focusNextPrevChild(bool next) {
    return move_focus_off_unusable_control() || QWidget::focusNextPrevChild(next);
}

/// Shuts the app down in order. The window stays open until that is done.
void MainWindow::closeEvent(QCloseEvent* event) {
    event->ignore();
    save_position();
    app_.close_requested();
}

}  // namespace quillomar::app
