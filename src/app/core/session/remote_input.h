#pragma once

#include <QObject>
#include <QRect>
#include <set>

#include "app/core/common/library.h"
#include "app/core/session/live_session.h"
#include "client/bridge/session_records.h"

namespace quillomar::app {

/// The position of the pointer and of the remote picture, in device pixels of the same widget.
struct PointerInView {
    QPoint pointer;
    QRect picture;
};

/// Sends keyboard, mouse and wheel events to the remote computer. Everything that was pressed there is also
/// released there, even if the pointer or the focus has moved elsewhere in the meantime.
class RemoteInput : public QObject {
    Q_OBJECT
 public:
    RemoteInput(Library& library, const LiveSession& session);

    /// Sets the part of the remote desktop that the picture shows, in remote pixels, and the size of the
    /// video frames.
    void set_remote_rect(QRect rect, QSize frame) {
        remote_rect_ = rect;
        frame_size_ = frame;
    }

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
    std::optional<QPoint> remote_point(const PointerInView& place) const;
    void send(bridge::InputEvent event);

    Library& library_;
    const LiveSession& session_;
    QRect remote_rect_;
    QSize frame_size_;
    std::set<int> held_keys_;
    int held_buttons_ = 0;
    QPoint last_point_;  // last position that was sent, in remote pixels
};

}  // namespace quillomar::app
