#pragma once

#include <QLayout>

#include "app/ui/controls/clickable_widget.h"

namespace quillomar::app {

/// A row of a list. It is either a button as a whole, or only shows something.
class ListRow : public ClickableWidget {
    Q_OBJECT
 public:
    enum class RowAction { Nothing, Press };

 protected:
    ListRow(const char* name, LocalizedText title, RowAction action);

    bool hitButton(const QPoint& place) const override;
    void paintEvent(QPaintEvent* event) override;

 private:
    const RowAction action_;
};

/// A row with a title. A widget can be placed before and after the title.
class MacListRow : public ListRow {
    Q_OBJECT
 public:
    MacListRow(const char* name, LocalizedText title, QWidget* leading = nullptr, QWidget* trailing = nullptr,
               RowAction action = RowAction::Nothing);

    QSize sizeHint() const override { return layout()->sizeHint().expandedTo({0, 28}); }
};

}  // namespace quillomar::app
