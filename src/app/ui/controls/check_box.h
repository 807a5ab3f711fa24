#pragma once

#include <QPainter>

#include "app/ui/controls/clickable_widget.h"

namespace quillomar::app {

/// A check box with its label. Pressing it only emits `toggle_requested()`; `set_on()` shows the actual
/// state.
class CheckBox : public ClickableWidget {
    Q_OBJECT
 public:
    CheckBox(const char* name, LocalizedText text);

    void set_on(bool on) { setChecked(on); }

    QSize sizeHint() const override;

 Q_SIGNALS:
    void toggle_requested(bool on);

 protected:
    void nextCheckState() override { Q_EMIT toggle_requested(!isChecked()); }
    void paintEvent(QPaintEvent* event) override;
};

/// The box without a label, for rows that are selected as a whole.
inline constexpr double kTickBox = 14;
void draw_tick_box(QPainter& painter, QPointF corner, bool on);

}  // namespace quillomar::app
