#pragma once

#include "app/core/app/app.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/hosting/allow_switch.h"
#include "app/ui/hosting/grant_expiry_banner.h"

namespace quillomar::app {

/// The home page's card about this computer. It looks after itself.
QWidget* make_this_device_panel(App& app);

/// How others connect to this computer, and whether they may.
class ThisDevicePanel : public QWidget {
    Q_OBJECT
 public:
    explicit ThisDevicePanel(App& app);

 private:
    class AccessId;
    void refresh();
    void refresh_password();
    void tell_hosting(bool on, const HostHelperError* failure);
    void open_host_settings() { app_.stage.show(Page::HostSettings); }

    App& app_;
    GrantExpiryBanner* const grant_;
    AccessId* const access_id_;
    QWidget* const reach_;     ///< the id with its button
    QWidget* const no_reach_;  ///< what to do while there is none
    Label* const password_;
    IconButton* const eye_;
    bool show_password_status_ = false;
    AppSwitch* const unattended_;
    Label* const technical_id_;
    Label* const trust_;
};

}  // namespace quillomar::app
