#pragma once

#include "app/ui/controls/popover_menu.h"

namespace quillomar::app {

/// Options side by side, one of which is selected. Pressing an option only emits `chosen()`; `set_current()`
/// shows the actual value. `label` is the control's name for screen readers. The segments are buttons named
/// NAME-0, NAME-1 …
class SegmentedControl : public QWidget {
    Q_OBJECT
 public:
    enum class Background { Page, Media };  ///< Media: above a remote video

    SegmentedControl(const char* name, LocalizedText label, std::vector<PopoverMenuOption> options = {},
                     Background background = Background::Page);

    void set_options(std::vector<PopoverMenuOption> options);
    template <typename Value>
    void set_current(Value value) {
        show_current(QVariant::fromValue(std::move(value)));
    }

 Q_SIGNALS:
    /// Emitted even if the option is already selected. To get the value, call `value.value<T>()` with the
    /// type of the options' values.
    void chosen(const QVariant& value);

 protected:
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void changeEvent(QEvent* event) override;

 private:
    class Segment;
    void show_current(QVariant value);

    const LocalizedText label_;
    const Background background_;
    std::vector<PopoverMenuOption> options_;
    std::vector<Segment*> segments_;
    QVariant current_;
};

}  // namespace quillomar::app
