#pragma once

#include <QTimer>

#include "app/core/app/app.h"
#include "app/ui/controls/app_switch.h"
#include "app/ui/controls/label.h"

namespace quillomar::app {

inline constexpr Text kAllowRemoteControl{u"Allow remote control", u"允许远程控制", u"允許遠端控制"};

/// Explains next to the switch how this computer's desktop restricts remote control. Empty on most desktops.
class DesktopNote : public Label {
 public:
    explicit DesktopNote(const char* name) : Label(name, {}, kSmall) {}
    void show_permissions(const HostPermissionProbe& permissions);
};

/// Switch that allows this computer to be controlled. ThisDevicePanel reports errors, because the switch's
/// page may be closed before the change has finished.
class AllowSwitch : public AppSwitch {
    Q_OBJECT
 public:
    AllowSwitch(const char* name, LocalizedText text, App& app);

 protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

 private:
    void refresh();

    App& app_;
    /// Refreshes the state, because the service can also be installed and removed without the app.
    QTimer refresh_timer_;
};

}  // namespace quillomar::app
