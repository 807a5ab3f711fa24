#pragma once

#include <QPointer>

#include "app/ui/session/remote_video_view.h"

class QKeyEvent;
class QMouseEvent;
class QWheelEvent;

namespace quillomar::app {

/// Sends the events of keyboard, mouse and wheel in a remote picture to the remote computer. While the
/// picture has the focus, only Ctrl+Alt+Home is left for the app.
class RemoteInputCapture : public QObject {
    Q_OBJECT
 public:
    /// Lives as long as the view.
    RemoteInputCapture(RemoteVideoView* view, RemoteSession& session);

    /// Takes the pointer's way over a widget that lies between the view and the screen's edge, too.
    void follow_over(QWidget* neighbour);

 Q_SIGNALS:
    void toolbar_requested();

 protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    bool take_key(const QKeyEvent& event);
    void take_mouse(const QMouseEvent& event);
    void take_wheel(const QWheelEvent& event);

    RemoteVideoView* const view_;
    const QPointer<RemoteSession> session_;  // may go first when a tab closes
};

}  // namespace quillomar::app
