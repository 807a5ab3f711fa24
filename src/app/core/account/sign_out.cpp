// The part of AccountSessionManager that signs the user out.

#include "app/core/account/account_session_manager.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/future_timeout.h"
#include "client/bridge/calls.h"
#include "platform/deployment.h"

namespace quillomar::app {

void AccountSessionManager::end_session(std::string_view reason) {
    const bool was_signed_in = session_.has_value();
    controller_keys.forget_unlocked(reason);
    ++generation_;
    set_session(std::nullopt);
    session_save_error_.reset();
    required_update.session_ended();
    Q_EMIT changed();
    if (was_signed_in) Q_EMIT signed_out();
}

QFuture<SignOutResult> AccountSessionManager::local_sign_out(LocalizedText notice) {
    pending_sign_in_notice_ = std::move(notice);
    if (profile()) expired_email_ = profile()->email;
    end_session("local sign-out");
    return remove_saved_login();
}

QFuture<SignOutResult> AccountSessionManager::remove_saved_login() {
    bridge::AccountSession signed_out_session;
    signed_out_session.base_url = platform::kAccountOrigin;
    const auto error = co_await store_sequentially(std::move(signed_out_session), std::nullopt);
    SignOutResult result;
    if (!error) co_return result;
    const QString message = QString::fromStdString(error->message);
    if (error->code == "local_logout_residual") {
        log_warn("account", "clearAccountSession: residual local artifacts", error->message);
        result.residue = message;
    } else {
        log_error("account", "clearAccountSession: saved login NOT removed (" + error->code + ")",
                  error->message);
        result.removal_error = message;
    }
    co_return result;
}

QFuture<SignOutResult> AccountSessionManager::sign_out_once() {
    return sign_out_.run(0, [this] { return sign_out(); });
}

QFuture<SignOutResult> AccountSessionManager::sign_out() {
    QPromise<void> over;
    over.start();
    signing_out_ = over.future();
    const auto session = session_;
    ++logout_count_;
    expired_email_.clear();
    end_session("logout");
    SignOutResult result = co_await remove_saved_login();
    if (session) {
        const auto answer =
            co_await with_timeout(server_sign_out_timeout, library_.ask<call::account_logout>(*session));
        if (!answer) {
            result.server_error = "timeout: the server did not confirm the sign-out";
        } else if (answer->error) {
            result.server_error = QString::fromStdString(answer->error->code + ": " + answer->error->message);
        }
    }
    over.finish();
    Q_EMIT changed();
    co_return result;
}

}  // namespace quillomar::app
