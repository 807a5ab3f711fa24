#pragma once

#include <QFuture>
#include <vector>

#include "app/ui/session/link_state_views.h"
#include "app/ui/session/toolbar_button.h"

class QBoxLayout;

namespace quillomar::app {

/// The toolbar of a session. Its buttons only emit signals; `show_state()` shows the actual state.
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
    /// Adapts the toolbar to its width. Buttons have labels only if there is space for all labels. In a
    /// compact toolbar, less important buttons are in a menu.
    void adapt_to_width(int width, bool compact);

 Q_SIGNALS:
    void settings_pressed();
    void files_pressed();
    void diagnostics_pressed();
    void report_pressed();
    void sound_pressed();
    void fullscreen_pressed();
    void disconnect_pressed();

 private:
    /// The place of a button in a compact toolbar.
    enum class Compact { InMenu, Visible };
    ToolbarButton* add(const char* name, const char* icon, const Text& label,
                       void (SessionToolbar::*pressed)(), Compact compact = Compact::InMenu,
                       ToolbarButton::Kind kind = ToolbarButton::Kind::Plain);
    QFuture<void> open_more_menu();

    std::vector<ToolbarButton*> buttons_;
    std::vector<ToolbarButton*> in_menu_;  ///< buttons that a compact toolbar has in its menu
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
