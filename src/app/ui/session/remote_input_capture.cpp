#include "app/ui/session/remote_input_capture.h"

#include <QKeyEvent>

#include "app/core/session/keyboard_codes.h"
#include "app/ui/session/key_repeat.h"

namespace quillomar::app {
namespace {

int usage_of(const QKeyEvent& event) {
    constexpr quint32 kX11Offset = 8;  // added to the kernel's key codes
    return event.nativeScanCode() < kX11Offset ? 0 : hid_usage(event.nativeScanCode() - kX11Offset);
}

}  // namespace

RemoteInputCapture::RemoteInputCapture(RemoteVideoView* view, RemoteSession& session)
    : QObject(view), view_(view), session_(&session) {
    view->installEventFilter(this);
    connect(&session, &RemoteSession::changed, this, [&session] {
        if (session.is_ending()) session.input.release_all();
    });
}

void RemoteInputCapture::track_pointer_over(QWidget* neighbour) {
    neighbour->setMouseTracking(true);
    neighbour->installEventFilter(this);
}

bool RemoteInputCapture::eventFilter(QObject* watched, QEvent* event) {
    if (!session_) return false;
    if (watched != view_) {
        if (event->type() != QEvent::MouseMove) return false;
        session_->input.move_pointer(place_of(*static_cast<QMouseEvent*>(event)));
        return false;
    }
    switch (event->type()) {
        // Otherwise it could be handled as a shortcut here.
        case QEvent::ShortcutOverride: event->accept(); return true;
        case QEvent::KeyPress:
        case QEvent::KeyRelease: return handle_key(*static_cast<QKeyEvent*>(event));
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick:
        case QEvent::MouseButtonRelease:
        case QEvent::MouseMove: handle_mouse(*static_cast<QMouseEvent*>(event)); return true;
        case QEvent::Wheel: handle_wheel(*static_cast<QWheelEvent*>(event)); return true;
        case QEvent::FocusIn: set_detectable_auto_repeat(true); return false;
        case QEvent::FocusOut: set_detectable_auto_repeat(false); [[fallthrough]];
        case QEvent::Hide: session_->input.release_all(); return false;
        default: return false;
    }
}

bool RemoteInputCapture::handle_key(const QKeyEvent& event) {
    const int usage = usage_of(event);
    if (usage == 0) return false;
    const bool down = event.type() == QEvent::KeyPress;
    if (down && event.key() == Qt::Key_Home && event.modifiers() == (Qt::ControlModifier | Qt::AltModifier)) {
        Q_EMIT toolbar_requested();
        return true;
    }
    if (!down && event.isAutoRepeat()) return true;
    const int modifiers = remote_modifier_mask(event.nativeModifiers(), usage, down);
    if (down) {
        session_->input.press_key(usage, modifiers);
    } else {
        session_->input.release_key(usage, modifiers);
    }
    return true;
}

void RemoteInputCapture::handle_mouse(const QMouseEvent& event) {
    const PointerInView place = place_of(event);
    const int button = static_cast<int>(event.button());
    switch (event.type()) {
        case QEvent::MouseMove: return session_->input.move_pointer(place);
        case QEvent::MouseButtonRelease: return session_->input.release_button(button, place);
        default: return session_->input.press_button(button, place);
    }
}

/// Qt swaps the wheel's axes while Alt is held. Reverts this, because the remote computer does the same.
void RemoteInputCapture::handle_wheel(const QWheelEvent& event) {
    constexpr double kPixelsPerClick = 50, kAnglePerClick = 120;
    const QPoint turned =
        event.modifiers() & Qt::AltModifier ? event.angleDelta().transposed() : event.angleDelta();
    session_->input.scroll(-QPointF(turned) / kAnglePerClick * kPixelsPerClick, place_of(event));
}

/// Uses the position in the window. Qt rounds the other positions, so they aren't exact if the desktop is
/// scaled.
PointerInView RemoteInputCapture::place_of(const QSinglePointEvent& event) const {
    constexpr QPointF kUnknown(-1, -1);  // in Qt's first event after a click on another widget
    const double ratio = view_->devicePixelRatioF();
    const QWidget* const window = view_->window();
    const QPointF pointer = event.scenePosition() == kUnknown ? window->mapFromGlobal(event.globalPosition())
                                                              : event.scenePosition();
    const QPointF view = view_->mapTo(window, QPointF());
    return {(pointer * ratio).toPoint() - (view * ratio).toPoint(), view_->placed_frame()};
}

}  // namespace quillomar::app
