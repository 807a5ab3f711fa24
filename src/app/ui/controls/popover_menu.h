#pragma once

#include <QFuture>
#include <QVariant>
#include <vector>

#include "app/ui/controls/pressable.h"

namespace quillomar::app {

/// Something to choose: a value of any type with ==, such as an enum, and its words.
struct PopoverMenuOption {
    template <typename Value>
    PopoverMenuOption(Value value_, Words label_)
        : value(QVariant::fromValue(std::move(value_))), label(std::move(label_)) {}

    QVariant value;
    Words label;
};

/// Opens a menu at a widget, or at a rectangle of the window. The option that is `current` has a check mark.
/// The future has the value that is chosen, an invalid one when the menu is dismissed.
QFuture<QVariant> open_popover_menu(QWidget* anchor, const std::vector<PopoverMenuOption>& options,
                                    const QVariant& current = {}, int width = 200);
QFuture<QVariant> open_popover_menu(QWidget* context, const QRect& anchor,
                                    const std::vector<PopoverMenuOption>& options);

/// A select box: shows the current option and opens the menu of all. It shows a truth that lies elsewhere:
/// `chosen()` tells what is wanted, `set_current()` shows what is so. Its label is for screen readers.
class PopoverMenuButton : public Pressable {
    Q_OBJECT
 public:
    /// Without a width it is as wide as its layout makes it.
    PopoverMenuButton(const char* name, Words label, std::vector<PopoverMenuOption> options = {},
                      int width = 0);

    void set_options(std::vector<PopoverMenuOption> options);
    template <typename Value>
    void set_current(Value value) {
        show_current(QVariant::fromValue(std::move(value)));
    }

    QSize sizeHint() const override;

 Q_SIGNALS:
    /// Take it out with `value.value<Kind>()`.
    void chosen(const QVariant& value);

 protected:
    void paintEvent(QPaintEvent* event) override;
    void changeEvent(QEvent* event) override;

 private:
    void show_current(QVariant value);
    void refresh();
    QFuture<void> open();

    const Words label_;
    std::vector<PopoverMenuOption> options_;
    QVariant current_;
    const int width_;
};

}  // namespace quillomar::app
