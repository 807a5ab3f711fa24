#pragma once

#include <QColor>

/// The app's colours, light or dark as Qt is. Both sets are asked for at each paint; nobody stores a colour.
namespace quillomar::app {

struct AppPalette {
    QColor window_background;  ///< pages, dialogs
    QColor surface;            ///< cards, grouped sections, popovers
    QColor sidebar;
    QColor control_fill;    ///< fields, secondary buttons, the chosen segment
    QColor track_fill;      ///< what segments and switches move in
    QColor selection_fill;  ///< a chosen filter chip
    QColor hover_fill;
    QColor label_primary;
    QColor label_secondary;
    QColor label_tertiary;
    QColor label_quaternary;
    QColor placeholder;
    QColor separator;  ///< hairlines
    QColor accent;
    QColor success;
    QColor danger;
    QColor warning;
    QColor neutral;
    QColor info;
};
const AppPalette& app_palette();

/// The smaller set of the panels that tell a state or show a list of their own.
struct PanelColors {
    QColor panel_background;
    QColor panel_raised;
    QColor panel_window;
    QColor panel_subtle;
    QColor panel_text_primary;
    QColor panel_text_secondary;
    QColor panel_text_tertiary;
    QColor panel_text_quaternary;
    QColor panel_separator;
    QColor panel_selection;
};
const PanelColors& panel_colors();

bool is_dark();

inline constexpr QColor kFocusGlow{0x14, 0x7A, 0x86, 0x66};

/// By which colour something is drawn: a member of the palettes, or a colour for each theme.
class Ink {
 public:
    Ink(QColor AppPalette::*member) : app_(member) {}
    Ink(QColor PanelColors::*member) : panel_(member) {}
    Ink(QColor always) : Ink(always, always) {}
    Ink(QColor light, QColor dark) : light_(light), dark_(dark) {}

    QColor now() const;
    bool operator==(const Ink&) const = default;

 private:
    QColor AppPalette::*app_ = nullptr;
    QColor PanelColors::*panel_ = nullptr;
    QColor light_;
    QColor dark_;
};

/// Between two colours: `from` at 0, `to` at 1.
QColor mixed(const QColor& from, const QColor& to, double place);
QColor faded(QColor colour, double alpha);
/// What is seen of a colour that lets through what lies below it.
QColor laid_over(const QColor& colour, const QColor& below);

}  // namespace quillomar::app
