#pragma once

#include <QTimer>

#include "app/core/hosting/host_files.h"
#include "app/core/hosting/this_computer.h"

namespace quillomar::app {

/// The state of the hosting page that ThisComputer doesn't have. Updates the daemon's status periodically
/// during its lifetime.
class HostSettings : public QObject {
    Q_OBJECT
 public:
    explicit HostSettings(ThisComputer& computer);

    /// Returns the reason why the last action or check has failed.
    LocalizedText error() const;
    void set_error(LocalizedText error);
    /// Clears the error and reads everything again.
    QFuture<void> refresh_host_settings();

    const std::optional<HostRuntimeStatus>& runtime() const { return runtime_; }
    const std::optional<HostPermissionProbe>& permissions() const { return permissions_; }
    QFuture<void> refresh_permissions();

    /// Starts or stops reading the log. It is read only while it is visible.
    void set_daemon_log_expanded(bool expanded);
    bool daemon_log_expanded() const { return log_timer_.isActive(); }
    const QStringList& log_lines() const { return log_lines_; }

    QFuture<void> set_host_auth_mode(HostAuthModeOption mode, QString password = {});
    QFuture<std::optional<IssuedOneTimeCode>> issue_one_time_code();

 Q_SIGNALS:
    void changed();

 private:
    void read_runtime();
    QFuture<void> refresh_daemon_log();

    ThisComputer& computer_;
    LocalizedText error_;
    std::optional<HostRuntimeStatus> runtime_;
    std::optional<HostPermissionProbe> permissions_;
    QStringList log_lines_;
    QTimer poll_timer_;
    QTimer log_timer_;
    QFuture<void> log_read_;
};

}  // namespace quillomar::app
