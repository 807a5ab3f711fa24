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

#include "app/core/common/words.h"

namespace quillomar::app {

class AccountSessionManager;

/// Why this computer isn't what the person wants it to be.
struct HostHelperError {
    Words message = {};       ///< for the person; nothing for a failure that nobody foresaw
    std::string detail = {};  ///< of such a one, for the log

    Words text() const;
};
template <typename T>
using HostResult = std::expected<T, HostHelperError>;

struct HelperRunResult {
    int exit_code = 0;
    std::string output = {};
    std::string errors = {};
};
/// Runs a program with these arguments and what it reads. It is finished also when the app ends meanwhile.
QFuture<HostResult<HelperRunResult>> run_host_helper(const QString& program, const QStringList& arguments,
                                                     const QString& input);

/// What the service manager says of the daemon.
struct HelperServiceStatus {
    bool installed = false;  ///< thus it starts with each login
    bool running = false;
    std::optional<int> pid = {};
    bool operator==(const HelperServiceStatus&) const = default;
};

/// What the system lets the daemon do.
struct HostPermissionProbe {
    bool screen_granted = false;
    bool input_granted = false;
    bool probed = false;  ///< else nobody knows
    bool operator==(const HostPermissionProbe&) const = default;
};

/// How controllers are let in, besides those that the account trusts.
enum class HostAuthModeOption { AccountTrust, PermanentPassword, OneTime };
struct HostAuthStatus {
    HostAuthModeOption mode = HostAuthModeOption::AccountTrust;
    bool password_set = false;
    std::int64_t one_time_active = 0;  ///< codes that somebody can still use
    std::string source = {};           ///< "env": an older launch agent's settings hold
    bool operator==(const HostAuthStatus&) const = default;
};

struct IssuedOneTimeCode {
    std::string code;
    std::int64_t expires_at_ms = 0;  ///< since the Unix epoch
};

/// The host program, by which this computer is controlled, asked through its command line.
class HostHelper : public QObject {
 public:
    using Run = std::function<decltype(run_host_helper)>;
    explicit HostHelper(AccountSessionManager& account, Run run = run_host_helper);

    /// Makes a service of the daemon that trusts the account of whoever is signed in.
    QFuture<HostResult<void>> enable_hosting();
    QFuture<HostResult<void>> disable_hosting();
    QFuture<HostResult<HelperServiceStatus>> read_helper_service_status();
    QFuture<HostPermissionProbe> probe_host_permissions();

    QFuture<HostResult<HostAuthStatus>> read_host_auth_config();
    /// A password, of eight characters at least, goes with PermanentPassword alone.
    QFuture<HostResult<void>> set_host_auth_mode(HostAuthModeOption mode, QString password = {});
    QFuture<HostResult<IssuedOneTimeCode>> issue_one_time_code();

 private:
    HostResult<QString> locate_host_helper();
    QFuture<HostResult<HelperRunResult>> run(const QStringList& arguments, const QString& input = {});
    /// Gives the JSON object that the program prints.
    QFuture<HostResult<std::string>> run_auth_config(QStringList arguments, QString input = {});

    AccountSessionManager& account_;
    const Run run_;
    QString program_;  // once it has been found
};

/// The app runs from the read-only place where the system puts what was just downloaded. No service can be
/// made of it there.
bool is_app_translocated();
extern const Text kMoveToApplications;

}  // namespace quillomar::app
