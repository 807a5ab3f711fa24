#pragma once

#include <QFuture>
#include <QObject>
#include <QString>
#include <optional>
#include <string>

#include "app/core/common/library.h"
#include "app/core/trust/device_grant.h"

namespace quillomar::app {

class AccountSessionManager;

/// The reason why requesting, approving or rejecting a grant has failed.
struct GrantActionError {
    std::string code;  ///< a code of the account service, or one of the app's own
    std::string message = {};
    std::optional<std::string> reason = {};
    std::optional<HostAccessScope> scope = {};
    bool operator==(const GrantActionError&) const = default;

    /// Returns true if no permissions can be signed at the moment. An approval is valid anyway: the
    /// permission is issued later.
    bool is_signer_unavailable() const;
    /// Returns the code and the message, for the technical details.
    std::string text() const { return message.empty() ? code : code + ": " + message; }
};
GrantActionError grant_action_error_of(const AccountApiError& error);

struct GrantActionResult {
    std::optional<DeviceGrant> grant = {};
    std::optional<std::string> status = {};  ///< the service's reply to an approval or a rejection
    std::optional<GrantActionError> error = {};
};

enum class GrantDecision { Approve, Reject };

/// Sends requests about device grants to the account service, for the signed-in user. Stores nothing.
class DeviceGrants : public QObject {
    Q_OBJECT
 public:
    DeviceGrants(Library& library, AccountSessionManager& account) : library_(library), account_(account) {}

    /// Requests the grants of this key. If the key is empty or invalid, requests all grants of the account.
    QFuture<ApiResult<DeviceGrantList>> fetch_device_grants(std::string device_key);
    /// Requests a grant, and proves that this device has the key. Returns the existing grant if one is active
    /// or pending.
    QFuture<GrantActionResult> request_device_grant(std::string device_key, std::string device_label);

    /// `totp_code` contains the six digits that the user's authenticator shows.
    QFuture<GrantActionResult> approve_device_grant(std::string request_id, GrantDecision decision,
                                                    std::string totp_code);

 private:
    QFuture<GrantActionResult> submit_with_proof(std::string account_id, std::string key,
                                                 std::string device_label, std::int64_t key_session);

    Library& library_;
    AccountSessionManager& account_;
};

/// Returns the name under which the account lists a device: its host name, or else one that is based on the
/// key.
std::string grant_device_label(std::string_view device_key, const QString& host_name);
std::string grant_device_label(std::string_view device_key);  ///< uses this computer's host name

}  // namespace quillomar::app
