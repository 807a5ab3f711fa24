#pragma once

#include <QBoxLayout>
#include <QWidget>
#include <vector>

/// Pages are built from columns and rows, which are written in the order in which they appear. A number is a
/// gap in pixels. It belongs to the item after it, and disappears while that item is hidden or empty:
///
///     column({title_, 4, subtitle_, 16, row({email_, 8, send_}), kStretch})
namespace quillomar::app {

class LayoutItem {
 public:
    LayoutItem(QWidget* widget) : widget_(widget) {}
    LayoutItem(QLayout* layout) : layout_(layout) {}
    LayoutItem(int gap) : gap_(gap) {}

    /// Makes the item fill the space that is left. Several such items divide it in proportion to `share`.
    LayoutItem stretched(int share = 1) const;
    /// Keeps the item at its preferred size, aligned within its space.
    LayoutItem aligned(Qt::Alignment alignment) const;

 private:
    friend void add(QBoxLayout& layout, const std::vector<LayoutItem>& items);

    QWidget* widget_ = nullptr;
    QLayout* layout_ = nullptr;
    int gap_ = 0;
    int stretch_ = 0;
    Qt::Alignment alignment_;
};

/// Empty space that fills the rest of a column or row.
inline const LayoutItem kStretch = LayoutItem(0).stretched();
/// A widget or layout that fills the space that is left: `row({stretched(field), 8, button})`.
inline LayoutItem stretched(LayoutItem item, int share = 1) { return item.stretched(share); }
/// A widget or layout that is centred in its column or row.
inline LayoutItem centred(LayoutItem item) { return item.aligned(Qt::AlignCenter); }

QVBoxLayout* column(const std::vector<LayoutItem>& items, QMargins margins = {});
QHBoxLayout* row(const std::vector<LayoutItem>& items, QMargins margins = {});
/// Appends items to a column or row.
void add(QBoxLayout& layout, const std::vector<LayoutItem>& items);

/// A widget that only contains a layout, so that the content can be hidden or named as a whole.
QWidget* make_widget(QLayout* content, const char* name = "");

/// Removes all items from a layout and deletes their widgets.
void clear(QLayout& layout);

}  // namespace quillomar::app
