#pragma once

#include <QFuture>
#include <QObject>
#include <expected>
#include <filesystem>
#include <optional>

#include "app/core/account/account_service.h"
#include "app/core/account/controller_keys.h"
#include "app/core/account/required_update.h"
#include "app/core/account/shared_work.h"
#include "app/core/common/localized_text.h"
#include "client/bridge/account_records.h"

namespace quillomar::client::bridge {
struct ConnectErrorInfo;
}

namespace quillomar::app {

/// The result of installing a new session after a sign-in.
struct SetSessionResult {
    enum class State {
        Signed,         ///< signed in, and the login is saved
        NotSaved,       ///< signed in until the app exits, because the login couldn't be saved; see `why`
        Superseded,     ///< replaced by another sign-in or a sign-out in the meantime
        CrossedLogout,  ///< discarded, because a sign-out started after the sign-in; no user is signed in
    };
    State state = State::Signed;
    LocalizedText why = {};
};

/// The reason why the app couldn't find out whether a user is signed in.
struct RestoreFailure {
    LocalizedText text = {};
    /// True if `text` is a longer explanation, false if it is the library's message.
    bool gives_advice = false;
};

/// The parts of a sign-out that have failed. If all fields are empty, the sign-out was complete.
struct SignOutResult {
    std::optional<QString> residue = {};  ///< files that remain although the saved login has been removed
    std::optional<QString> server_error = {};   ///< why the login may still be valid on the server
    std::optional<QString> removal_error = {};  ///< why the saved login couldn't be removed
};

/// Owns the session of the signed-in user.
///
/// Each sign-in and sign-out starts a new generation. An operation that started in an earlier generation must
/// not change anything, so callers compare session_generation() before and after they wait.
class AccountSessionManager : public QObject {
    Q_OBJECT
 public:
    explicit AccountSessionManager(Library& library);

    AccountService service;
    ControllerKeys controller_keys;
    RequiredUpdate required_update;

    const std::optional<bridge::AccountSession>& session() const { return session_; }
    /// Returns nullptr if no user is signed in, or if the profile isn't known.
    const bridge::UserProfile* profile() const;
    std::int64_t session_generation() const { return generation_; }

    // Requests to the account service for the signed-in user

    /// Returns the body of a successful reply. Renews an expired token once.
    QFuture<ApiResult<std::string>> authorized_request(std::string method, std::string path,
                                                       std::string body = {});
    /// Requests the user's profile. Uses `session` if no session is installed yet.
    QFuture<ApiResult<bridge::UserProfile>> fetch_user_profile(bridge::AccountSession session);
    /// Returns the signed-in user's profile. Requests it if it is missing, because a sign-in succeeds even if
    /// the service doesn't send the profile.
    QFuture<ApiResult<bridge::UserProfile>> require_profile();
    /// Renews the session's tokens. If another call is already renewing them, returns that call's result.
    QFuture<ApiResult<bridge::AccountSession>> refresh_account_session();

    // Errors of the client library; `generation` is the one in which the library was called

    /// Wipes the unlocked controller keys and returns true if the error ends the session. Doesn't sign out;
    /// the caller decides about that.
    bool handle_account_bridge_error(const std::optional<bridge::AccountErrorInfo>& error,
                                     std::int64_t generation);
    bool handle_account_bridge_error(const std::optional<bridge::ConnectErrorInfo>& error,
                                     std::int64_t generation);
    /// Returns true if the account service rejects this version of the app. Opens the update dialog in that
    /// case.
    bool note_client_version_unsupported(const std::optional<bridge::AccountErrorInfo>& error);

    // Signing in

    /// Waits until a sign-out in progress has finished. Returns the number that set_account_session()
    /// requires.
    QFuture<std::int64_t> begin_sign_in();
    /// Installs and saves the session that a sign-in has returned.
    QFuture<SetSessionResult> set_account_session(bridge::AccountSession session, std::int64_t sign_in);
    /// Returns the notice that the next sign-in page shows first, and clears it.
    LocalizedText take_pending_sign_in_notice() { return std::exchange(pending_sign_in_notice_, {}); }
    bool has_pending_sign_in_notice() const { return !pending_sign_in_notice_.empty(); }
    /// Returns the email address of a login that has expired. Empty if the user has signed out.
    const std::string& expired_email() const { return expired_email_; }

