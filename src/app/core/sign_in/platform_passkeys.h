#pragma once

#include <QObject>
#include <memory>

#include "app/core/sign_in/passkey_ceremony.h"
#include "app/core/sign_in/passkey_channel.h"
#include "app/core/sign_in/recovery_codes.h"
#include "app/core/sign_in/sign_in.h"

namespace quillomar::app {

/// Signs in with passkeys that the platform manages, and creates the passkey that an account requires. A
/// passkey replaces only the password; the code is still required.
class PlatformPasskeys : public QObject {
    Q_OBJECT
 public:
    PlatformPasskeys(SignIn& sign_in, RecoveryCodes& recovery_codes, AccountSessionManager& account,
                     std::unique_ptr<PasskeyChannel> channel = std::make_unique<PasskeyChannel>());

    QFuture<void> sign_in_with_native_passkey();
    /// Call in step PasskeySetupRequired.
    QFuture<void> enrol_passkey();

    /// Time limit for the user to answer the platform's dialog.
    std::chrono::milliseconds prompt_limit = std::chrono::seconds(120);

 private:
    template <typename T>
    using Result = std::expected<T, PasskeyError>;

    QFuture<Result<bridge::TotpLoginChallenge>> prove_passkey();
    QFuture<Result<EnrolledPasskey>> make_passkey(std::string setup_token);
    QFuture<Result<std::string>> ask_service(std::string step, std::string body, std::string token);
    QFuture<Result<std::string>> ask_platform(QFuture<PasskeyChannel::Answer> pending,
                                              std::string timeout_detail);

    SignIn& sign_in_;
    RecoveryCodes& recovery_codes_;
    AccountSessionManager& account_;
    const std::unique_ptr<PasskeyChannel> channel_;
};

}  // namespace quillomar::app
