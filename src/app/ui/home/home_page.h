#pragma once

#include <QTimer>

#include "app/core/app/app.h"
#include "app/ui/controls/scroll_page.h"
#include "app/ui/controls/status.h"

namespace quillomar::app {

class PullToRefresh;

/// The first page for a signed-in user: how others reach this computer, and the devices to connect to. While
/// it is visible, the list of devices is kept up to date.
class HomePage : public QWidget {
    Q_OBJECT
 public:
    /// `messages` is at the top of the page, `this_device` next to the devices. `status_bar` is at the
    /// bottom, and hidden while there is an urgent notice.
    HomePage(App& app, QWidget* messages, QWidget* this_device, QWidget* status_bar);

 protected:
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void changeEvent(QEvent* event) override;

 private:
    void refresh();
    void update_first_frame_size();
    std::optional<StatusStripItem> notice() const;

    App& app_;
    QBoxLayout* const panels_;
    QVBoxLayout* const content_;
    ScrollArea* const body_;
    PullToRefresh* const pull_;
    StatusStrip* const notice_;
    QWidget* const status_bar_;
    QTimer reload_;
};

}  // namespace quillomar::app
