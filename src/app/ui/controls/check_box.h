#pragma once

#include <QPainter>

#include "app/ui/controls/pressable.h"

namespace quillomar::app {

/// A check box with its label. Pressing it only emits `wanted()`; `set_on()` shows the actual state.
class CheckBox : public Pressable {
    Q_OBJECT
 public:
    CheckBox(const char* name, Words words);

    void set_on(bool on) { setChecked(on); }

    QSize sizeHint() const override;

 Q_SIGNALS:
    void wanted(bool on);

 protected:
    void nextCheckState() override { Q_EMIT wanted(!isChecked()); }
    void paintEvent(QPaintEvent* event) override;
};

/// The box without a label, for rows that are selected as a whole.
inline constexpr double kTickBox = 14;
void draw_tick_box(QPainter& painter, QPointF corner, bool on);

}  // namespace quillomar::app
