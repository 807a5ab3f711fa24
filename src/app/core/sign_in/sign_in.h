#pragma once

#include <QFuture>
#include <QObject>
#include <map>
#include <optional>

#include "app/core/common/words.h"
#include "app/core/sign_in/totp_finish.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {

class AccountSessionManager;
class Library;
class Stage;
namespace bridge = client::bridge;

enum class LoginStep { Password, Pending2Fa, Unbound, PasskeySetupRequired, RecoveryCodes };

/// Where people use their passkeys: in the browser, or in a prompt of the platform.
enum class PasskeySignInMode { DesktopBrowserRelay, PlatformNative };
inline constexpr PasskeySignInMode kPasskeySignInMode = PasskeySignInMode::DesktopBrowserRelay;

/// One sign-in, step by step: the password first, then a code. It lives as long as the panel that shows it.
class SignIn : public QObject {
    Q_OBJECT
 public:
    SignIn(Library& library, AccountSessionManager& account, Stage& stage);

    LoginStep step() const { return step_; }
    /// Something is under way: no button does anything.
    bool busy() const { return busy_; }
    /// What went wrong, or what the person is to do now.
    const Words& message() const { return message_; }
    bool message_is_guidance() const { return message_is_guidance_; }
    /// The secret of a new authenticator, in step Unbound.
    const std::optional<bridge::MfaSetup>& totp_setup() const { return totp_setup_; }
    /// The account signs in with passkeys alone.
    bool password_sign_in_disabled() const { return password_sign_in_disabled_; }

    /// The password goes as it was typed.
    QFuture<void> sign_in_with_totp(QString email, QString password);
    /// The code of steps Pending2Fa and Unbound.
    QFuture<void> finish_totp_sign_in(QString code);
    /// In step PasskeySetupRequired: the portal is where passkeys are made.
    QFuture<void> open_portal_to_enrol();

    // For the other ways to sign in

    /// Begins an attempt: nothing else can begin before end_attempt(), and a sign-out that ends meanwhile
    /// makes it worthless.
    QFuture<void> begin_attempt();
    void end_attempt();
    /// Tells what went wrong; without words the message goes.
    void say(Words trouble);
    /// Tells what the person is to do.
    void guide(Words guidance);
    /// Says that this version is too old, and has the update dialog open.
    void tell_client_version_unsupported();
    void enter(LoginStep step);
    /// Asks for the code, after showing the secret of a new authenticator.
    QFuture<void> apply_totp_challenge(bridge::TotpLoginChallenge challenge);
    /// The tokens of a new session with its person's profile. Without one it is good too.
    QFuture<bridge::AccountSession> with_profile(bridge::AccountSession session);
    /// Installs the session and goes home.
    QFuture<void> apply_signed_in_session(bridge::AccountSession session);
    /// A request's body: these texts, and which app asks.
    std::string with_client(std::map<std::string, std::string> body) const;
    /// Good for making a passkey, and for nothing else.
    const std::optional<std::string>& passkey_setup_token() const { return passkey_setup_token_; }
    void drop_passkey_setup_token() { passkey_setup_token_.reset(); }

 Q_SIGNALS:
    void changed();
    /// The code was for nothing: the field begins anew.
    void code_spent();

 private:
    void tell_account_error(const bridge::AccountErrorInfo& error);
    void tell_finish_error(const TotpFinishError& error);
    void drop_challenge();

    Library& library_;
    AccountSessionManager& account_;
    Stage& stage_;

    LoginStep step_ = LoginStep::Password;
    bool busy_ = false;
    Words message_;
    bool message_is_guidance_ = true;
    std::int64_t attempt_ = 0;
    std::optional<bridge::TotpLoginChallenge> challenge_;
    std::optional<bridge::MfaSetup> totp_setup_;
    std::optional<std::string> passkey_setup_token_;
    bool password_sign_in_disabled_ = false;
};

/// For the log: "ad***@example.com".
std::string mask_email(std::string_view email);

}  // namespace quillomar::app
