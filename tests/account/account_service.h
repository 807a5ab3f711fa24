#pragma once

#include <map>
#include <mutex>
#include <nlohmann/json.hpp>
#include <set>

#include "base/testing/http_server.h"
#include "crypto/suite.h"

namespace quillomar::testing {

/// The account service as its clients see it, for tests and for a deployment on one machine. It believes
/// nobody: each token, code and signature is checked. It forgets everything when it ends.
class AccountService {
 public:
    using Json = nlohmann::ordered_json;

    /// What it says of hosts is signed by KeyHolder(kSigner).
    static constexpr std::uint8_t kSigner = 9;

    /// Any free port, or this one.
    explicit AccountService(std::uint16_t port = 0);
    std::string url() const { return server_.url(); }

    /// Someone new, who sets up the second factor when signing in. Gives the id.
    std::string add_person(const std::string& email, const std::string& password);
    /// The same for someone who has it; gives its secret.
    std::string add_person_with_totp(const std::string& email, const std::string& password);

    /// A host that belongs to the person with this address. Gives the settings for its environment.
    std::map<std::string, std::string> add_host(const std::string& email,
                                                const crypto::Ed25519PublicKey& key);
    /// Whom this person's hosts trust from now on.
    void trust(const std::string& email, const std::vector<crypto::Ed25519PublicKey>& controllers);

    /// Access tokens are too old from now on; refresh tokens aren't.
    void expire_access_tokens();
    /// How many requests have come for this path.
    std::size_t asked(std::string_view path) const;

    /// The newest release, as the manifest tells it.
    void release(const std::string& version, const std::string& least_supported);

 private:
    static constexpr const char* kAccountNumber = "10000001";

    using Request = HttpServer::Request;
    using Answer = HttpServer::Answer;

    struct Person {
        std::string id;
        std::string email;
        std::string password;
        std::string totp_secret;  ///< empty before it is set up
        std::string totp_offer;   ///< until a code shows that it has arrived
    };
    struct AccessToken {
        std::string person;
        bool is_for_totp;  ///< good for the second step of a sign-in alone
        Instant expires;
    };
    struct Challenge {
        std::string path;
        std::string person;
        std::string public_key;
        std::string text;
    };
    /// A request with what is known about it.
    struct Call {
        const Request& request;
        Json body;
        Person* person = nullptr;
        std::string id = {};  ///< in the path

        std::string text(const char* key) const { return body.at(key).get<std::string>(); }
    };
    /// Who may ask.
    enum class Right { Anyone, TotpStep, SignedIn };
    struct Route {
        std::string_view method;
        std::string_view path;  ///< "*" stands for an id
        Right right;
        Answer (AccountService::*answer)(const Call&);
    };
    static const Route kRoutes[];

    Answer answer(const Request& request);
    Person* person_with(const Request& request, Right right);
    Person* person_named(std::string_view email);
    std::string id_of(const std::string& email);

    Answer login(const Call& call);
    Answer verify_totp(const Call& call);
    Answer enroll_totp(const Call& call);
    Answer activate_totp(const Call& call);
    Answer refresh(const Call& call);
    Answer logout(const Call& call);
    Answer change_password(const Call& call);
    Answer me(const Call& call);
    Answer manifest(const Call& call);
    Answer signed_in(const Person& person);
    static Json profile(const Person& person);

    Answer devices(const Call& call);
    Answer can_connect(const Call& call);
    Answer register_device(const Call& call);
    Answer challenge(const Call& call);
    Answer register_host(const Call& call);
    Answer register_controller(const Call& call);
    Answer request_controller(const Call& call);
    Answer controller_requests(const Call& call);
    Answer approve_controller(const Call& call);
    Answer host_presence(const Call& call);
    Answer trust_snapshot(const Call& call);
    Answer enrollment_binding(const Call& call);
    /// The host that has signed the request.
    std::expected<Json*, Answer> asking_host(const Call& call, const std::string& domain);
    /// Whether the request answers a challenge for this path with a signature over `proof` and the challenge.
    bool proves(const Call& call, std::string_view path, const std::string& public_key,
                const std::string& proof);

    mutable std::mutex state_lock_;
    std::vector<std::unique_ptr<Person>> people_;
    std::map<std::string, AccessToken> access_tokens_;
    std::map<std::string, std::string> refresh_tokens_;  // to the person's id
    std::map<std::string, Challenge> challenges_;
    std::vector<Json> devices_, hosts_, controllers_, controller_requests_;
    std::uint64_t epoch_ = 1;  ///< of what hosts are told
    std::set<std::string> nonces_;
    std::string latest_ = "4.1.36", least_supported_ = "4.0.0";
    HttpServer server_;  // last: it asks the rest
};

}  // namespace quillomar::testing
