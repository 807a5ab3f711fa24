#pragma once

#include "app/ui/controls/popover_menu.h"

namespace quillomar::app {

/// Some options side by side, one of them chosen. It shows a truth that lies elsewhere: `chosen()` tells what
/// is wanted, `set_current()` shows what is so. Its label is for screen readers; its segments are buttons
/// named NAME-0, NAME-1 …
class SegmentedControl : public QWidget {
    Q_OBJECT
 public:
    enum class Ground { Page, Media };  ///< Media: over a dark picture

    SegmentedControl(const char* name, Words label, std::vector<PopoverMenuOption> options = {},
                     Ground ground = Ground::Page);

    void set_options(std::vector<PopoverMenuOption> options);
    template <typename Value>
    void set_current(Value value) {
        show_current(QVariant::fromValue(std::move(value)));
    }

 Q_SIGNALS:
    /// Also when it was chosen already. Take it out with `value.value<Kind>()`.
    void chosen(const QVariant& value);

 protected:
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void changeEvent(QEvent* event) override;

 private:
    class Segment;
    void show_current(QVariant value);

    const Words label_;
    const Ground ground_;
    std::vector<PopoverMenuOption> options_;
    std::vector<Segment*> segments_;
    QVariant current_;
};

}  // namespace quillomar::app
