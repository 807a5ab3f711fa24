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
    /// Where a compact toolbar has a button.
    enum class Compact { InMenu, InSight };
    ToolbarButton* add(const char* name, const char* icon, const Text& label,
                       void (SessionToolbar::*pressed)(), Compact compact = Compact::InMenu,
                       ToolbarButton::Kind kind = ToolbarButton::Kind::Plain);
    QFuture<void> open_more();

    std::vector<ToolbarButton*> buttons_;
    std::vector<ToolbarButton*> in_menu_;  ///< when the toolbar is compact
    ToolbarButton* const settings_;
    ToolbarButton* const more_;
    ToolbarButton* const files_;
    ToolbarButton* const diagnostics_;
    ToolbarButton* const report_;
    ToolbarButton* const sound_;
    ToolbarButton* const fullscreen_;
    ToolbarButton* const disconnect_;
    QBoxLayout* row_;
    std::vector<QWidget*> only_when_wide_;
};

}  // namespace quillomar::app
