#pragma once

#include "app/ui/controls/pressable.h"

namespace quillomar::app {

/// A switch. Pressing it only emits `wanted()`; `set_on()` shows the actual state. The switch therefore
/// doesn't move if the change fails. `words` is its name for screen readers.
class AppSwitch : public Pressable {
    Q_OBJECT
 public:
    AppSwitch(const char* name, Words words);

    void set_on(bool on);
    bool on() const { return isChecked(); }

    QSize sizeHint() const override { return {38, 22}; }

 Q_SIGNALS:
    void wanted(bool on);

 protected:
    void nextCheckState() override { Q_EMIT wanted(!isChecked()); }
    void paintEvent(QPaintEvent* event) override;

 private:
    Glide place_;
};

}  // namespace quillomar::app
