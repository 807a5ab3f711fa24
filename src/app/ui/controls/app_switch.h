#pragma once

#include "app/ui/controls/clickable_widget.h"

namespace quillomar::app {

/// A switch. Pressing it only emits `toggle_requested()`; `set_on()` shows the actual state. The switch
/// therefore doesn't move if the change fails. `text` is its name for screen readers.
class AppSwitch : public ClickableWidget {
    Q_OBJECT
 public:
    AppSwitch(const char* name, LocalizedText text);

    void set_on(bool on);
    bool on() const { return isChecked(); }

    QSize sizeHint() const override { return {38, 22}; }

 Q_SIGNALS:
    void toggle_requested(bool on);

 protected:
    void nextCheckState() override { Q_EMIT toggle_requested(!isChecked()); }
    void paintEvent(QPaintEvent* event) override;

 private:
    AnimatedValue knob_position_;
};

}  // namespace quillomar::app
