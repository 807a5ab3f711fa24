#include "app/ui/window/pages.h"

#include "app/ui/home/connect_page.h"
#include "app/ui/home/home_page.h"
#include "app/ui/home/session_status_bar.h"
#include "app/ui/hosting/host_identity_panel.h"
#include "app/ui/hosting/host_settings_page.h"
#include "app/ui/hosting/this_device_panel.h"
#include "app/ui/session/ended_sessions_panel.h"
#include "app/ui/session/sessions_page.h"
#include "app/ui/settings/settings_page.h"
#include "app/ui/sign_in/account_console_page.h"
#include "app/ui/start/start_page.h"
#include "app/ui/trust/trust_center_page.h"

namespace quillomar::app {

QWidget* make_page(Page page, App& app) {
    switch (page) {
        case Page::Start: return new StartPage(app);
        case Page::Connect:
            return new ConnectPage(app, new HostIdentityPanel(app), new SessionStatusBar(app));
        case Page::SignIn: return new AccountConsolePage(app);
        case Page::Home:
            return new HomePage(app, new EndedSessionsPanel(app), make_this_device_panel(app),
                                new SessionStatusBar(app));
        case Page::Sessions: return new SessionsPage(app);
        case Page::TrustCenter: return new TrustCenterPage(app);
        case Page::HostSettings: return new HostSettingsPage(app);
        case Page::Settings: return new SettingsPage(app);
    }
    std::unreachable();
}

}  // namespace quillomar::app
