/*
 * Installs, saves and renews the signed-in session, and keeps the unlocked keys in step with it.
 * Work that waits remembers generation_ beforehand and discards its outcome if the number has
 * changed, so a late answer can't touch a newer session. A sign-in likewise carries the logout
 * count from its start to its end. A session takes effect in memory first and is then saved, with
 * saves queued one behind the other.
 */
#include "app/core/account/account_session_manager.h"

#include "app/core/account/account_errors.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "base/environment.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

constexpr Text kAnotherInstance{
    u"Quillomar is already running on this computer, in another window or another login.",
    u"Quillomar 已在本机的另一个窗口或登录会话中运行。",
    u"Quillomar 已在本機的另一個視窗或另一個登入中執行。"};
constexpr Text kFileInUse{u"Another program is using the file with your saved login.",
                          u"登录文件正被另一个程序占用。", u"登入檔案正由另一個程式使用。"};
constexpr Text kNotWritable{u"Check that the disk isn't full, and that you may write to this folder: %1",
                            u"请检查磁盘空间是否已满，以及当前用户是否有权写入此文件夹：%1",
                            u"請檢查磁碟空間是否已滿，以及目前的使用者是否有權寫入此資料夾：%1"};

/// Returns the reason why the client library couldn't save the login in `folder`.
LocalizedText save_error_text(std::string_view code, const std::filesystem::path& folder) {
    if (code == "another_instance_running") return kAnotherInstance;
    if (code == "session_lock_unavailable") return kFileInUse;
    // Any other code gets the general advice about disk space and permissions, with the folder
    // filled in.
    return {kNotWritable, {QString::fromStdString(folder.string())}};
}

// Sessions without a user or with an empty id don't count as the same user, so in doubt the keys
// are forgotten.
bool same_user(const std::optional<bridge::AccountSession>& one, const bridge::AccountSession& other) {
    return one && one->user && other.user && !other.user->id.empty() && one->user->id == other.user->id;
}

AccountApiError not_renewed(std::string code) {
    return {.kind = AccountApiError::Kind::NotRenewed, .error = std::move(code)};
}

}  // namespace

AccountSessionManager::AccountSessionManager(Library& library)
    : controller_keys(library), required_update(library), library_(library) {
    // Passes the signal on, so that observers of the manager also hear about a required update.
    connect(&required_update, &RequiredUpdate::changed, this, &AccountSessionManager::changed);
}

std::filesystem::path AccountSessionManager::session_file() {
    return base::application_support_folder() / "account-session.json";
}

// The pointer leads into session_, so don't keep it across a wait or a call of set_session().
const bridge::UserProfile* AccountSessionManager::profile() const {
    return session_ && session_->user ? &*session_->user : nullptr;
}

void AccountSessionManager::set_session(std::optional<bridge::AccountSession> session) {
    session_ = std::move(session);
    // Has to follow the assignment, because profile() reads the new session. Without a profile,
    // the keys get an empty account id.
    controller_keys.use_account(profile() ? profile()->id : "");
}

// Errors

bool AccountSessionManager::handle_account_bridge_error(const std::optional<bridge::AccountErrorInfo>& error,
                                                        std::int64_t generation) {
    // False can mean that there was no error, that it belongs to an earlier session, or that it
    // doesn't end the session.
    if (!error || generation != generation_ || !is_session_ending_error(*error)) return false;
    controller_keys.forget_unlocked("account bridge: " + error->code);
    return true;
}

bool AccountSessionManager::handle_account_bridge_error(const std::optional<bridge::ConnectErrorInfo>& error,
                                                        std::int64_t generation) {
    if (!error || generation != generation_ || !is_session_ending_code(error->code)) return false;
    controller_keys.forget_unlocked("account bridge: " + error->code);
    return true;
}

bool AccountSessionManager::note_client_version_unsupported(
    const std::optional<bridge::AccountErrorInfo>& error) {
    // Unlike the handlers above, this takes no generation, since an outdated app stays outdated
    // whoever is signed in.
    if (!error || !is_client_version_unsupported(*error)) return false;
    required_update.prompt_required_update(session_.value_or(bridge::AccountSession()));
    return true;
}

// Signing in

QFuture<std::int64_t> AccountSessionManager::begin_sign_in() {
    while (signing_out()) co_await signing_out_;
    // The caller hands this number back to set_account_session(), which compares it with the count
    // at that time.
    co_return logout_count_;
}

QFuture<SetSessionResult> AccountSessionManager::set_account_session(bridge::AccountSession session,
                                                                     std::int64_t sign_in) {
    SetSessionResult result;
    while (signing_out()) co_await signing_out_;
    // If the sign-in began at count 3 and a logout has since made it 4, the new session is
    // dropped, so that it can't undo the logout.
    if (sign_in != logout_count_) {
        log_warn("account", "setAccountSession: login crossed a logout; discarded, restart the login");
        result.state = SetSessionResult::State::CrossedLogout;
        co_return result;
    }
    // Raised after the check, so a discarded sign-in leaves the current session and its pending
    // work valid.
    ++generation_;
    result = co_await install_and_save(std::move(session));
    co_return result;
}

