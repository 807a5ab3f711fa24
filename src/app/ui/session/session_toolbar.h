#pragma once

#include <QFuture>
#include <vector>

#include "app/ui/session/link_state_views.h"
#include "app/ui/session/toolbar_button.h"

class QBoxLayout;

namespace quillomar::app {

/// What can be done in a session. It shows a truth that lies elsewhere: the buttons only tell that they were
/// pressed, `show_state()` shows what came of it.
class SessionToolbar : public QWidget {
    Q_OBJECT
 public:
    explicit SessionToolbar(const RemoteSession& session);

    struct State {
        bool settings = false;
        bool files = false;
        bool diagnostics = false;
        bool muted = false;
        bool full_view = false;
        bool disconnecting = false;
    };
    void show_state(const State& state);
    /// Buttons have labels where all of them find room. A compact toolbar has what is needed less in a menu.
    void set_room(int width, bool compact);

 Q_SIGNALS:
    void settings_pressed();
    void files_pressed();
    void diagnostics_pressed();
    void report_pressed();
    void sound_pressed();
    void fullscreen_pressed();
    void disconnect_pressed();

 private:
    QFuture<void> open_more();

    ToolbarButton *const settings_,
        *const more_, *const files_, *const diagnostics_, *const report_, *const sound_,
                                                                              *const fullscreen_,
                                                                                  *const disconnect_;
    QBoxLayout* buttons_;
    std::vector<QWidget*> only_when_wide_;
};

}  // namespace quillomar::app
