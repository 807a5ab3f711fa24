#pragma once

#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

class LeftRail;

/// What is shown while nobody is signed in.
class ConnectPage : public QWidget {
    Q_OBJECT
 public:
    /// Others make the section about this computer, and the bar at the bottom.
    ConnectPage(App& app, QWidget* this_computer, QWidget* status_bar);

 protected:
    void resizeEvent(QResizeEvent* event) override;

 private:
    LeftRail* const rail_;
    QWidget* actions_;  // in place of the rail where there is no room for it
};

}  // namespace quillomar::app
