#pragma once

#include "app/ui/controls/pressable.h"

namespace quillomar::app {

/// A line of a list: what leads it, a title, what ends it.
class MacListRow : public Pressable {
    Q_OBJECT
 public:
    enum class Does { Nothing, Press };

    MacListRow(const char* name, Words title, QWidget* leading = nullptr, QWidget* trailing = nullptr,
               Does does = Does::Nothing);

    QSize sizeHint() const override;

 protected:
    bool hitButton(const QPoint& place) const override;
    void paintEvent(QPaintEvent* event) override;

 private:
    const Does does_;
};

}  // namespace quillomar::app
