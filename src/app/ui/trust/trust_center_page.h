#pragma once

#include "app/core/app/app.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/trust/controller_key_card.h"
#include "app/ui/trust/device_grant_panel.h"

namespace quillomar::app {

/// Lets the user set up this device for controlling others.
class TrustCenterPage : public QWidget {
    Q_OBJECT
 public:
    explicit TrustCenterPage(App& app);

 private:
    void refresh();
    void show_generate_error();

    App& app_;
    NoticeBox* const hardware_warning_;
    MacButton* const generate_;
    ControllerKeyCard* const key_;
    DeviceGrantPanel* const grant_;
    Label* const failure_title_;
    CopyableText* const failure_message_;
    Label* const failure_advice_;
    QWidget* const failure_;
};

}  // namespace quillomar::app
