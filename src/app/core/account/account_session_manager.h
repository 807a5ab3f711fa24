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
#include "app/core/common/words.h"
#include "client/bridge/account_records.h"

namespace quillomar::client::bridge {
struct ConnectErrorInfo;
}

namespace quillomar::app {

/// What became of a session that somebody has signed in with.
struct SetSessionResult {
    enum class State {
        Signed,         ///< in, and the login is saved
        NotSaved,       ///< in, until the app ends; `why` tells what failed
        Superseded,     ///< somebody else has signed in meanwhile, or out
        CrossedLogout,  ///< a sign-out began after the sign-in: nobody is signed in
    };
    State state = State::Signed;
    QString why = {};
};

/// Why nobody knows whether somebody is signed in.
struct RestoreFailure {
    Words text = {};
    bool gives_advice = false;  ///< at some length; else it is what the library says
};

/// What a sign-out has left behind. Without any of these it is complete.
struct SignOutResult {
    std::optional<QString> residue = {};        ///< files that stay although the saved login is gone
    std::optional<QString> server_error = {};   ///< why the login may stay good elsewhere
    std::optional<QString> removal_error = {};  ///< why the saved login is still there
};

/// Who is signed in: the one owner of the account's session.
///
/// With each sign-in and sign-out a new generation begins, and what was begun in another one may change
/// nothing any more. So whoever waits for something compares session_generation() before and after.
class AccountSessionManager : public QObject {
    Q_OBJECT
 public:
    explicit AccountSessionManager(Library& library);

    AccountService service;
    ControllerKeys controller_keys;
    RequiredUpdate required_update;

    const std::optional<bridge::AccountSession>& session() const { return session_; }
    /// Nothing when nobody is signed in, or the profile isn't known.
    const bridge::UserProfile* profile() const;
    std::int64_t session_generation() const { return generation_; }

    // Asking the account service for whoever is signed in

    /// The body of a good reply. A token that has expired is renewed once.
    QFuture<ApiResult<std::string>> authorized_request(std::string method, std::string path,
                                                       std::string body = {});
    /// Also for a session that isn't installed yet.
    QFuture<ApiResult<bridge::UserProfile>> fetch_user_profile(bridge::AccountSession session);
    /// Who is signed in. A sign-in goes on without the profile when the service doesn't give it; then it is
    /// asked for again here.
    QFuture<ApiResult<bridge::UserProfile>> require_profile();
    /// Renews the tokens of the session. All who ask at once get the same answer.
    QFuture<ApiResult<bridge::AccountSession>> refresh_account_session();

    // Errors that the client library gives; a generation is the one in which the call was made

    /// Wipes the unlocked controller keys when the error ends the session, and says whether it did. The
    /// session stays: whoever got the error decides whether to sign out.
    bool handle_account_bridge_error(const std::optional<bridge::AccountErrorInfo>& error,
                                     std::int64_t generation);
    bool handle_account_bridge_error(const std::optional<bridge::ConnectErrorInfo>& error,
                                     std::int64_t generation);
    /// True when the account service refuses this version of the app. Then the update dialog opens by itself.
    bool note_client_version_unsupported(const std::optional<bridge::AccountErrorInfo>& error);

    // Signing in

    /// Waits for a sign-out that is under way. Gives the number that set_account_session() wants.
    QFuture<std::int64_t> begin_sign_in();
    /// Installs and saves the session that a sign-in has brought.
    QFuture<SetSessionResult> set_account_session(bridge::AccountSession session, std::int64_t sign_in);
    /// Returns the notice that the next sign-in page shows first, and clears it.
    Words take_pending_sign_in_notice() { return std::exchange(pending_sign_in_notice_, {}); }
    bool has_pending_sign_in_notice() const { return !pending_sign_in_notice_.empty(); }

    /// Takes up the login that was saved when the app ran last. Gives the reason when that can't be told.
    QFuture<std::expected<void, RestoreFailure>> restore_account_session_once();
    /// An older version may have given the two-step verification key away: tell the person to replace it, and
    /// acknowledge that here.
    bool totp_rebind_required() const { return totp_rebind_required_; }
    void acknowledge_totp_rebind();

    // Signing out. Nobody is signed in as soon as these return; the future tells how the rest went.

    /// On every device of the account. Takes up to 35 seconds without a network.
    QFuture<SignOutResult> sign_out_once();
    bool signing_out() const { return signing_out_.isRunning(); }
    std::chrono::milliseconds server_sign_out_timeout = std::chrono::seconds(35);
    /// On this computer alone, without asking the service.
    QFuture<SignOutResult> local_sign_out(Words notice = {});

    // What the pages show

    /// Why the login couldn't be saved on this computer.
    const std::optional<QString>& session_save_error() const { return session_save_error_; }
    /// Measures the way to the relay again.
    QFuture<void> probe_active_pop();

 Q_SIGNALS:
    void changed();
    /// A session with an access token has been installed: by a sign-in, by new tokens, or at the start.
    void session_installed();
    /// Whoever caused it.
    void signed_out();

 private:
    using Restored = std::expected<void, RestoreFailure>;

    /// Where the library keeps the login, encrypted.
    static std::filesystem::path session_file();

    QFuture<ApiResult<std::string>> request_as(bridge::AccountSession session, std::string method,
                                               std::string path, std::string body);
    QFuture<ApiResult<bridge::UserProfile>> renew_profile();
    QFuture<ApiResult<bridge::UserProfile>> fetch_own_profile();
    void wipe_keys_on_api_error(const AccountApiError& error, std::int64_t generation, bool renewed);

    QFuture<ApiResult<bridge::AccountSession>> refresh(std::int64_t generation);
    QFuture<ApiResult<bridge::AccountSession>> refresh_tokens(bridge::AccountSession session);

    QFuture<SetSessionResult> install_and_save(bridge::AccountSession session);
    QFuture<std::optional<QString>> persist_session(bridge::AccountSession session);
    /// Saves the login, or removes the saved one if the session has no tokens, after all that was asked
    /// before. With a generation it does so only in that one.
    QFuture<std::optional<bridge::AccountErrorInfo>> store_in_turn(bridge::AccountSession session,
                                                                   std::optional<std::int64_t> generation);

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
    Words pending_sign_in_notice_;
    std::optional<QString> session_save_error_;
    bool totp_rebind_required_ = false;
    std::optional<std::int64_t> probing_;  ///< the generation for which that runs

    SharedWork<ApiResult<bridge::AccountSession>> refreshing_;
    SharedWork<ApiResult<bridge::UserProfile>> renewing_profile_;
    SharedWork<Restored> restoring_;
    SharedWork<SignOutResult> sign_out_;
};

}  // namespace quillomar::app
