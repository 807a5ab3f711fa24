#pragma once

#include <QTimer>

#include "app/core/app/app.h"
#include "app/ui/controls/app_switch.h"

namespace quillomar::app {

/// Lets this computer be controlled, and shows whether it is allowed, wherever it stands. When the account
/// wants the person's code for it, it asks for that.
class AllowSwitch : public AppSwitch {
    Q_OBJECT
 public:
    AllowSwitch(const char* name, Words words, App& app);

 Q_SIGNALS:
    /// The change didn't come about.
    void failed(Words why);

 protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

 private:
    void refresh();
    QFuture<void> allow(bool on);

    App& app_;
    QTimer look_;  ///< it can change without the app
};

}  // namespace quillomar::app
