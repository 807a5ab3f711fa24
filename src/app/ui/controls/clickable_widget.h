#pragma once

#include <QAbstractButton>

#include "app/core/common/localized_text.h"
#include "app/ui/controls/focus_glow.h"
#include "app/ui/theme/animated_value.h"

namespace quillomar::app {

/// Base class for all controls that can be pressed. Handles the name, the label, the mouse cursor, the hover
/// effect and the focus. `clicked()` is emitted for the pointer, the keyboard and screen readers.
class ClickableWidget : public QAbstractButton {
    Q_OBJECT
 public:
    void set_text(LocalizedText localized);

 protected:
    ClickableWidget(const char* name, LocalizedText localized, double radius = 6, int glow = 3);

    /// Like setEnabled(), but for controls that are disabled only for a moment. The parent keeps the focus in
    /// the meantime; otherwise it would move to the next control.
    void set_enabled_keeping_focus(bool usable);

    bool hovered() const { return isEnabled() && underMouse(); }
    bool shows_focus() const { return glow_->shown(); }
    /// Progress of the hover and press animations, from 0 to 1.
    double hover() const { return hover_; }
    double press() const { return press_; }

    bool event(QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

 private:
    void show_text();
    void update_animations();

    LocalizedText text_;
    FocusGlow* const glow_;
    AnimatedValue hover_;
    AnimatedValue press_;
    bool parent_keeps_focus_ = false;
};

}  // namespace quillomar::app
