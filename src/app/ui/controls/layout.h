#pragma once

#include <QBoxLayout>
#include <QWidget>
#include <vector>

/// Pages are built from columns and rows, which are written in the order in which they appear. A number is a
/// gap in pixels. It belongs to the item after it, and disappears while that item is hidden or empty:
///
///     column({title_, 4, subtitle_, 16, row({email_, 8, send_}), kStretch})
namespace quillomar::app {

class Item {
 public:
    Item(QWidget* widget) : widget_(widget) {}
    Item(QLayout* layout) : layout_(layout) {}
    Item(int gap) : gap_(gap) {}

    /// Makes the item fill the space that is left. Several such items divide it in proportion to `share`.
    Item stretched(int share = 1) const;
    /// Keeps the item at its preferred size, aligned within its space.
    Item aligned(Qt::Alignment alignment) const;

 private:
    friend void add(QBoxLayout& layout, const std::vector<Item>& items);

    QWidget* widget_ = nullptr;
    QLayout* layout_ = nullptr;
    int gap_ = 0;
    int stretch_ = 0;
    Qt::Alignment alignment_;
};

/// Empty space that fills the rest of a column or row.
inline const Item kStretch = Item(0).stretched();
/// A widget or layout that fills the space that is left: `row({stretched(field), 8, button})`.
inline Item stretched(Item item, int share = 1) { return item.stretched(share); }
/// A widget or layout that is centred in its column or row.
inline Item centred(Item item) { return item.aligned(Qt::AlignCenter); }

QVBoxLayout* column(const std::vector<Item>& items, QMargins margins = {});
QHBoxLayout* row(const std::vector<Item>& items, QMargins margins = {});
/// Appends items to a column or row.
void add(QBoxLayout& layout, const std::vector<Item>& items);

/// A widget that only contains a layout, so that the content can be hidden or named as a whole.
QWidget* box(QLayout* content, const char* name = "");

/// Removes all items from a layout and deletes their widgets.
void clear(QLayout& layout);

}  // namespace quillomar::app
