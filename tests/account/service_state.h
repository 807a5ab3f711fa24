#pragma once

#include <deque>
#include <set>

#include "base/build_info.h"
#include "crypto/suite.h"
#include "service_answers.h"

/// The account service's data, and the context of a request.
namespace quillomar::testing::account {

using base::utc_now;
using base::UtcTime;

/// Returns a random string that can't be guessed.
std::string random_text();

/// The part of a user that is sent to clients.
struct UserProfile {
    std::string id;
    std::string email;
    std::string display_name;
    std::string role;
    std::string tenant_role;
    std::string status = "ACTIVE";
    std::optional<std::string> parent_user_id;
    std::string tenant_root_id;  ///< id of the account's owner
    std::string account_path;    ///< ids from the owner down to this user, each followed by "/"
    std::string account_number;
    std::uint32_t depth = 0;
    std::uint32_t max_sub_accounts = 10;
    bool mfa_enabled = false;
    JSON_RECORD(UserProfile, id, email, camel(display_name), role, camel(tenant_role), status,
                camel(parent_user_id), camel(tenant_root_id), camel(account_path), camel(account_number),
                depth, camel(max_sub_accounts), camel(mfa_enabled))
};
/// A user: the owner of an account, or a sub-account.
struct User : UserProfile {
    std::string password;
    std::string totp_secret;  ///< empty until the second factor is set up
    std::string totp_offer;   ///< new secret, until the user confirms it with a code
    bool needs_passkey = false;
    bool has_passkey = false;  ///< if true, the password is valid only in the browser
    std::set<std::string> recovery_codes;

    bool accepts_totp_code(std::string_view totp_code) const;
    void bind_totp(const std::string& secret);
    bool is_admin() const { return tenant_role == "OWNER" || tenant_role == "ADMIN"; }
    /// Returns true for this user and for all sub-accounts below.
    bool manages(const User& other) const { return other.account_path.starts_with(account_path); }
};

/// The only requests that a token is valid for.
enum class Purpose { Session, Refresh, TotpStep, PasskeySetup, RecoveryCodes };

struct Token {
    std::string user;
    Purpose purpose;
    UtcTime expires;
};

/// A message that a client has to sign, to prove that it has a key.
struct Challenge {
    std::string path;
    std::string user;
    std::string public_key;
    std::string message;
};

struct Device {
    std::string id;
    std::string palvenor_id;
    std::string hostname;
    std::string os;
    std::string owner_user_id;
    std::string public_key;  ///< Base64
    std::string status;
    UtcTime last_seen_at;
    JSON_RECORD(Device, id, camel(palvenor_id), hostname, os, camel(owner_user_id), camel(public_key), status,
                camel(last_seen_at))
};

struct Host {
    std::string id;
    std::string account_id;
    std::string host_id;
    std::string display_id;  ///< eight digits that users enter to connect to the host
    std::string host_pubkey;
    std::optional<std::string> device_label = {};
    bool online = false;
    UtcTime last_seen_at;
    UtcTime created_at;
    UtcTime updated_at;
    JSON_RECORD(Host, id, camel(account_id), camel(host_id), camel(display_id), camel(host_pubkey),
                camel(device_label), online, camel(last_seen_at), camel(created_at), camel(updated_at))
};
/// Returns false if the host hasn't reported its presence for a while.
bool is_online(const Host& host);

struct Controller {
    std::string id;
    std::string account_id;
    std::string controller_pubkey;
    std::optional<std::string> device_label = {};
    UtcTime last_seen_at;
    UtcTime created_at;
    UtcTime updated_at;
    JSON_RECORD(Controller, id, camel(account_id), camel(controller_pubkey), camel(device_label),
                camel(last_seen_at), camel(created_at), camel(updated_at))
};

/// The part of a request that is sent to clients.
struct ControllerRequestRecord {
    std::string request_id;
    std::string controller_pubkey;
    std::optional<std::string> device_label = {};
    std::string status;
    std::optional<std::string> acl_scope = {};
    std::vector<std::string> acl_host_ids = {};
    std::optional<UtcTime> approved_at = {};
    std::optional<std::string> approved_by = {};
    UtcTime created_at;
    UtcTime expires_at;
    JSON_RECORD(ControllerRequestRecord, request_id, controller_pubkey, device_label, status, acl_scope,
                acl_host_ids, approved_at, approved_by, created_at, expires_at)
};
struct ControllerRequest : ControllerRequestRecord {
    std::string account_id;
};

/// The part of a grant that is sent to clients.
struct DeviceGrantRecord {
    std::string request_id;
    std::string device_pubkey;
    std::optional<std::string> device_label = {};
    std::string status;  ///< "PENDING", "APPROVED", "APPLIED", "REJECTED", "EXPIRED" or "REVOKED"
    UtcTime created_at;
    UtcTime expires_at;  ///< end of the request
    std::optional<UtcTime> approved_at = {};
    std::optional<UtcTime> granted_at = {};
    std::optional<UtcTime> not_after = {};  ///< end of the permission
    std::optional<bool> already_authorized = {};
    JSON_RECORD(DeviceGrantRecord, request_id, device_pubkey, device_label, status, created_at, expires_at,
                approved_at, granted_at, not_after, already_authorized)
};
/// A device's permission to control the hosts of an account. Created by the device's request.
struct DeviceGrant : DeviceGrantRecord {
    std::string tenant_root_id;
};

/// The code that the browser passes to the program that has opened the sign-in page.
struct BrowserCode {
    std::string user;
    std::string verifier_digest;
    UtcTime expires;
};

struct Passkey {
    std::string user;
    crypto::Ed25519PublicKey key;
};

struct State {
    std::deque<User> users;  ///< users are never removed, so pointers to them remain valid
    std::map<std::string, Token> tokens;
    std::map<std::string, BrowserCode> browser_codes;
    std::map<std::string, Passkey> passkeys;  ///< by passkey id
    /// Pending challenges for authenticators, with the user who creates a passkey. The user is empty for a
    /// sign-in.
    std::map<std::string, std::string> ceremonies;
    std::map<std::string, Challenge> challenges;
    std::set<std::string> nonces;
    std::vector<Device> devices;
    std::vector<Host> hosts;
    std::vector<Controller> controllers;
    std::vector<ControllerRequest> controller_requests;
    std::vector<DeviceGrant> grants;
    bool issues_grants = true;
    /// Epoch of the documents for hosts. Hosts reject lower ones, even after a restart of this service.
    std::uint64_t epoch = base::unix_time_ms() / 1000;
    std::chrono::seconds session_life = 15min;
    std::string latest{base::kVersion};
    std::string min_supported = "4.0.0";

