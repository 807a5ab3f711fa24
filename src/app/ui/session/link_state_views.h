#pragma once

#include <QWidget>

#include "app/core/session/remote_session.h"
#include "app/ui/theme/glyphs.h"

/// Widgets above and below a remote video that show the state of its connection.
namespace quillomar::app {

MacStatusKind link_state_kind(SessionLinkState state);

/// Shows the state, the frame rate and the latency in the toolbar.
class LinkStateChip : public QWidget {
    Q_OBJECT
 public:
    explicit LinkStateChip(const RemoteSession& session);

    QSize sizeHint() const override;
    /// Returns the size without frame rate and latency.
    QSize minimumSizeHint() const override;

 protected:
    void paintEvent(QPaintEvent* event) override;
    void changeEvent(QEvent* event) override;

 private:
    void refresh();

    const RemoteSession& session_;
    QString figures_;
};

/// Shows the complete status text and the session's name below the video.
class SessionLinkStrip : public QWidget {
    Q_OBJECT
 public:
    explicit SessionLinkStrip(const RemoteSession& session);

 protected:
    void paintEvent(QPaintEvent* event) override;
    void changeEvent(QEvent* event) override;

 private:
    void refresh();

    const RemoteSession& session_;
    QString status_;
};

}  // namespace quillomar::app
