#pragma once

#include <QWidget>
#include <vector>

#include "app/core/common/words.h"
#include "app/ui/controls/layout.h"

namespace quillomar::app {

/// The bar at the top of a page: its title and, at the end, what can be done. The button before the title,
/// named NAME-back, emits `back()`.
class TopBar : public QWidget {
    Q_OBJECT
 public:
    TopBar(const char* name, Words title, const std::vector<QWidget*>& actions = {});

 Q_SIGNALS:
    void back();

 protected:
    void paintEvent(QPaintEvent* event) override;
};

/// The bar at the left of the window: where one can go, and below a line the account.
class SideRail : public QWidget {
    Q_OBJECT
 public:
    SideRail(const std::vector<Item>& upper, const std::vector<Item>& lower);

 protected:
    void paintEvent(QPaintEvent* event) override;
};

}  // namespace quillomar::app
