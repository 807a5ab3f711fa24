#pragma once

#include <QWidget>

#include "app/core/session/remote_session.h"
#include "app/ui/look/glyphs.h"

/// How the connection to a remote computer is doing, over and under its picture.
namespace quillomar::app {

MacStatusKind link_state_kind(SessionLinkState state);

/// The state with the pictures a second and the latency, in the toolbar.
class LinkStateChip : public QWidget {
    Q_OBJECT
 public:
    explicit LinkStateChip(const RemoteSession& session);

    QSize sizeHint() const override;
    /// Of the state alone.
    QSize minimumSizeHint() const override;

 protected:
    void paintEvent(QPaintEvent* event) override;
    void changeEvent(QEvent* event) override;

 private:
    void refresh();

    const RemoteSession& session_;
    QString figures_;
};

/// The state in full, with the session's name, under the picture.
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