    /// Restores the login that was saved by the last run of the app. Returns an error if it couldn't be
    /// checked.
    QFuture<std::expected<void, RestoreFailure>> restore_account_session_once();
    /// Returns true if an older version of the app may have exposed the two-step verification key. Ask the
    /// user to replace it, and then call acknowledge_totp_rebind().
    bool totp_rebind_required() const { return totp_rebind_required_; }
    void acknowledge_totp_rebind();

    // Signing out. The user is signed out as soon as these functions return; the future has the result of the
    // rest.

    /// Signs out on all devices of the account. Takes up to 35 seconds without a network.
    QFuture<SignOutResult> sign_out_once();
    bool signing_out() const { return signing_out_.isRunning(); }
    std::chrono::milliseconds server_sign_out_timeout = std::chrono::seconds(35);
    /// Signs out on this computer only, without a request to the account service.
    QFuture<SignOutResult> local_sign_out(LocalizedText notice = {});

    // State for the user interface

    /// Returns the reason why the login couldn't be saved on this computer.
    const std::optional<LocalizedText>& session_save_error() const { return session_save_error_; }
    /// Measures the connection to the relay again.
    QFuture<void> probe_active_pop();

 Q_SIGNALS:
    void changed();
    /// Emitted when a session with an access token has been installed: after a sign-in, with new tokens, or
    /// at startup.
    void session_installed();
    /// Emitted after every sign-out, regardless of its cause.
    void signed_out();

 private:
    using Restored = std::expected<void, RestoreFailure>;

    /// Returns the file in which the client library stores the encrypted login.
    static std::filesystem::path session_file();

    QFuture<ApiResult<std::string>> request_as(bridge::AccountSession session, std::string method,
                                               std::string path, std::string body);
    QFuture<ApiResult<bridge::UserProfile>> renew_profile();
    QFuture<ApiResult<bridge::UserProfile>> fetch_own_profile();
    void wipe_keys_on_api_error(const AccountApiError& error, std::int64_t generation, bool renewed);

    QFuture<ApiResult<bridge::AccountSession>> refresh(std::int64_t generation);
    QFuture<ApiResult<bridge::AccountSession>> refresh_tokens(bridge::AccountSession session);

    QFuture<SetSessionResult> install_and_save(bridge::AccountSession session);
    QFuture<std::optional<LocalizedText>> persist_session(bridge::AccountSession session);
    /// Saves the login, or removes the saved one if the session has no tokens. Waits for earlier calls to
    /// finish. Does nothing if `generation` is set and no longer current.
    QFuture<std::optional<bridge::AccountErrorInfo>> store_sequentially(
        bridge::AccountSession session, std::optional<std::int64_t> generation);

    QFuture<Restored> restore_account_session();

    /// Replaces the session, or ends it, and uses the keys of its account.
    void set_session(std::optional<bridge::AccountSession> session);
    void end_session(std::string_view reason);
    QFuture<SignOutResult> sign_out();
    QFuture<SignOutResult> remove_saved_login();

    Library& library_;
    std::optional<bridge::AccountSession> session_;
    std::int64_t generation_ = 0;
    std::int64_t logout_count_ = 0;
    QFuture<void> signing_out_;
    QFuture<void> last_store_ = QtFuture::makeReadyFuture();
    LocalizedText pending_sign_in_notice_;
    std::string expired_email_;
    std::optional<LocalizedText> session_save_error_;
    bool totp_rebind_required_ = false;
    std::optional<std::int64_t> probing_;  ///< generation of the probe that is in progress

    SharedWork<ApiResult<bridge::AccountSession>> refreshing_;
    SharedWork<ApiResult<bridge::UserProfile>> renewing_profile_;
    SharedWork<Restored> restoring_;
    SharedWork<SignOutResult> sign_out_;
};

}  // namespace quillomar::app
