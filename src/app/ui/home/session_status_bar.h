#pragma once

#include <QWidget>

#include "app/core/app/app.h"
#include "app/core/session/session_status.h"

namespace quillomar::app {

class Label;
class StatusDot;

/// Shows the state of the connection in a single line at the bottom of a page.
class SessionStatusBar : public QWidget {
    Q_OBJECT
 public:
    explicit SessionStatusBar(App& app);

 protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    void refresh();

    App& app_;
    SessionStatus status_;
    StatusDot* const dot_;
    Label *const state_, *const pop_;
    QWidget* const retry_;
    Label *const latency_, *const path_, *const encryption_;
};

}  // namespace quillomar::app
