#pragma once

#include "app/core/app/app.h"
#include "app/core/hosting/host_settings.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/hosting/allow_switch.h"
#include "app/ui/hosting/host_row.h"
#include "app/ui/hosting/host_status_widgets.h"

namespace quillomar::app {

/// Lets the user allow this computer to be controlled, and choose how controllers are authorized.
class HostSettingsPage : public QWidget {
    Q_OBJECT
 public:
    explicit HostSettingsPage(App& app);

 private:
    QWidget* make_allow_card();
    QWidget* make_id_card();
    QWidget* make_auth_card();
    QWidget* make_registration_card();
    QWidget* make_log_section();

    void refresh();
    void show_error();
    void refresh_service();
    void refresh_id();
    void refresh_auth();
    void refresh_registration();

    QFuture<void> choose_host_auth_mode(HostAuthModeOption mode);
    QFuture<void> issue_one_time_code();
    void register_host();

    App& app_;
    HostSettings settings_;

    MacButton* const recheck_;
    AlertPill* const error_;
    StatusChipRow* const chips_;
    AllowSwitch* const allowed_;
    Label* const service_state_;
    DesktopNote* const desktop_note_;
    RuntimeStatusCard* const runtime_;

    DisplayIdText* const access_id_;
    QWidget* const access_id_row_;
    CopyableValueRow* const host_id_;
    Label* const id_hint_;

    Label* const old_config_;
    Label* const no_auth_;
    HostRow* const account_trust_;
    HostRow* const permanent_password_;
    HostRow* const one_time_;
    MacButton* const issue_code_;
    QWidget* const issue_row_;

    RegistrationStatusRow* const registration_;
    MacButton* const register_;

    HostRow* const log_toggle_;
    DaemonLogBox* const log_;
};

}  // namespace quillomar::app
