#include "app/core/account/account_session_manager.h"

#include "app/core/common/coroutine.h"
#include "base/environment.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

QFuture<std::expected<void, QString>> AccountSessionManager::restore_account_session_once() {
    const auto path = base::application_support_folder() / "account-session.json";
    const auto answer = co_await library_.ask<call::account_load_session>(path.string());
    if (answer.error && !answer.session) co_return fail(QString::fromStdString(answer.error->message));
    session_ = answer.session;
    Q_EMIT changed();
    co_return {};
}

}  // namespace quillomar::app
