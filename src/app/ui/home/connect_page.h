#pragma once

#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

class LeftRail;

/// First page while no user is signed in.
class ConnectPage : public QWidget {
    Q_OBJECT
 public:
    /// `this_computer` is at the top of the page, `status_bar` at the bottom.
    ConnectPage(App& app, QWidget* this_computer, QWidget* status_bar);

 protected:
    void resizeEvent(QResizeEvent* event) override;

 private:
    LeftRail* const rail_;
    QWidget* settings_button_;  // only in narrow windows, which have no rail
};

}  // namespace quillomar::app
