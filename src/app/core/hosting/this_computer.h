#pragma once

#include <QFuture>
#include <QObject>
#include <optional>

#include "app/core/account/registration.h"
#include "app/core/common/library.h"
#include "app/core/connect/connect_target.h"
#include "app/core/hosting/host_helper.h"

namespace quillomar::app {

/// This computer as one that others control: whether they may, how they find it and how they are let in. All
/// is as it was read last.
class ThisComputer : public QObject {
    Q_OBJECT
 public:
    ThisComputer(Library& library, AccountSessionManager& account, Registration& registration,
                 HostHelper::Run run_helper = run_host_helper);

    /// Nothing while that can't be told.
    const std::optional<HelperServiceStatus>& service() const { return service_; }
    /// Nothing while there is no host program that could tell.
    const std::optional<HostAuthStatus>& auth() const { return auth_; }
    QFuture<void> refresh();
    /// Reads only service() and authorized_controllers(), which is quick. If that fails, they stay as they
    /// are.
    QFuture<void> refresh_service();
    /// Returns how many controllers of the account may connect, or std::nullopt while the daemon doesn't
    /// report it.
    const std::optional<std::int64_t>& authorized_controllers() const { return authorized_controllers_; }
    /// Why the last refresh couldn't read all of it.
    const std::optional<HostHelperError>& read_error() const { return read_error_; }

    // Who it is

    /// The host's technical id. It has one once it has been allowed to be controlled.
    const std::string& host_id() const { return host_id_; }
    /// Whether it has one isn't known yet.
    bool identity_loading() const { return identity_loading_; }
    const std::string& identity_error() const { return identity_error_; }

    /// What the account knows of it; null when it isn't one of the account's hosts.
    const PortalHostRecord* host_record() const;
    /// The eight digits that people type to reach it; empty while it has none.
    QString access_id() const;
    bool hosts_loading() const { return hosts_loading_; }
    const std::string& hosts_error() const { return hosts_error_; }
    /// Asks the account for that.
    QFuture<void> load_host_alias();
    /// What somebody else has asked for.
    void take_account_hosts(std::vector<PortalHostRecord> hosts);

    // What the person changes. While it is busy nothing else can be changed.

    bool busy() const { return busy_; }
    /// Switched on, it becomes one of the account's hosts, too, or `Registration` tells why not.
    QFuture<HostResult<void>> set_hosting_enabled(bool on);
    QFuture<HostResult<void>> set_host_auth_mode(HostAuthModeOption mode, QString password = {});
    /// Good for ten minutes.
    QFuture<HostResult<IssuedOneTimeCode>> issue_one_time_code();

    QFuture<HostPermissionProbe> probe_host_permissions() { return helper_.probe_host_permissions(); }

 Q_SIGNALS:
    void changed();
    /// Emitted when set_hosting_enabled() has finished. `failure` is nullptr if it has succeeded.
    void hosting_settled(bool on, const HostHelperError* failure);

 private:
    QFuture<void> read_identity();
    QFuture<void> ask_for_hosts();
    void set_account_hosts(std::vector<PortalHostRecord> hosts);
    QFuture<void> register_with_key();
    void registration_changed();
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
    bool registered_ = false;
    SharedWork<void> asking_for_hosts_;
};

}  // namespace quillomar::app
