#pragma once

#include "app/ui/controls/pressable.h"

namespace quillomar::app {

/// An icon that can be pressed. `words` is its tooltip and its name for screen readers.
class IconButton : public Pressable {
    Q_OBJECT
 public:
    IconButton(const char* name, const char* icon, Words words, bool destructive = false);

    void set_icon(const char* icon);

    QSize sizeHint() const override { return {28, 28}; }

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const char* icon_;
    const bool destructive_;
};

/// An icon that is on or off. Pressing it only emits `wanted()`; `set_on()` shows the actual state.
class IconToggleButton : public Pressable {
    Q_OBJECT
 public:
    IconToggleButton(const char* name, const char* icon, Words words);

    void set_on(bool on) { setChecked(on); }

    QSize sizeHint() const override { return {26, 32}; }

 Q_SIGNALS:
    void wanted(bool on);

 protected:
    void nextCheckState() override { Q_EMIT wanted(!isChecked()); }
    void paintEvent(QPaintEvent* event) override;

 private:
    const char* const icon_;
};

}  // namespace quillomar::app
