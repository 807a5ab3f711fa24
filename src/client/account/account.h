#pragma once

#include "client/account/account_service.h"
#include "client/account/device_records.h"
#include "client/account/login_tokens.h"

namespace quillomar::client {

/// An account at the account service, with or without a signed-in user. Calls block for up to 30 seconds per
/// request, and can be made on several threads at the same time.
class Account {
 public:
    /// Creates an account at the official service. No user is signed in.
    Account() : Account(AccountSession()) {}
    explicit Account(AccountSession session);
    /// Returns the session with the newest tokens, even if another Account object has renewed them.
    AccountSession session() const;
    const std::string& base_url() const { return base_url_; }
    const std::optional<UserProfile>& profile() const { return profile_; }

    /// `totp_code` is only needed if the account has a second factor.
    static AccountResult<Account> login(std::string_view base_url, std::string_view email,
                                        std::string_view password, std::optional<std::string_view> totp_code,
                                        bool remember_me);
    /// First step of a sign-in with a second factor. The token of the challenge is passed to the functions
    /// below.
    static AccountResult<TotpLoginChallenge> start_totp_login(std::string_view base_url,
                                                              std::string_view email,
                                                              std::string_view password, bool remember_me);
    static AccountResult<Account> verify_totp_login(std::string_view base_url, const std::string& token,
                                                    std::string_view code);
    static AccountResult<MfaSetup> enroll_totp(std::string_view base_url, const std::string& token);
    static AccountResult<Account> activate_totp(std::string_view base_url, const std::string& token,
                                                std::string_view code);

    /// Renews the tokens. If another thread is already renewing them, waits and uses that thread's result.
    Outcome<AccountError> refresh();
    Outcome<AccountError> change_password(std::string_view current_password, std::string_view new_password);
    /// Signs out at the service. Doesn't remove the login that is saved on this computer.
    Outcome<AccountError> logout();

    AccountResult<DeviceListResponse> list_devices();
    AccountResult<CanConnectResponse> can_connect_details(std::string_view device_id);

    /// Sends a request with the access token. If the service reports that the token has expired, renews it,
    /// and builds and sends the request again. Returns all other replies, including errors.
    AccountResult<base::HttpReply> send_authorized(const std::function<ServiceRequest()>& build);
    /// Like send_authorized(), but parses the reply. Returns an error if the service does.
    template <typename Record>
    AccountResult<Record> ask(const ServiceRequest& request) {
        TRY(const base::HttpReply reply, send_authorized([&] { return request; }));
        return parse_json<Record>(reply);
    }

 private:
    /// Creates an account from the reply to a successful sign-in. Requests the profile if the reply lacks it.
    static AccountResult<Account> from_auth_session(std::string base_url, AuthSessionResponse reply);
    AccountResult<TokenPair> renewed_after(const std::optional<std::string>& used_access);

    std::string base_url_;
    std::optional<UserProfile> profile_;
    std::shared_ptr<LoginTokens> tokens_;
};

}  // namespace quillomar::client
