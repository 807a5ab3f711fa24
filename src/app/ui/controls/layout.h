#pragma once

#include <QBoxLayout>
#include <QWidget>
#include <vector>

/// Pages are columns and rows, written as they are seen. A number is a gap in pixels; it belongs to what
/// follows it and goes when that is hidden or empty:
///
///     column({title_, 4, subtitle_, 16, row({email_, 8, send_}), kStretch})
namespace quillomar::app {

class Item {
 public:
    Item(QWidget* widget) : widget_(widget) {}
    Item(QLayout* layout) : layout_(layout) {}
    Item(int gap) : gap_(gap) {}

    /// Takes what room the others leave.
    Item stretched(int share = 1) const;
    /// Keeps the size it asks for, at this place of the room it gets.
    Item aligned(Qt::Alignment alignment) const;

 private:
    friend void add(QBoxLayout& layout, const std::vector<Item>& items);

    QWidget* widget_ = nullptr;
    QLayout* layout_ = nullptr;
    int gap_ = 0;
    int stretch_ = 0;
    Qt::Alignment alignment_;
};

/// Free room.
inline const Item kStretch = Item(0).stretched();
/// A widget or layout that takes what room the others leave: `row({stretched(field), 8, button})`.
inline Item stretched(Item item, int share = 1) { return item.stretched(share); }
/// In the middle of a column or row.
inline Item centred(Item item) { return item.aligned(Qt::AlignCenter); }

QVBoxLayout* column(const std::vector<Item>& items, QMargins margins = {});
QHBoxLayout* row(const std::vector<Item>& items, QMargins margins = {});
/// More of them, at the end.
void add(QBoxLayout& layout, const std::vector<Item>& items);

/// A widget that is nothing but its content: to hide it as a whole, or to give it a name.
QWidget* box(QLayout* content, const char* name = "");

/// Takes all out of a layout and deletes the widgets, for lists that are made anew.
void clear(QLayout& layout);

}  // namespace quillomar::app
