#include "app/core/sign_in/password_change.h"

#include "app/core/account/account_session_manager.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/sign_in/account_error_text.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

constexpr Text kWrongPassword{u"The current password is incorrect", u"当前密码不正确", u"目前密碼不正確"};
constexpr Text kWeakPassword{u"The new password is too weak", u"新密码强度不足", u"新密碼強度不足"};

constexpr Text kIncomplete{u"Enter the current password and a new one", u"请输入当前密码和新密码",
                           u"請輸入目前密碼和新密碼"};
constexpr Text kSignedOut{u"You are no longer signed in. Sign in again to change the password.",
                          u"你已退出登录。请重新登录后再修改密码。", u"你已登出。請重新登入後再變更密碼。"};

LocalizedText text_for(const bridge::AccountErrorInfo& error) {
    if (error.kind == bridge::AccountErrorKind::InvalidCredentials) return kWrongPassword;
    if (error.message.find("weak_password") != std::string::npos) return kWeakPassword;
    return account_error_text(error);
}

}  // namespace

QFuture<bool> PasswordChange::save(QString current_password, QString new_password) {
    if (busy_) co_return false;
    if (!account_.session() || current_password.isEmpty() || new_password.isEmpty()) {
        message_ = account_.session() ? kIncomplete : kSignedOut;
        Q_EMIT changed();
        co_return false;
    }
    busy_ = true;
    message_ = {};
    Q_EMIT changed();

    const std::int64_t generation = account_.session_generation();
    const auto answer = co_await library_.ask<call::account_change_password>(
        *account_.session(), current_password.toStdString(), new_password.toStdString());
    account_.handle_account_bridge_error(answer.error, generation);
    busy_ = false;
    // An unsupported version has its own dialog.
    if (answer.error && !account_.note_client_version_unsupported(answer.error))
        message_ = text_for(*answer.error);
    if (answer.error)
        log_warn("account", "password not changed: " + answer.error->code, answer.error->message);
    Q_EMIT changed();
    co_return !answer.error;
}

}  // namespace quillomar::app
