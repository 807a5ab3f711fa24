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
    std::string device_id = {};  ///< empty when it couldn't be found out
    std::string message = {};    ///< why it isn't registered
};
DEBUG_ENUM(DeviceRegistrationResult::State, Registered, PendingApproval, OwnershipConflict, QuotaExceeded,
           NetworkError, Failed)

/// This computer as a host of the account.
struct HostRegistration {
    enum class State { Idle, InProgress, Registered, Failed, Unavailable };
    State state = State::Idle;
    std::string error = {};   ///< the code or text of the last failure, until a registration succeeds
    bool needs_totp = false;  ///< the account wants a six-digit code for it
};

/// Makes this computer known to the account of whoever signs in: as one of its devices, and as a host if it
/// can be controlled.
class Registration : public QObject {
    Q_OBJECT
 public:
    Registration(Library& library, AccountSessionManager& account);

    /// Nothing when nobody is signed in. Who asks while it runs shares the answer, as below.
    QFuture<std::optional<DeviceRegistrationResult>> register_device_once();
    /// Also moves an old controller key to where it is kept now.
    QFuture<void> run_trust_startup_once();
    /// For an account that wants the code of the person's authenticator before it takes a new host. The error
    /// is the code of what failed.
    QFuture<Outcome<std::string>> register_host_with_code(QString totp_code);

    /// The id under which this computer stands in the account's list of devices.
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
