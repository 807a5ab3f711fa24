#pragma once

#include <QTimer>

#include "app/core/app/app.h"
#include "app/ui/controls/app_switch.h"

namespace quillomar::app {

/// Lets this computer be controlled, and shows whether it is allowed, wherever it stands. What has become of
/// it ThisComputer tells: the page may be gone by then.
class AllowSwitch : public AppSwitch {
    Q_OBJECT
 public:
    AllowSwitch(const char* name, Words words, App& app);

 protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

 private:
    void refresh();

    App& app_;
    QTimer look_;  ///< it can change without the app
};

}  // namespace quillomar::app
