#pragma once

#include <QPointer>

#include "app/ui/session/remote_video_view.h"

class QKeyEvent;
class QMouseEvent;
class QSinglePointEvent;
class QWheelEvent;

namespace quillomar::app {

/// Sends keyboard, mouse and wheel events in a remote video to the remote computer. While the video has the
/// focus, the app itself only handles Ctrl+Alt+Home.
class RemoteInputCapture : public QObject {
    Q_OBJECT
 public:
    /// Owned by the view.
    RemoteInputCapture(RemoteVideoView* view, RemoteSession& session);

    /// Sends pointer movements over this widget, too. It is between the view and the edge of the screen.
    void track_pointer_over(QWidget* neighbour);

 Q_SIGNALS:
    void toolbar_requested();

 protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    bool handle_key(const QKeyEvent& event);
    void handle_mouse(const QMouseEvent& event);
    void handle_wheel(const QWheelEvent& event);
    PointerInView place_of(const QSinglePointEvent& event) const;

    RemoteVideoView* const view_;
    const QPointer<RemoteSession> session_;  // can be deleted before the view when a tab is closed
};

}  // namespace quillomar::app
