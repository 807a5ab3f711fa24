#pragma once

#include <QFuture>
#include <QObject>
#include <functional>
#include <optional>

#include "app/core/common/navigator.h"
#include "app/core/trust/device_grants.h"
#include "client/bridge/trust_records.h"

namespace quillomar::app {

class ControllerCapabilityStore;

enum class ControllerKeyRecoveryStatus { Declined, Submitted, GrantFailed, RegenerateFailed };
/// The result of an attempt to replace this device's controller key.
struct KeyRecoveryOutcome {
    ControllerKeyRecoveryStatus status = ControllerKeyRecoveryStatus::Declined;
    std::optional<std::string> backup_path = {};  ///< where the old key's record was moved to
    std::string detail = {};                      ///< reason of a failure
};

/// Error code for a key that can't be created because the signed-in account isn't known.
inline constexpr const char* kNoProfile = "no_profile";

/// The state of this device's controller key, and of the account's permission for it.
struct TrustCenterState {
    bool key_known = false;  ///< true once the client library has reported whether there is a key
    std::optional<bridge::ControllerKeySummary> controller_key = {};
    std::optional<DeviceGrant> grant = {};
    bool governance = false;                    ///< the key governs the account, and therefore has no grant
    std::optional<HostAccessScope> scope = {};  ///< hosts that a governing key may access
    bool missing_configuration = false;         ///< the service isn't able to issue grants
    bool tenant_admin_required = false;         ///< the signed-in user may not approve grants

    bool loaded = false;  ///< the grants were loaded successfully last time
    bool loading = false;
    bool generating = false;
    bool requesting = false;
    bool approving = false;
    bool recovering = false;

    std::optional<GrantActionError> load_error = {};
    std::optional<bridge::TrustBridgeErrorInfo> generate_error = {};  ///< may have the code kNoProfile
    std::optional<GrantActionError> action_error = {};
    std::optional<std::string> approval_status = {};
};

/// Turns this device into a controller: creates its key, and requests the account's permission for it.
/// Operations continue if the user leaves the page. Each sign-in and sign-out resets the state.
class TrustCenter : public QObject {
    Q_OBJECT
 public:
    TrustCenter(Library& library, AccountSessionManager& account, ControllerCapabilityStore& hardware,
                Navigator& navigator);

    const TrustCenterState& state() const { return state_; }
    DeviceGrantState panel_grant_state() const;
    /// Returns true if the signed-in user can approve the grant with a code of their own authenticator.
    bool can_approve_here() const;
    /// Returns true if this key can't get a permission from this account any longer, but a new key can.
    bool can_recover_revoked_key() const;

    /// Clears earlier errors and reads everything again. Call it when the page is opened or refreshed.
    QFuture<void> open();
    /// Reads this device's key and its grants.
    QFuture<void> refresh_trust_center();
    QFuture<void> refresh_grants();

    QFuture<void> generate_from_page();
    QFuture<void> request_grant_from_page();
    /// Returns false, without any request, if the code can't be valid.
    bool approve_from_page(GrantDecision decision, const QString& totp_code);
    QFuture<void> recover_revoked_key();

    /// Offers to create a new key after a connection has failed because the current one can't be used.
    /// Returns std::nullopt if the user declines. `failure` is the message for the user, `details` are
    /// technical.
    QFuture<std::optional<KeyRecoveryOutcome>> recover_controller_key(LocalizedText failure, QString details);

    /// Call when the home page has loaded its list.
    QFuture<void> read_home_grant();
    /// Returns the expiry that the home page should warn about. Its kind is None if there is none, or if the
    /// grant isn't known.
    GrantExpiry home_grant_expiry() const;

 Q_SIGNALS:
    void changed();

 private:
    struct KeyRecoverySteps {
        Question confirm;
        LocalizedText progress;              ///< a notice while the key is created
        std::function<bool()> still_wanted;  ///< checked again after the user has confirmed
    };
    QFuture<KeyRecoveryOutcome> run_key_recovery(KeyRecoverySteps steps);
    QFuture<void> decide(GrantDecision decision, std::string totp_code);

    bool is_current(std::int64_t generation) const;
    void reset();
    void set_key(const std::optional<bridge::ControllerKeySummary>& key);
    std::string device_key() const;
    bool is_key_of_another_account() const;
    std::string controller_label() const;

    Library& library_;
    AccountSessionManager& account_;
    ControllerCapabilityStore& hardware_;
    Navigator& navigator_;
    DeviceGrants grants_;
    TrustCenterState state_;
    std::int64_t generation_ = 0;  ///< generation of the session that state_ belongs to
};

}  // namespace quillomar::app