    User* user_named(std::string_view email);
    User& user(const std::string& id);
    /// Adds a sub-account if `above` isn't nullptr.
    User& add_user(const std::string& email, const std::string& password, const User* above = nullptr);

    std::string new_token(const User& user, Purpose purpose);
    /// Returns the token's user, or nullptr if the token isn't valid for this purpose.
    User* owner_of(const std::string& token, Purpose purpose);
    void end_logins(const User& user);

    Device& add_device(const User& owner, const std::string& id, const std::string& hostname,
                       const std::string& os, const std::string& public_key);
    Host& add_host(const User& owner, const std::string& host_id, const std::string& public_key);
    Controller& add_controller(const std::string& owner, const std::string& public_key);
    /// Returns the controllers that the hosts of this owner trust without a grant.
    std::vector<std::string> governance_keys(const std::string& owner);
};

/// A request and its context.
struct Call {
    const HttpServer::Request& request;
    std::string id = {};   ///< in place of the route's "*"
    User* user = nullptr;  ///< the user whose token the request contains

    template <typename Record>
    std::expected<Record, Answer> read() const {
        auto record = base::read_json<Record>(request.body);
        if (!record) return fail(refusal(400, record.error()));
        return *std::move(record);
    }
    std::string query(const std::string& name) const;
};

/// Parses a form or a query, such as "a=1&b=x+y".
Texts read_form(std::string_view text);

/// Returns the record whose field has this value, or nullptr.
template <typename Records, typename Field, typename Value>
auto* find(Records& records, Field field, const Value& value) {
    const auto found = std::ranges::find(records, value, field);
    return found == records.end() ? nullptr : &*found;
}

std::optional<crypto::Ed25519PublicKey> key_of(const std::optional<Bytes>& bytes);
bool is_signed(const crypto::Ed25519PublicKey& key, const Bytes& signature, ByteView message);
/// Like the function above, but for a hexadecimal key and a Base64 signature.
bool is_signed(const std::string& key, const std::string& signature, const std::string& message);

/// Returns a message to sign, which starts with `statement`.
Result request_proof(State& state, const Call& call, const std::string& public_key,
                     const std::string& statement);
/// Returns an error unless the request contains the signature for a pending challenge.
Outcome<Answer> check_proof(State& state, const Call& call, const std::string& public_key,
                            const std::string& refusal_code);

/// Returns the next step of a sign-in, after the password or the passkey has been accepted.
Answer ask_for_totp(State& state, const User& user);
/// Completes a sign-in.
Answer sign_in(State& state, const User& user);
/// Returns an error if the program is too old, or doesn't report its version.
Outcome<Answer> check_client(const State& state, const Call& call);

}  // namespace quillomar::testing::account
