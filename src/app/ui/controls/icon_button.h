#pragma once

#include "app/ui/controls/clickable_widget.h"

namespace quillomar::app {

/// An icon that can be pressed. `text` is its tooltip and its name for screen readers.
class IconButton : public ClickableWidget {
    Q_OBJECT
 public:
    IconButton(const char* name, const char* icon, LocalizedText text, bool destructive = false);

    void set_icon(const char* icon);

    QSize sizeHint() const override { return {28, 28}; }

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const char* icon_;
    const bool destructive_;
};

/// An icon that is on or off. Pressing it only emits `toggle_requested()`; `set_on()` shows the actual state.
class IconToggleButton : public ClickableWidget {
    Q_OBJECT
 public:
    IconToggleButton(const char* name, const char* icon, LocalizedText text);

    void set_on(bool on) { setChecked(on); }

    QSize sizeHint() const override { return {26, 32}; }

 Q_SIGNALS:
    void toggle_requested(bool on);

 protected:
    void nextCheckState() override { Q_EMIT toggle_requested(!isChecked()); }
    void paintEvent(QPaintEvent* event) override;

 private:
    const char* const icon_;
};

}  // namespace quillomar::app
