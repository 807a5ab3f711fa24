#pragma once

#include <QFuture>
#include <QObject>
#include <optional>
#include <string>

#include "app/core/account/shared_work.h"
#include "app/core/common/library.h"
#include "base/debug_form.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {

class AccountSessionManager;

struct DeviceRegistrationResult {
    enum class State { Registered, PendingApproval, OwnershipConflict, QuotaExceeded, NetworkError, Failed };
    State state = State::Registered;
    std::string device_id = {};  ///< empty if it couldn't be determined
    std::string message = {};    ///< why the device isn't registered
};

/// The registration of this computer as a host of the account.
struct HostRegistration {
    enum class State { Idle, InProgress, Registered, Failed, Unavailable };
    State state = State::Idle;
    std::string error = {};   ///< code or message of the last failure, until a registration succeeds
    bool needs_totp = false;  ///< true if the account requires a six-digit code for the registration
};

/// Registers this computer with the signed-in user's account: as a device, and as a host if it can be
/// controlled.
class Registration : public QObject {
    Q_OBJECT
 public:
    Registration(Library& library, AccountSessionManager& account);

    /// Registers this computer as a device. Returns std::nullopt if no user is signed in. If a registration
    /// is already in progress, waits for it and returns its result.
    QFuture<std::optional<DeviceRegistrationResult>> register_device_once();
    /// Registers this computer as a host if it can be controlled. Also converts a controller key that an
    /// older version has stored. If this is already in progress, waits for it.
    QFuture<void> run_trust_startup_once();
    /// Registers a host with an account that requires a code from the user's authenticator for that. Errors
    /// are codes.
    QFuture<Outcome<std::string>> register_host_with_code(QString totp_code);

    /// Returns the id of this computer in the account's list of devices.
    const std::string& this_device_id() const { return this_device_id_; }
    const HostRegistration& host() const { return host_; }

 Q_SIGNALS:
    void changed();

 private:
    using Result = std::optional<DeviceRegistrationResult>;

    QFuture<void> register_all();
    QFuture<Result> register_local_device(bridge::AccountSession session);
    QFuture<std::expected<std::string, std::string>> resolve_local_device_id();
    QFuture<void> run_trust_startup(bridge::AccountSession session);
    QFuture<Outcome<std::string>> register_host(bridge::AccountSession session, QString totp_code = {});
    QFuture<void> migrate_to_session_custody();
    void set_host(HostRegistration host);

    Library& library_;
    AccountSessionManager& account_;
    std::string this_device_id_;
    HostRegistration host_;
    SharedWork<Result> device_registration_;
    SharedWork<void> trust_startup_;
};

}  // namespace quillomar::app
