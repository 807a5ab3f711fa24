#pragma once

#include <QFuture>
#include <QObject>
#include <map>
#include <optional>

#include "app/core/common/localized_text.h"
#include "app/core/sign_in/totp_finish.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {

class AccountSessionManager;
class Library;
class Navigator;
namespace bridge = client::bridge;

enum class LoginStep { Password, Pending2Fa, Unbound, PasskeySetupRequired, RecoveryCodes };

/// The place where users sign in with their passkeys: the browser, or a dialog of the platform.
enum class PasskeySignInMode { DesktopBrowserRelay, PlatformNative };
inline constexpr PasskeySignInMode kPasskeySignInMode = PasskeySignInMode::DesktopBrowserRelay;

/// A sign-in with its steps: first the password, and then a code. Lives as long as the panel that shows it.
class SignIn : public QObject {
    Q_OBJECT
 public:
    SignIn(Library& library, AccountSessionManager& account, Navigator& navigator);

    LoginStep step() const { return step_; }
    /// Returns true while an operation is in progress. Buttons have no effect then.
    bool busy() const { return busy_; }
    /// Returns an error, or an instruction for the user.
    const LocalizedText& message() const { return message_; }
    bool message_is_guidance() const { return message_is_guidance_; }
    /// Returns the key for a new authenticator in step Unbound.
    const std::optional<bridge::MfaSetup>& totp_setup() const { return totp_setup_; }
    /// Returns true if the account accepts only passkeys.
    bool password_sign_in_disabled() const { return password_sign_in_disabled_; }

    /// The password is used exactly as typed.
    QFuture<void> sign_in_with_totp(QString email, QString password);
    /// Call in steps Pending2Fa and Unbound.
    QFuture<void> finish_totp_sign_in(QString code);
    /// Opens the portal, where the user can create a passkey. Call in step PasskeySetupRequired.
    QFuture<void> open_portal_to_enrol();

    // Functions for the classes that implement other kinds of sign-in

    /// Starts an attempt. No other attempt can start until end_attempt(). If a sign-out finishes in the
    /// meantime, the attempt fails.
    QFuture<void> begin_attempt();
    void end_attempt();
    /// Shows an error. An empty text removes the message.
    void show_error(LocalizedText error);
    /// Shows an instruction for the user.
    void show_instruction(LocalizedText guidance);
    /// Shows that this version of the app is no longer supported, and opens the update dialog.
    void show_client_version_unsupported();
    void enter(LoginStep step);
    /// Continues with the code step. Shows the key for a new authenticator first, if the account has none.
    QFuture<void> apply_totp_challenge(bridge::TotpLoginChallenge challenge);
    /// Adds the user's profile to a new session. The session is valid even if that fails.
    QFuture<bridge::AccountSession> with_profile(bridge::AccountSession session);
    /// Installs the session and opens the home page.
    QFuture<void> apply_signed_in_session(bridge::AccountSession session);
    /// Returns the body of a request: these fields, and the app's version and platform.
    std::string with_client(std::map<std::string, std::string> body) const;
    /// Returns the token that authorizes only the creation of a passkey.
    const std::optional<std::string>& passkey_setup_token() const { return passkey_setup_token_; }
    void drop_passkey_setup_token() { passkey_setup_token_.reset(); }

 Q_SIGNALS:
    void changed();
    /// Emitted when the entered code can't be used again, so that its field can be cleared.
    void clear_code_requested();

 private:
    void show_account_error(const bridge::AccountErrorInfo& error);
    void show_finish_error(const TotpFinishError& error);
    void drop_challenge();

    Library& library_;
    AccountSessionManager& account_;
    Navigator& navigator_;

    LoginStep step_ = LoginStep::Password;
    bool busy_ = false;
    LocalizedText message_;
    bool message_is_guidance_ = true;
    std::int64_t attempt_ = 0;
    std::optional<bridge::TotpLoginChallenge> challenge_;
    std::optional<bridge::MfaSetup> totp_setup_;
    std::optional<std::string> passkey_setup_token_;
    bool password_sign_in_disabled_ = false;
};

/// Returns an email address for the log, such as "ad***@example.com".
std::string mask_email(std::string_view email);

}  // namespace quillomar::app
