#pragma once

#include <QObject>
#include <QRectF>
#include <set>

#include "app/core/common/library.h"
#include "app/core/session/live_session.h"
#include "client/bridge/session_records.h"

namespace quillomar::app {

/// Where the pointer is, and where the remote picture lies in the same widget.
struct PointerPlace {
    QPointF pointer;
    QRectF picture;
};

/// What the person does with keys, mouse and wheel, on its way to the remote computer. Whatever was pressed
/// there is released there, wherever pointer and focus have gone meanwhile.
class RemoteInput : public QObject {
    Q_OBJECT
 public:
    RemoteInput(Library& library, const LiveSession& session);

    /// The part of the remote desktop that the picture shows, in remote pixels.
    void set_remote_rect(QRect rect) { remote_rect_ = rect; }

    /// By hid_usage() and remote_modifier_mask(). A key that is pressed while it is held repeats.
    void press_key(int usage, int modifiers);
    void release_key(int usage, int modifiers);

    /// `button` is one bit: 1 left, 2 right, 4 middle. Only what is pressed in the picture counts.
    void press_button(int button, const PointerPlace& place);
    void release_button(int button, const PointerPlace& place);
    void move_pointer(const PointerPlace& place);
    /// In pixels of the widget; positive ones go down and to the right.
    void scroll(QPointF amount, const PointerPlace& place);

    void release_all();

 private:
    void send_key(bridge::KeyAction action, int usage, int modifiers, bool repeat = false);
    void send_pointer(bridge::PointerActionDto action, const PointerPlace& place);
    void send(bridge::InputEvent event);

    Library& library_;
    const LiveSession& session_;
    QRect remote_rect_;
    std::set<int> held_keys_;
    int held_buttons_ = 0;
    QPointF last_point_;  // on the remote screen
};

}  // namespace quillomar::app
