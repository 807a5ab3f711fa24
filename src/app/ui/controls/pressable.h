#pragma once

#include <QAbstractButton>

#include "app/core/common/words.h"
#include "app/ui/controls/focus_glow.h"
#include "app/ui/look/glide.h"

namespace quillomar::app {

/// What all that can be pressed has in common: name, words, hand, hover, focus. Disabled, it is faint and
/// keeps the arrow. `clicked()` comes by pointer, keyboard and screen reader alike.
class Pressable : public QAbstractButton {
    Q_OBJECT
 public:
    void say(Words words);

 protected:
    Pressable(const char* name, Words words, double radius = 6, int glow = 3);

    /// Like setEnabled(), for what is disabled only for a while: the focus waits beside it, where else it
    /// would jump to the next control.
    void set_usable(bool usable);

    bool hovered() const { return isEnabled() && underMouse(); }
    bool focus_shown() const { return glow_->shown(); }
    /// How far the pointer is on it, and how far it is pressed, from 0 to 1.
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
