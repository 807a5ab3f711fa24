#pragma once

#include <QColor>

/// The app's colours. There is a light and a dark set, depending on the theme. Widgets request a colour
/// whenever they paint and don't store it, because the theme can change.
namespace quillomar::app {

struct AppPalette {
    QColor window_background;  ///< pages, dialogs
    QColor surface;            ///< cards, grouped sections, popovers
    QColor sidebar;
    QColor control_fill;    ///< fields, secondary buttons, selected segments
    QColor track_fill;      ///< background of segmented controls and switches
    QColor selection_fill;  ///< selected filter chips
    QColor hover_fill;
    QColor label_primary;
    QColor label_secondary;
    QColor label_tertiary;
    QColor label_quaternary;
    QColor placeholder;
    QColor separator;  ///< hairlines
    QColor accent;
    QColor success;
    QColor success_text;  ///< like `success`, but readable as text
    QColor danger;
    QColor warning;
    QColor neutral;
    QColor info;
};
const AppPalette& app_palette();

/// A smaller set of colours, for panels that show a state or a list.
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

/// A colour that depends on the theme: a member of a palette, or one colour for each theme.
class ThemeColor {
 public:
    ThemeColor(QColor AppPalette::* member) : app_(member) {}
    ThemeColor(QColor PanelColors::* member) : panel_(member) {}
    ThemeColor(QColor always) : ThemeColor(always, always) {}
    ThemeColor(QColor light, QColor dark) : light_(light), dark_(dark) {}

    QColor now() const;
    bool operator==(const ThemeColor&) const = default;

 private:
    QColor AppPalette::* app_ = nullptr;
    QColor PanelColors::* panel_ = nullptr;
    QColor light_;
    QColor dark_;
};

/// Returns a mixture of two colours: `from` if `fraction` is 0, `to` if it is 1.
QColor mixed(const QColor& from, const QColor& to, double fraction);
QColor faded(QColor colour, double alpha);
/// Returns the colour that is visible if a translucent colour is drawn over `below`.
QColor blended_over(const QColor& colour, const QColor& below);

}  // namespace quillomar::app