// Shared by sign-in and token renewal. It doesn't raise the generation itself, so requests that
// wait for a renewal can carry on afterwards.
QFuture<SetSessionResult> AccountSessionManager::install_and_save(bridge::AccountSession session) {
    const std::int64_t generation = generation_;
    session.spare.reset();
    required_update.version_accepted();
    // New tokens of the same user don't affect the unlocked keys.
    if (!same_user(session_, session)) controller_keys.forget_unlocked("account transition");
    set_session(session);
    Q_EMIT changed();
    // Not awaited, so the probe runs alongside the save.
    probe_active_pop();
    const auto save_error = co_await persist_session(std::move(session));
    SetSessionResult result;
    // Another session took over during the save, so session_installed() isn't emitted for this
    // one.
    if (generation != generation_) {
        result.state = SetSessionResult::State::Superseded;
        co_return result;
    }
    Q_EMIT session_installed();
    // The session stays installed and usable in memory even though it couldn't be saved.
    if (save_error) {
        result.state = SetSessionResult::State::NotSaved;
        result.why = *save_error;
    }
    co_return result;
}

QFuture<std::optional<LocalizedText>> AccountSessionManager::persist_session(bridge::AccountSession session) {
    const std::int64_t generation = generation_;
    const auto error = co_await store_sequentially(std::move(session), generation);
    // Whether an outdated session was saved no longer matters, and its error must not replace that
    // of the current one.
    if (generation != generation_) co_return std::nullopt;
    std::optional<LocalizedText> why;
    if (error) {
        log_error("account", "setAccountSession: session NOT persisted", error->code + ": " + error->message);
        why = save_error_text(error->code, session_file().parent_path());
    }
    // After a successful save this is empty, which clears an earlier error.
    session_save_error_ = why;
    Q_EMIT changed();
    co_return why;
}

// Forms a queue out of futures: each call leaves its own future for the next and waits for the one
// before. With calls A, B and C, C waits for B and B for A, so an older session can't overwrite a
// newer one on disk.
QFuture<std::optional<bridge::AccountErrorInfo>> AccountSessionManager::store_sequentially(
    bridge::AccountSession session, std::optional<std::int64_t> generation) {
    QPromise<void> done;
    done.start();
    // The exchange must come before the wait. Otherwise two calls could wait for the same
    // predecessor and then save at the same time.
    const QFuture<void> before = std::exchange(last_store_, done.future());
    co_await before;
    std::optional<bridge::AccountErrorInfo> error;
    // Checked after queueing, because the session may have been replaced meanwhile. A skipped save
    // returns no error, and a call without a generation always saves.
    if (!generation || generation == generation_) {
        const auto answer =
            co_await library_.ask<call::account_save_session>(session, session_file().string());
        error = answer.error;
    }
    // Reached after a failed or skipped save too, as the next call in the queue would otherwise
    // wait forever.
    done.finish();
    co_return error;
}

// Tokens

QFuture<ApiResult<bridge::AccountSession>> AccountSessionManager::refresh_account_session() {
    return refresh(generation_);
}

QFuture<ApiResult<bridge::AccountSession>> AccountSessionManager::refresh(std::int64_t generation) {
    using Answer = ApiResult<bridge::AccountSession>;
    // A request from an earlier session must not renew the tokens of the current one.
    if (generation != generation_)
        return QtFuture::makeReadyFuture(Answer(fail(not_renewed("session_superseded"))));
    if (!session_) return QtFuture::makeReadyFuture(Answer(fail(not_renewed("not_logged_in"))));
    return refreshing_.run(generation, [this] { return refresh_tokens(*session_); });
}

QFuture<ApiResult<bridge::AccountSession>> AccountSessionManager::refresh_tokens(
    bridge::AccountSession session) {
    const std::int64_t generation = generation_;
    const auto answer = co_await library_.ask<call::account_refresh>(session);
    if (generation != generation_) co_return fail(not_renewed("session_superseded"));
    // An answer with neither error nor session also counts as a failure, with the code
    // "token_refresh_failed".
    if (answer.error || !answer.session) {
        handle_account_bridge_error(answer.error, generation);
        note_client_version_unsupported(answer.error);
        co_return fail(not_renewed(answer.error ? answer.error->code : "token_refresh_failed"));
    }
    const auto installed = co_await install_and_save(*answer.session);
    // A failed save isn't an error here, because the new tokens already work in memory.
    if (installed.state == SetSessionResult::State::Superseded)
        co_return fail(not_renewed("session_superseded"));
    co_return *answer.session;
}

QFuture<void> AccountSessionManager::probe_active_pop() {
    const std::int64_t generation = generation_;
    // One probe per generation is enough. A newer session may start its own while an older probe
    // is still running.
    if (!session_ || probing_ == generation) co_return;
    probing_ = generation;
    const auto answer = co_await library_.ask<call::quillomar_probe_active_pop>(*session_);
    handle_account_bridge_error(answer.error, generation);
    // If the probe of generation 4 ends after that of 5 has started, the marker for 5 must stay.
    if (probing_ == generation) probing_.reset();
}

}  // namespace quillomar::app
