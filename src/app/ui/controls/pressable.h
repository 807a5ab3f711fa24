#pragma once

#include <QAbstractButton>

#include "app/core/common/words.h"
#include "app/ui/controls/focus_glow.h"
#include "app/ui/look/glide.h"

namespace quillomar::app {

/// Base class for all controls that can be pressed. Handles the name, the label, the mouse cursor, the hover
/// effect and the focus. `clicked()` is emitted for the pointer, the keyboard and screen readers.
class Pressable : public QAbstractButton {
    Q_OBJECT
 public:
    void say(Words words);

 protected:
    Pressable(const char* name, Words words, double radius = 6, int glow = 3);

    /// Like setEnabled(), but for controls that are disabled only for a moment. The parent keeps the focus in
    /// the meantime; otherwise it would move to the next control.
    void set_usable(bool usable);

    bool hovered() const { return isEnabled() && underMouse(); }
    bool focus_shown() const { return glow_->shown(); }
    /// Progress of the hover and press animations, from 0 to 1.
    double hover() const { return hover_; }
    double press() const { return press_; }

    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

 private:
    void follow();

    Words words_;
    FocusGlow* const glow_;
    Glide hover_;
    Glide press_;
    bool focus_waits_ = false;
};

}  // namespace quillomar::app
