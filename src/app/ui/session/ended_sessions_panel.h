#pragma once

#include <QWidget>
#include <map>

#include "app/core/app/app.h"

namespace quillomar::app {

/// Shows on the home page which sessions ended on their own, and why. Each message stays until the user
/// dismisses it or is connected again.
class EndedSessionsPanel : public QWidget {
    Q_OBJECT
 public:
    explicit EndedSessionsPanel(App& app);

 private:
    void refresh();

    App& app_;
    std::map<QString, QWidget*> cards_;  // by target
};

}  // namespace quillomar::app
