#pragma once

#include <QLayout>

#include "app/ui/controls/pressable.h"

namespace quillomar::app {

/// A row in a box with other rows. It is either a button as a whole, or only shows something.
class ListRow : public Pressable {
    Q_OBJECT
 public:
    enum class Does { Nothing, Press };

 protected:
    ListRow(const char* name, Words title, Does does);

    bool hitButton(const QPoint& place) const override;
    void paintEvent(QPaintEvent* event) override;

 private:
    const Does does_;
};

/// A row with a title. A widget can be placed before and after the title.
class MacListRow : public ListRow {
    Q_OBJECT
 public:
    MacListRow(const char* name, Words title, QWidget* leading = nullptr, QWidget* trailing = nullptr,
               Does does = Does::Nothing);

    QSize sizeHint() const override { return layout()->sizeHint().expandedTo({0, 28}); }
};

}  // namespace quillomar::app
