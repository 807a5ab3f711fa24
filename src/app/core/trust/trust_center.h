#pragma once

#include <QFuture>
#include <QObject>
#include <functional>
#include <optional>

#include "app/core/common/stage.h"
#include "app/core/trust/device_grants.h"
#include "client/bridge/trust_records.h"

namespace quillomar::app {

class ControllerCapabilityStore;

enum class ControllerKeyRecoveryStatus { Declined, Submitted, GrantFailed, RegenerateFailed };
/// What became of the attempt to replace this device's controller key.
struct KeyRecoveryOutcome {
    ControllerKeyRecoveryStatus status = ControllerKeyRecoveryStatus::Declined;
    std::optional<std::string> backup_path = {};  ///< where the old key's record is now
    std::string detail = {};                      ///< why it failed
};

/// The code of the error when it can't be told for which account a key would be.
inline constexpr const char* kNoProfile = "no_profile";

/// All that is known of this device's controller key and of the account's permission for it.
struct TrustCenterState {
    bool key_known = false;  ///< whether there is a key has been found out
    std::optional<bridge::ControllerKeySummary> controller_key = {};
    std::optional<DeviceGrant> grant = {};
    bool governance = false;                    ///< the key governs the account and has no grant
    std::optional<HostAccessScope> scope = {};  ///< what it may reach then
    bool missing_configuration = false;         ///< the service can't issue grants
    bool tenant_admin_required = false;         ///< the signed-in person may not approve grants

    bool loaded = false;  ///< the last load of the grants has succeeded
    bool loading = false;
    bool generating = false;
    bool requesting = false;
    bool approving = false;
    bool recovering = false;

    std::optional<GrantActionError> load_error = {};
    std::optional<bridge::TrustBridgeErrorInfo> generate_error = {};  ///< or kNoProfile
    std::optional<GrantActionError> action_error = {};
    std::optional<std::string> approval_status = {};
};

/// Makes this device a controller: gives it a key, and gets the account's permission for that. What a person
/// has begun goes on when they leave the page; with each sign-in and sign-out all begins anew.
class TrustCenter : public QObject {
    Q_OBJECT
 public:
    TrustCenter(Library& library, AccountSessionManager& account, ControllerCapabilityStore& hardware,
                Stage& stage);

    const TrustCenterState& state() const { return state_; }
    DeviceGrantState panel_grant_state() const;
    /// The signed-in person can approve with the code of their own authenticator.
    bool can_approve_here() const;
    /// This key can get no permission any more, or none from this account. A new one can.
    bool can_recover_revoked_key() const;

    /// The page opens, or is refreshed: what went wrong last time is forgotten, and all is read again.
    QFuture<void> open();
    /// Reads which key there is, and its grants.
    QFuture<void> refresh_trust_center();
    QFuture<void> refresh_grants();

    QFuture<void> generate_from_page();
    QFuture<void> request_grant_from_page();
    /// False when the code can't be one: then nothing is done.
    bool approve_from_page(GrantDecision decision, const QString& totp_code);
    QFuture<void> recover_revoked_key();

    /// For a connection that failed because this device's key can't be used: offers a new key. Gives nothing
    /// when the person doesn't want one. The failure's text is for everybody, the details are for experts.
    QFuture<std::optional<KeyRecoveryOutcome>> recover_controller_key(Words failure, QString details);

    /// For the home page, after its list has loaded.
    QFuture<void> read_home_grant();
    /// What the home page warns of. Nothing while the grant isn't known.
    GrantExpiry home_grant_expiry() const;

 Q_SIGNALS:
    void changed();

 private:
    struct KeyRecoverySteps {
        Question confirm;
        Words progress;                      ///< a notice while the key is made
        std::function<bool()> still_wanted;  ///< asked again after the person has confirmed
    };
    QFuture<KeyRecoveryOutcome> run_key_recovery(KeyRecoverySteps steps);
    QFuture<void> decide(GrantDecision decision, std::string totp_code);

    bool is_of(std::int64_t generation) const;
    void begin_anew();
    void take_key(const std::optional<bridge::ControllerKeySummary>& key);
    std::string device_key() const;
    bool is_key_of_another_account() const;
    std::string controller_label() const;

    Library& library_;
    AccountSessionManager& account_;
    ControllerCapabilityStore& hardware_;
    Stage& stage_;
    DeviceGrants grants_;
    TrustCenterState state_;
    std::int64_t generation_ = 0;  ///< of the session that the state belongs to
};

}  // namespace quillomar::app
