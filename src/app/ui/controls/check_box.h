#pragma once

#include <QPainter>

#include "app/ui/controls/pressable.h"

namespace quillomar::app {

/// A box with a tick or without one, and its words beside it. Like a switch it only emits `wanted()`;
/// `set_on()` shows what came of it.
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

/// The box alone, for rows that are ticked as a whole.
inline constexpr double kTickBox = 14;
void draw_tick_box(QPainter& painter, QPointF corner, bool on);

}  // namespace quillomar::app
