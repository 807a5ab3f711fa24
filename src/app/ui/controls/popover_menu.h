#pragma once

#include <QFuture>
#include <QVariant>
#include <vector>

#include "app/ui/controls/clickable_widget.h"

namespace quillomar::app {

/// An option in a menu: a label, and a value of any type that has ==, such as an enum.
struct PopoverMenuOption {
    template <typename Value>
    PopoverMenuOption(const Value& value_, LocalizedText label_)
        : value(QVariant::fromValue(value_)), label(std::move(label_)) {}

    QVariant value;
    LocalizedText label;
};

/// Opens a menu at a widget, or at a rectangle in the window. The option `current` has a check mark. Returns
/// the selected value, or an invalid one if the menu is dismissed.
QFuture<QVariant> open_popover_menu(QWidget* anchor, const std::vector<PopoverMenuOption>& options,
                                    const QVariant& current = {}, int width = 200);
QFuture<QVariant> open_popover_menu(QWidget* context, const QRect& anchor,
                                    const std::vector<PopoverMenuOption>& options);

/// A select box. It shows the current option and opens a menu with all options. Selecting an option only
/// emits `chosen()`; `set_current()` shows the actual value. `label` is its name for screen readers.
class PopoverMenuButton : public ClickableWidget {
    Q_OBJECT
 public:
    /// If `width` is 0, the layout determines the width.
    PopoverMenuButton(const char* name, LocalizedText label, std::vector<PopoverMenuOption> options = {},
                      int width = 0);

    void set_options(std::vector<PopoverMenuOption> options);
    template <typename Value>
    void set_current(const Value& value) {
        show_current(QVariant::fromValue(value));
    }

    QSize sizeHint() const override;

 Q_SIGNALS:
    /// To get the value, call `value.value<T>()` with the type of the options' values.
    void chosen(const QVariant& value);

 protected:
    void paintEvent(QPaintEvent* event) override;
    void changeEvent(QEvent* event) override;

 private:
    void show_current(QVariant value);
    void refresh();
    QFuture<void> open();

    const LocalizedText label_;
    std::vector<PopoverMenuOption> options_;
    QVariant current_;
    const int width_;
};

}  // namespace quillomar::app
