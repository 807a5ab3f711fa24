#pragma once

#include <QObject>
#include <QRectF>
#include <set>

#include "app/core/common/library.h"
#include "app/core/session/live_session.h"
#include "client/bridge/session_records.h"

namespace quillomar::app {

/// The position of the pointer and of the remote picture, in the same widget.
struct PointerInView {
    QPointF pointer;
    QRectF picture;
};

/// Sends keyboard, mouse and wheel events to the remote computer. Everything that was pressed there is also
/// released there, even if the pointer or the focus has moved elsewhere in the meantime.
class RemoteInput : public QObject {
    Q_OBJECT
 public:
    RemoteInput(Library& library, const LiveSession& session);

    /// Sets the part of the remote desktop that the picture shows, in remote pixels.
    void set_remote_rect(QRect rect) { remote_rect_ = rect; }

    /// Takes results of hid_usage() and remote_modifier_mask(). Pressing a key that is already held repeats
    /// it.
    void press_key(int usage, int modifiers);
    void release_key(int usage, int modifiers);

    /// `button` is a single bit: 1 left, 2 right, 4 middle. Ignored outside the picture.
    void press_button(int button, const PointerInView& place);
    void release_button(int button, const PointerInView& place);
    void move_pointer(const PointerInView& place);
    /// Turns the mouse wheel. `amount` is in pixels of the widget; positive values scroll down and to the
    /// right.
    void scroll(QPointF amount, const PointerInView& place);

    void release_all();

 private:
    void send_key(bridge::KeyAction action, int usage, int modifiers, bool repeat = false);
    void send_pointer(bridge::PointerActionDto action, const PointerInView& place);
    void send(bridge::InputEvent event);

    Library& library_;
    const LiveSession& session_;
    QRect remote_rect_;
    std::set<int> held_keys_;
    int held_buttons_ = 0;
    QPointF last_point_;  // last position that was sent, in remote pixels
};

}  // namespace quillomar::app
