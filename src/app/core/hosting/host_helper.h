#pragma once

#include <QFuture>
#include <QObject>
#include <QString>
#include <QStringList>
#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>

#include "app/core/common/localized_text.h"

namespace quillomar::app {

class AccountSessionManager;

/// The reason why an action on the host daemon has failed.
struct HostHelperError {
    LocalizedText message = {};  ///< text for the user; empty for unexpected failures
    std::string detail = {};     ///< details of an unexpected failure, for the log

    LocalizedText text() const;
};
template <typename T>
using HostResult = std::expected<T, HostHelperError>;

struct HelperRunResult {
    int exit_code = 0;
    std::string output = {};
    std::string errors = {};
};
/// Runs a program with these arguments and this standard input. The program continues even if the app exits.
QFuture<HostResult<HelperRunResult>> run_host_helper(const QString& program, const QStringList& arguments,
                                                     const QString& input);

/// The daemon's status as reported by the service manager.
struct HelperServiceStatus {
    bool installed = false;  ///< if true, it starts with each login
    bool running = false;
    std::optional<int> pid = {};
    bool operator==(const HelperServiceStatus&) const = default;
};

/// The permissions that the operating system has granted to the daemon.
struct HostPermissionProbe {
    bool screen_granted = false;
    bool input_granted = false;
    bool probed = false;       ///< false if the permissions couldn't be determined
    bool wayland = false;      ///< true if the desktop can be captured although it is a Wayland desktop
    bool x11_offered = false;  ///< true if the user can select an X11 session on the login screen
    bool locks_with_login_screen = false;  ///< true if controllers can't see the lock screen
    bool operator==(const HostPermissionProbe&) const = default;
};

/// The way in which controllers are admitted, in addition to those that the account trusts.
enum class HostAuthModeOption { AccountTrust, PermanentPassword, OneTime };
struct HostAuthStatus {
    HostAuthModeOption mode = HostAuthModeOption::AccountTrust;
    bool password_set = false;
    std::int64_t one_time_active = 0;  ///< number of unused codes
    std::string source = {};           ///< "env" if the settings come from an older launch agent
    bool operator==(const HostAuthStatus&) const = default;
};

struct IssuedOneTimeCode {
    std::string code;
    std::int64_t expires_at_ms = 0;  ///< since the Unix epoch
};

/// Controls the host program, which makes this computer available to others, through its command line.
class HostHelper : public QObject {
 public:
    using Run = std::function<decltype(run_host_helper)>;
    explicit HostHelper(AccountSessionManager& account, Run run = run_host_helper);

    /// Installs the daemon as a service that trusts the signed-in user's account. If this computer belongs to
    /// another account, the service trusts the same account as before it was removed.
    QFuture<HostResult<void>> enable_hosting(bool belongs_to_another_account = false);
    QFuture<HostResult<void>> disable_hosting();
    /// Returns true if the installed service trusts another account than this one.
    static bool service_trusts_another_account(const std::string& account_id);
    QFuture<HostResult<HelperServiceStatus>> read_helper_service_status();
    QFuture<HostPermissionProbe> probe_host_permissions();

    QFuture<HostResult<HostAuthStatus>> read_host_auth_config();
    /// Pass a password, of at least eight characters, with PermanentPassword only.
    QFuture<HostResult<void>> set_host_auth_mode(HostAuthModeOption mode, QString password = {});
    QFuture<HostResult<IssuedOneTimeCode>> issue_one_time_code();

 private:
    HostResult<QString> locate_host_helper();
    QFuture<HostResult<HelperRunResult>> run(const QStringList& arguments, const QString& input = {});
    /// Returns the JSON object that the program has printed.
    QFuture<HostResult<std::string>> run_auth_config(QStringList arguments, QString input = {});

    AccountSessionManager& account_;
    const Run run_;
    QString program_;  // empty until it has been found
};

/// Returns true if the app runs from the read-only location where macOS places recently downloaded apps. Its
/// daemon can't be installed as a service from there.
bool is_app_translocated();
extern const Text kMoveToApplications;

}  // namespace quillomar::app
