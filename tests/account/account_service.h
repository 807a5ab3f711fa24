#pragma once

#include <mutex>

#include "base/rfc3339.h"
#include "base/testing/http_server.h"
#include "crypto/suite.h"

namespace quillomar::testing {

namespace account {
struct State;
}

/// A working account service for tests, and for a deployment on a single machine. It verifies all tokens,
/// codes and signatures like a real one, but stores everything in memory only.
class AccountService {
 public:
    /// Its statements about hosts are signed by KeyHolder(kSigner).
    static constexpr std::uint8_t kSigner = 9;

    /// Listens on this port, or on any free port if it is 0.
    explicit AccountService(std::uint16_t port = 0);
    ~AccountService();
    std::string url() const { return server_->url(); }
    /// Returns the number of requests for this path.
    std::size_t request_count(std::string_view path) const;

    /// Adds a user, who has to set up the second factor at the first sign-in. Returns the user's id.
    std::string add_user(const std::string& email, const std::string& password);
    /// Adds a user who has already set up the second factor. Returns its secret.
    std::string add_user_with_totp(const std::string& email, const std::string& password);
    /// Returns the six digits that the user's authenticator shows now, even if its setup isn't finished.
    std::string code(const std::string& email) const;
    /// Makes the user's next sign-ins fail until the user has created a passkey.
    void require_passkey(const std::string& email);

    /// Returns the environment variables that the app needs to make this computer a host.
    static std::map<std::string, std::string> app_settings();
    /// Adds a host that belongs to the user with this email address. Returns the environment variables for
    /// its host program.
    std::map<std::string, std::string> add_host(const std::string& email, const crypto::Ed25519PublicKey& key,
                                                const std::string& name = "office");
    /// Returns the eight digits that users enter to connect to this host.
    std::string access_id(const std::string& host_id) const;
    /// Returns the number of the account to which this host belongs.
    std::string account_number(const std::string& host_id) const;
    /// Returns true if the account's computers see this host online in their lists of devices.
    bool lists_as_online(const std::string& host_id) const;
    /// Sets the controllers that this user's hosts trust in addition to devices with a grant.
    void trust(const std::string& email, const std::vector<crypto::Ed25519PublicKey>& controllers);
    /// Returns the hexadecimal key of the device that has requested a grant most recently.
    std::string newest_device() const;
    /// Defines whether approved grants become active or remain waiting.
    void issue_grants(bool issue);
    /// Sets the status of this device's grants, such as "APPLIED" or "REVOKED", and when they end.
    void change_grants(const crypto::Ed25519PublicKey& device, const std::string& status,
                       base::UtcTime not_after);

    /// Makes all access tokens expire, but not the refresh tokens.
    void expire_access_tokens();
    /// Sets how long new access tokens are valid.
    void set_token_lifetime(std::chrono::seconds life);
    /// Sends this answer to all matching requests. std::nullopt restores the normal answers. `requests` is a
    /// pattern such as "POST /api/me/hosts", in which "*" matches any text.
    void override_answer(const std::string& requests, const std::optional<HttpServer::Answer>& answer);

    /// Sets the latest version in the update manifest, and the oldest version that may still sign in.
    void release(const std::string& version, const std::string& min_supported);

 private:
    HttpServer::Answer answer(const HttpServer::Request& request);

    mutable std::mutex state_lock_;
    std::unique_ptr<account::State> state_;
    std::map<std::string, HttpServer::Answer> overrides_;  ///< by pattern
    std::optional<HttpServer> server_;                     ///< last member, because it uses the others
};

}  // namespace quillomar::testing
