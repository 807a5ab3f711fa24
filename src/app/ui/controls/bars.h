#pragma once

#include <QWidget>
#include <vector>

#include "app/core/common/localized_text.h"
#include "app/ui/controls/layout.h"

namespace quillomar::app {

/// The bar at the top of a page: a back button, the title and, at the right end, the page's actions. The back
/// button is named NAME-back and emits `back()`.
class TopBar : public QWidget {
    Q_OBJECT
 public:
    TopBar(const char* name, LocalizedText title, const std::vector<QWidget*>& actions = {});

 Q_SIGNALS:
    void back();

 protected:
    void paintEvent(QPaintEvent* event) override;
};

/// The bar at the left edge of the window: links to pages at the top and, below a line, the account.
class SideRail : public QWidget {
    Q_OBJECT
 public:
    SideRail(const std::vector<LayoutItem>& upper, const std::vector<LayoutItem>& lower);

 protected:
    void paintEvent(QPaintEvent* event) override;
};

}  // namespace quillomar::app
