#pragma once

#include "app/ui/controls/clickable_widget.h"

namespace quillomar::app {

/// Colours of everything above a remote video. They are the same in both themes.
inline constexpr QColor kMediaFill{0x1C, 0x1C, 0x1F}, kMediaEdge{255, 255, 255, 0x26};
inline constexpr QColor kMediaForeground{255, 255, 255, 0xE6}, kMediaDimForeground{255, 255, 255, 0x99};
inline constexpr QColor kMediaHover{255, 255, 255, 0x1F};
inline constexpr QColor kMediaAccent{0x6F, 0xCF, 0xDB}, kMediaDanger{0xFF, 0x69, 0x61};

/// A button with an icon and a label. If there is no space for the label, it is the tooltip.
class ToolbarButton : public ClickableWidget {
    Q_OBJECT
 public:
    enum class Kind { Plain, Danger };
    ToolbarButton(const char* name, const char* icon, LocalizedText label, Kind kind = Kind::Plain);

    void set_icon(const char* icon);
    const char* icon() const { return icon_; }
    void set_active(bool active);
    bool active() const { return active_; }
    void set_label_shown(bool shown);

    QSize sizeHint() const override;

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const char* icon_;
    const Kind kind_;
    bool active_ = false;
    bool label_shown_ = true;
};

}  // namespace quillomar::app
