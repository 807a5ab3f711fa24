#pragma once

#include "app/core/app/app.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/hosting/allow_switch.h"
#include "app/ui/hosting/grant_expiry_banner.h"

namespace quillomar::app {

/// Creates the home page's card about this computer. The card updates itself.
QWidget* make_this_device_panel(App& app);

/// Shows how others can connect to this computer, and whether they are allowed to.
class ThisDevicePanel : public QWidget {
    Q_OBJECT
 public:
    explicit ThisDevicePanel(App& app);

 private:
    class AccessId;
    void refresh();
    void refresh_password();
    /// Reports the result even if the user has left the page with the switch: this panel exists as long as a
    /// user is signed in.
    void hosting_settled(bool on, const HostHelperError* failure);
    /// Asks once for the verification code, if the account requires one for a host that the user has just
    /// allowed. Does so only on the home page and the hosting page: elsewhere, a session may have the
    /// keyboard.
    void ask_for_code();
    QFuture<void> refresh_desktop_note();
    void open_host_settings() { app_.navigator.show(Page::HostSettings); }

    App& app_;
    GrantExpiryBanner* const grant_;
    AccessId* const access_id_;
    QWidget* const access_id_row_;     ///< access ID and its copy button
    QWidget* const no_access_id_row_;  ///< shown instead while there is no access ID
    Label* const no_access_id_;
    Label* const password_;
    IconButton* const eye_;
    bool show_password_status_ = false;
    /// True after the user has allowed remote control, until the dialog for the code has been shown.
    bool code_prompt_pending_ = false;
    DesktopNote* const desktop_note_;
    AppSwitch* const unattended_;
    Label* const technical_id_;
    Label* const trust_;
};

}  // namespace quillomar::app
