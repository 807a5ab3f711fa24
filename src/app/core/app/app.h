#pragma once

#include "app/core/account/account_dialogs.h"
#include "app/core/account/account_session_manager.h"
#include "app/core/account/controller_capability_store.h"
#include "app/core/account/registration.h"
#include "app/core/account/sub_accounts.h"
#include "app/core/app/start.h"
#include "app/core/common/navigator.h"
#include "app/core/connect/connector.h"
#include "app/core/home/device_list.h"
#include "app/core/home/favourites_store.h"
#include "app/core/hosting/this_computer.h"
#include "app/core/session/remote_sessions.h"
#include "app/core/session/session_registry.h"
#include "app/core/settings/codec_preference_store.h"
#include "app/core/settings/hardware_decode_support.h"
#include "app/core/settings/relay_nodes.h"
#include "app/core/settings/transmit_resolution_store.h"
#include "app/core/trust/trust_center.h"

namespace quillomar::app {

/// Owns all parts of the app's logic. They live as long as the app. The constructor connects parts that react
/// to changes of other parts.
class App : public QObject {
    Q_OBJECT
 public:
    explicit App(Library& library_);

    Library& library;
    Navigator navigator;
    AccountSessionManager account{library};
    AccountDialogs account_dialogs{account, navigator};
    Registration registration{library, account};
    ThisComputer this_computer{library, account, registration};
    DeviceList device_list{library, account, account_dialogs, registration};
    FavouritesStore favourites;
    ControllerCapabilityStore controller_capability{library};
    TrustCenter trust_center{library, account, controller_capability, navigator};
    HardwareDecodeSupport hardware_decode{library};
    CodecPreferenceStore codec_preference{library, hardware_decode};
    TransmitResolutionStore transmit_resolution;
    RelayNodes relay_nodes{library};
    SubAccounts sub_accounts{account};
    SessionRegistry sessions{library};
    RemoteSessions remote_sessions{library, navigator, sessions, transmit_resolution};
    Connector connector{library, account, controller_capability, sessions, navigator};
    Start start{*this};

    /// Call when the user closes the window. Ends the open sessions, or the app if there are none.
    void close_requested();
    /// Ends all sessions, wipes the controller keys and exits the process, after three seconds at the latest.
    /// Hosts that aren't notified of the end reject other controllers for half a minute.
    void end();

 Q_SIGNALS:
    void ending();

 private:
    QFuture<ControlPermission> read_permission();
    QFuture<void> wipe_controller_keys_on_exit();
    QFuture<void> end_in_order();

    bool ending_ = false;
};

}  // namespace quillomar::app
