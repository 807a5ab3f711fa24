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

/// Why a request, an approval or a rejection of a grant came to nothing.
struct GrantActionError {
    std::string code;  ///< the account service's, or one of ours
    std::string message = {};
    std::optional<std::string> reason = {};
    std::optional<HostAccessScope> scope = {};
    bool operator==(const GrantActionError&) const = default;

    /// For a person who wants to know more: the code with the message.
    std::string text() const { return message.empty() ? code : code + ": " + message; }
};
GrantActionError grant_action_error_of(const AccountApiError& error);

struct GrantActionResult {
    std::optional<DeviceGrant> grant = {};
    std::optional<std::string> status = {};  ///< what the service says of an approval or a rejection
    std::optional<GrantActionError> error = {};
};

enum class GrantDecision { Approve, Reject };

/// Asks the account service about device grants, for whoever is signed in. It keeps nothing.
class DeviceGrants : public QObject {
    Q_OBJECT
 public:
    DeviceGrants(Library& library, AccountSessionManager& account) : library_(library), account_(account) {}

    /// Those of this key; without a proper key, all of the account.
    QFuture<ApiResult<DeviceGrantList>> fetch_device_grants(std::string device_key);
    /// Proves that this device has the key. What is under way already isn't asked for again.
    QFuture<GrantActionResult> request_device_grant(std::string device_key, std::string device_label);

    /// With the six digits that the account's authenticator shows.
    QFuture<GrantActionResult> approve_device_grant(std::string request_id, GrantDecision decision,
                                                    std::string totp_code);

 private:
    QFuture<GrantActionResult> submit_with_proof(std::string account_id, std::string key,
                                                 std::string device_label, std::int64_t key_session);

    Library& library_;
    AccountSessionManager& account_;
};

/// What the account calls a device: the computer's name, or one made of the key.
std::string grant_device_label(std::string_view device_key, const QString& host_name);
std::string grant_device_label(std::string_view device_key);  ///< of this computer

}  // namespace quillomar::app
