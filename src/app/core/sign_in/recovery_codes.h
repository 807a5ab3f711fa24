#pragma once

#include <QObject>
#include <QStringList>

#include "app/core/sign_in/sign_in.h"

namespace quillomar::app {

struct PasskeyError;

extern const Text kRecoveryCodesShownOnce;

/// The step of a sign-in that shows the recovery codes of a new passkey, once, until the person has typed one
/// back. Whoever leaves before that finds them at the next sign-in.
class RecoveryCodes : public QObject {
    Q_OBJECT
 public:
    /// Takes up the codes that an earlier sign-in has left.
    RecoveryCodes(SignIn& sign_in, AccountSessionManager& account);

    const QStringList& codes() const { return codes_; }
    /// Too late to confirm them here: the person saves them and signs in anew.
    bool rescue_only() const { return rescue_only_; }
    /// They have lain on this computer for over a week.
    bool stale() const { return stale_; }
    /// Why they aren't kept on this computer.
    const QString& not_stored() const { return not_stored_; }
    /// The file with the codes that couldn't be deleted. Until the person has decided about it, the sign-in
    /// waits.
    const QString& cleanup_failed() const { return cleanup_failed_; }

    /// Without a token they can't be confirmed.
    void store_and_show_codes(const std::optional<std::string>& ack_token,
                              const std::vector<std::string>& codes);

    /// `code` is one of them: the person has kept them, and is signed in.
    QFuture<void> acknowledge_recovery_codes(QString code);
    /// Back to the password. The codes come again at the next sign-in.
    void finish_later();
    /// Deletes the copy on this computer and goes on: into the account if the codes were confirmed, else back
    /// to the password.
    QFuture<void> delete_copy();
    /// Goes on and leaves the copy where it is.
    QFuture<void> continue_anyway();

 Q_SIGNALS:
    void changed();
    /// The code that was typed is no good: the field begins anew.
    void code_spent();

 private:
    void show_pending_enrolment();
    void take_codes(const std::vector<std::string>& codes);
    void tell_ack_error(const PasskeyError& error);
    QFuture<void> clear_and_go_on();
    QFuture<void> go_on();

    SignIn& sign_in_;
    AccountSessionManager& account_;

    QStringList codes_;
    std::optional<std::string> ack_token_;
    bool rescue_only_ = false;
    bool stale_ = false;
    QString not_stored_;
    QString cleanup_failed_;
    std::optional<bridge::AccountSession> held_back_;  // signed in, once the file's fate is decided
};

}  // namespace quillomar::app
