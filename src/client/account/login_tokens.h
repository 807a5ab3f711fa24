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

/// The access and refresh tokens of one sign-in, shared by the whole process. Renewing them invalidates the
/// old pair. Callers that still hold an old pair can therefore get the current one here, and the saved login
/// is updated, too. Thread-safe.
class LoginTokens : public std::enable_shared_from_this<LoginTokens> {
 public:
    /// Returns the sign-in to which one of the tokens belongs or has belonged. Creates it if both are
    /// unknown.
    static std::shared_ptr<LoginTokens> of(const TokenPair& tokens);

    TokenPair newest() const;
    bool has_had(const std::optional<std::string>& token) const;

    /// Renews the tokens with `ask`, which requests new ones for a refresh token. If the access token differs
    /// from `used_access`, it has already been renewed, so the newest pair is returned instead. Only one
    /// thread at a time renews the tokens; the others wait.
    using Ask = std::function<AccountResult<RefreshResponse>(const std::string& refresh_token)>;
    AccountResult<TokenPair> renewed(const std::optional<std::string>& used_access, const Ask& ask);

    /// Sets the path of the saved login, which is updated when the tokens are renewed.
    void set_saved_at(const std::filesystem::path& login_path);
    /// Forgets all tokens after signing out.
    void clear();

 private:
    struct State {
        TokenPair newest;
        std::optional<std::filesystem::path> saved_at;
        bool being_renewed = false;
    };
    /// Maps the digest of each token that a sign-in has had to that sign-in.
    using SignIns = std::map<crypto::Hash, std::shared_ptr<LoginTokens>>;
    static base::Guarded<SignIns>& sign_ins();

    void add_to(SignIns& known, const TokenPair& tokens);
    void store(const TokenPair& old, const TokenPair& renewed);

    base::Guarded<State> state_;
};

}  // namespace quillomar::client
