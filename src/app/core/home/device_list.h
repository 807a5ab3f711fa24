#pragma once

#include <QFuture>
#include <QObject>
#include <optional>
#include <set>

#include "app/core/account/api_error.h"
#include "app/core/account/registration.h"
#include "app/core/account/shared_work.h"
#include "app/core/common/library.h"
#include "app/core/common/localized_text.h"
#include "app/core/connect/connect_target.h"

namespace quillomar::app {

/// Shown if the list can't be loaded, regardless of the reason.
inline constexpr Text kDevicesNotLoaded{u"Failed to load devices. Check your network and try again.",
                                        u"设备加载失败。请检查网络后重试。",
                                        u"裝置載入失敗。請檢查網路後再試一次。"};

class AccountDialogs;
class AccountSessionManager;

/// The account's computers, as the account service listed them last. Empty while no user is signed in.
class DeviceList : public QObject {
    Q_OBJECT
 public:
    DeviceList(Library& library, AccountSessionManager& account, AccountDialogs& dialogs,
               Registration& registration);

    /// The devices without this computer, and all hosts with their access ids, both in the service's order.
    const KnownComputers& known() const { return known_; }

    /// Requests the list for a user who waits for it. The previous list stays until the answers have arrived.
    QFuture<void> load_device_list();
    bool loading() const { return loading_; }
    /// Requests the list without showing it. If that fails, the list and its error stay as they are.
    QFuture<void> refresh_in_background();
    /// Returns the reason why the last load has failed, or an empty text.
    const LocalizedText& error() const { return error_; }
    /// Returns the reason why other computers don't list this one, or an empty text.
    const LocalizedText& registration_notice() const { return registration_notice_; }

    /// A load that takes longer has failed. Otherwise, "Retry" would wait for the same silent service.
    std::chrono::milliseconds timeout = std::chrono::seconds(15);

 Q_SIGNALS:
    void changed();
    void loaded();

 private:
    /// Replies of the account service, and ids of this computer.
    struct Answers {
        bridge::AccountDeviceListResult devices = {};
        ApiResult<std::vector<PortalHostRecord>> hosts = {};
        std::optional<DeviceRegistrationResult> registration = {};
        std::set<std::string> own_ids = {};
    };
    QFuture<void> load();
    QFuture<Answers> request_all();
    QFuture<std::set<std::string>> ids_of_this_computer();
    void end_load(LocalizedText error);
    void forget();

    Library& library_;
    AccountSessionManager& account_;
    AccountDialogs& dialogs_;
    Registration& registration_;
    KnownComputers known_;
    bool loading_ = false;
    LocalizedText error_;
    LocalizedText registration_notice_;
    SharedWork<void> load_;
};

}  // namespace quillomar::app
