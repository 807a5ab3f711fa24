#pragma once

#include "client/account/account_service.h"
#include "client/account/device_records.h"
#include "client/account/login_tokens.h"

namespace quillomar::client {

/// Who is signed in at the account service, or nobody. Calls wait for the reply, for 30 seconds at most;
/// several threads may ask at once.
class Account {
 public:
    /// Nobody, at the official service.
    Account() : Account(AccountSession()) {}
    explicit Account(AccountSession session);
    /// The newest tokens, whoever renewed them.
    AccountSession session() const;
    const std::string& base_url() const { return base_url_; }
    const std::optional<UserProfile>& profile() const { return profile_; }

    /// A code is only needed where the account has a second factor.
    static AccountResult<Account> login(std::string_view base_url, std::string_view email,
                                        std::string_view password, std::optional<std::string_view> totp_code,
                                        bool remember_me);
    /// The first of two steps: the challenge's token goes into one of those below.
    static AccountResult<TotpLoginChallenge> start_totp_login(std::string_view base_url,
                                                              std::string_view email,
                                                              std::string_view password, bool remember_me);
    static AccountResult<Account> verify_totp_login(std::string_view base_url, const std::string& token,
                                                    std::string_view code);
    static AccountResult<MfaSetup> enroll_totp(std::string_view base_url, const std::string& token);
    static AccountResult<Account> activate_totp(std::string_view base_url, const std::string& token,
                                                std::string_view code);

    /// Renews the tokens. Who asks while another thread is at it gets what that one gets.
    Outcome<AccountError> refresh();
    Outcome<AccountError> change_password(std::string_view current_password, std::string_view new_password);
    /// Signs out at the service. What is saved on this computer stays.
    Outcome<AccountError> logout();

    AccountResult<DeviceListResponse> list_devices();
    AccountResult<CanConnectResponse> can_connect_details(std::string_view device_id);

    /// Sends a request with the access token. When the service finds that one too old, it is renewed, and the
    /// request built and sent once more. Gives every other reply, errors too.
    AccountResult<base::HttpReply> send_authorized(const std::function<ServiceRequest()>& build);
    /// The same, up to the record that the reply holds.
    template <typename Record>
    AccountResult<Record> ask(const ServiceRequest& request) {
        TRY(const base::HttpReply reply, send_authorized([&] { return request; }));
        return parse_json<Record>(reply);
    }

 private:
    /// From what a successful sign-in answers, with the profile if that lacks it.
    static AccountResult<Account> from_auth_session(std::string base_url, AuthSessionResponse reply);
    AccountResult<TokenPair> renewed_after(const std::optional<std::string>& used_access);

    std::string base_url_;
    std::optional<UserProfile> profile_;
    std::shared_ptr<LoginTokens> tokens_;
};

}  // namespace quillomar::client
