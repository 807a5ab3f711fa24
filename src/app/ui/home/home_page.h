#pragma once

#include "app/core/app/app.h"
#include "app/ui/controls/scroll_page.h"
#include "app/ui/controls/status.h"

namespace quillomar::app {

class PullToRefresh;

/// What a signed-in person sees first: how others reach this computer, and the devices to connect to.
class HomePage : public QWidget {
    Q_OBJECT
 public:
    /// Others make the card about this device, and the bar at the bottom that gives way to urgent notices.
    HomePage(App& app, QWidget* this_device, QWidget* status_bar);

 protected:
    void resizeEvent(QResizeEvent* event) override;

 private:
    void refresh();
    void tell_view_size();
    std::optional<StatusStripItem> notice() const;

    App& app_;
    QBoxLayout* const panels_;
    QVBoxLayout* const content_;
    ScrollArea* const body_;
    PullToRefresh* const pull_;
    StatusStrip* const notice_;
    QWidget* const status_bar_;
};

}  // namespace quillomar::app
