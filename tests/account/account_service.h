#pragma once

#include <mutex>

#include "base/rfc3339.h"
#include "base/testing/http_server.h"
#include "crypto/suite.h"

namespace quillomar::testing {

namespace account {
struct State;
}

/// The account service as its clients see it, for tests and for a deployment on one machine. It believes
/// nobody: each token, code and signature is checked. It forgets everything when it ends.
class AccountService {
 public:
    /// What it says of hosts is signed by KeyHolder(kSigner).
    static constexpr std::uint8_t kSigner = 9;

    /// Any free port, or this one.
    explicit AccountService(std::uint16_t port = 0);
    ~AccountService();
    std::string url() const { return server_->url(); }
    /// How many requests have come for this path.
    std::size_t asked(std::string_view path) const;

    /// Someone new, who sets up the second factor when signing in. Gives the id.
    std::string add_person(const std::string& email, const std::string& password);
    /// The same for someone who has it; gives its secret.
    std::string add_person_with_totp(const std::string& email, const std::string& password);
    /// The six digits that this person's authenticator shows now, also while it is set up.
    std::string code(const std::string& email) const;
    /// This person can't sign in any more before there is a passkey.
    void require_passkey(const std::string& email);

    /// What the app's environment needs, to make a host of this computer.
    static std::map<std::string, std::string> app_settings();
    /// A computer of the person with this address, which can be controlled. Gives the settings for the
    /// environment of its host.
    std::map<std::string, std::string> add_host(const std::string& email, const crypto::Ed25519PublicKey& key,
                                                const std::string& name = "office");
    /// The eight digits by which people name this host.
    std::string access_id(const std::string& host_id) const;
    /// Returns true if the account's computers see this host online in their lists of devices.
    bool lists_as_online(const std::string& host_id) const;
    /// Whom this person's hosts trust from now on, besides the devices that have a grant.
    void trust(const std::string& email, const std::vector<crypto::Ed25519PublicKey>& controllers);
    /// The key, in hexadecimal digits, of the device that has asked for a grant last.
    std::string newest_device() const;
    /// Whether approved grants come into force, or wait for being issued.
    void issue_grants(bool issue);
    /// What has become of this device's grants: "APPLIED", "REVOKED" or another state, until this time.
    void change_grants(const crypto::Ed25519PublicKey& device, const std::string& status,
                       base::UtcTime not_after);

    /// Access tokens are too old from now on; refresh tokens aren't.
    void expire_access_tokens();
    /// How long access tokens are good that are given from now on.
    void give_tokens_for(std::chrono::seconds life);
    /// Requests like these get this answer, until another one is set for them or none. "POST /api/me/hosts"
    /// names them, with "*" for any text.
    void answer_instead(const std::string& requests, const std::optional<HttpServer::Answer>& answer);

    /// The newest release, as the manifest tells it, and the oldest one that may still sign in.
    void release(const std::string& version, const std::string& least_supported);

 private:
    HttpServer::Answer answer(const HttpServer::Request& request);

    mutable std::mutex state_lock_;
    std::unique_ptr<account::State> state_;
    std::map<std::string, HttpServer::Answer> instead_;  ///< by the requests
    std::optional<HttpServer> server_;                   ///< last: it asks the rest
};

}  // namespace quillomar::testing
