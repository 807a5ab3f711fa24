#pragma once

#include <QFuture>
#include <QObject>
#include <optional>

#include "app/core/account/registration.h"
#include "app/core/common/library.h"
#include "app/core/connect/connect_target.h"
#include "app/core/hosting/host_helper.h"

namespace quillomar::app {

/// The state of this computer as a host: whether it can be controlled, its ids, and how controllers are
/// admitted. The functions return the state that was read last.
class ThisComputer : public QObject {
    Q_OBJECT
 public:
    ThisComputer(Library& library, AccountSessionManager& account, Registration& registration,
                 HostHelper::Run run_helper = run_host_helper);

    /// Returns std::nullopt if the service manager hasn't reported it yet.
    const std::optional<HelperServiceStatus>& service() const { return service_; }
    /// Returns std::nullopt if the host program is missing or has failed.
    const std::optional<HostAuthStatus>& auth() const { return auth_; }
    QFuture<void> refresh();
    /// Reads only service() and authorized_controllers(), which is quick. If that fails, they stay as they
    /// are.
    QFuture<void> refresh_service();
    /// Returns how many controllers of the account may connect, or std::nullopt while the daemon doesn't
    /// report it.
    const std::optional<std::int64_t>& authorized_controllers() const { return authorized_controllers_; }
    /// Returns the error of the last refresh(), if any.
    const std::optional<HostHelperError>& read_error() const { return read_error_; }

    // Identity

    /// Returns the host's technical id. Empty until hosting has been enabled for the first time.
    const std::string& host_id() const { return host_id_; }
    /// Returns true until the id has been read.
    bool identity_loading() const { return identity_loading_; }
    const std::string& identity_error() const { return identity_error_; }

    /// Returns the account's entry for this computer, or nullptr if it isn't one of the account's hosts.
    const PortalHostRecord* host_record() const;
    /// Returns the eight digits that other users enter to connect to this computer. Empty if there are none.
    QString access_id() const;
    bool hosts_loading() const { return hosts_loading_; }
    const std::string& hosts_error() const { return hosts_error_; }
    /// Requests the account's hosts, which provide host_record() and access_id().
    QFuture<void> load_host_alias();
    /// Accepts a list of the account's hosts that another part of the app has loaded.
    void update_account_hosts(std::vector<PortalHostRecord> hosts);

    // User actions. While busy() returns true, no other action may start.

    bool busy() const { return busy_; }
    /// Enables or disables hosting. Once it is enabled, the computer is also registered as a host of the
    /// account; see `Registration` for errors.
    QFuture<HostResult<void>> set_hosting_enabled(bool on);
    QFuture<HostResult<void>> set_host_auth_mode(HostAuthModeOption mode, QString password = {});
    /// Creates a code that is valid for ten minutes.
    QFuture<HostResult<IssuedOneTimeCode>> issue_one_time_code();

    QFuture<HostPermissionProbe> probe_host_permissions() { return helper_.probe_host_permissions(); }

 Q_SIGNALS:
    void changed();
    /// Emitted when set_hosting_enabled() has finished. `failure` is nullptr if it has succeeded.
    void hosting_settled(bool on, const HostHelperError* failure);

 private:
    void set_service(const HelperServiceStatus& service);
    QFuture<void> report_end_of_hosting();
    QFuture<void> read_identity();
    QFuture<void> request_hosts();
    void set_account_hosts(std::vector<PortalHostRecord> hosts);
    QFuture<void> register_with_key();
    void registration_changed();
    bool belongs_to_another_account() const;
    QFuture<void> adopt_service();
    template <typename T>
    QFuture<T> finish(QFuture<T> action);

    Library& library_;
    AccountSessionManager& account_;
    Registration& registration_;
    HostHelper helper_;
    std::optional<HelperServiceStatus> service_;
    std::optional<std::int64_t> authorized_controllers_;
    std::optional<HostAuthStatus> auth_;
    std::optional<HostHelperError> read_error_;
    std::string host_id_;
    std::string identity_error_;
    bool identity_loading_ = true;
    std::vector<PortalHostRecord> hosts_;
    std::string hosts_error_;
    bool hosts_loading_ = false;
    bool busy_ = false;
    int actions_ = 0;  ///< number of user actions so far
    bool registered_ = false;
    SharedWork<void> hosts_request_;
};

}  // namespace quillomar::app
