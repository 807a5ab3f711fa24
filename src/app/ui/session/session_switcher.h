#pragma once

#include "app/core/session/session_registry.h"
#include "app/ui/controls/clickable_widget.h"

namespace quillomar::app {

/// Shows the name of the session that fills the screen, and opens a menu of all sessions.
class SessionSwitcher : public ClickableWidget {
    Q_OBJECT
 public:
    explicit SessionSwitcher(SessionRegistry& sessions);

    QSize sizeHint() const override;

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    void refresh();
    QFuture<void> open();

    SessionRegistry& sessions_;
};

}  // namespace quillomar::app
