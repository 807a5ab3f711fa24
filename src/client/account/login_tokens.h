#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>

#include "base/guarded.h"
#include "client/account/account_error.h"
#include "client/account/sign_in_records.h"
#include "crypto/suite.h"

namespace quillomar::client {

struct TokenPair {
    std::optional<std::string> access;
    std::optional<std::string> refresh;
    bool operator==(const TokenPair&) const = default;
};

/// The tokens of one sign-in, shared by all that use it in this process. Each renewal makes the old pair
/// worthless, so whoever comes with an old one gets the newest, and the saved login holds it as well.
class LoginTokens : public std::enable_shared_from_this<LoginTokens> {
 public:
    /// Those of the sign-in that one of these tokens belongs to, or did.
    static std::shared_ptr<LoginTokens> of(const TokenPair& tokens);

    TokenPair newest() const;
    bool has_had(const std::optional<std::string>& token) const;

    /// What replaces the pair with this access token: what somebody has got meanwhile, or what `ask` gets for
    /// the refresh token. One at a time asks.
    using Ask = std::function<AccountResult<RefreshResponse>(const std::string& refresh_token)>;
    AccountResult<TokenPair> renewed(const std::optional<std::string>& used_access, const Ask& ask);

    /// The login is saved there from now on.
    void set_saved_at(const std::filesystem::path& login_path);
    /// Signed out.
    void clear();

 private:
    struct State {
        TokenPair newest;
        std::optional<std::filesystem::path> saved_at;
        bool being_renewed = false;
    };
    /// Each token that a sign-in has had leads to it, by its digest.
    using SignIns = std::map<crypto::Hash, std::shared_ptr<LoginTokens>>;
    static base::Guarded<SignIns>& sign_ins();

    void add_to(SignIns& known, const TokenPair& tokens);
    void store(const TokenPair& old, const TokenPair& renewed);

    base::Guarded<State> state_;
};

}  // namespace quillomar::client
