#pragma once

#include <QObject>
#include <chrono>
#include <expected>

#include "app/core/sign_in/sign_in.h"

namespace quillomar::app {

struct BrowserSignInError {
    std::string detail;  ///< for the log
    Words text;
};

/// Signing in on the account's portal: there the browser asks for the passkey and the code, and comes back to
/// the app with what gives it the session.
class BrowserSignIn : public QObject {
    Q_OBJECT
 public:
    BrowserSignIn(SignIn& sign_in, Library& library, AccountSessionManager& account)
        : sign_in_(sign_in), library_(library), account_(account) {}

    QFuture<void> sign_in_with_browser_passkey();

    /// How long the person may take in the browser.
    std::chrono::milliseconds callback_timeout = std::chrono::seconds(180);

 private:
    using Session = std::expected<bridge::AccountSession, BrowserSignInError>;

    QFuture<Session> start_browser_sign_in();
    QFuture<Session> exchange_desktop_code(std::string code, std::string verifier);

    SignIn& sign_in_;
    Library& library_;
    AccountSessionManager& account_;
};

}  // namespace quillomar::app
