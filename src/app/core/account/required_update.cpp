#include "app/core/account/required_update.h"

#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

constexpr Text kVersionNoLongerSupported{
    u"This client version is no longer supported. Please upgrade and sign in again.",
    u"当前客户端版本已不再受支持，请升级后重新登录。", u"目前的用戶端版本已不再受支援，請升級後重新登入。"};

QFuture<void> RequiredUpdate::prompt_required_update(bridge::AccountSession session) {
    if (!std::exchange(upgrade_required_, true)) Q_EMIT changed();
    if (checking_ || prompt_) co_return;
    checking_ = true;
    const int closed = closed_;
    const auto result = co_await library_.ask<call::account_check_for_update>(session);
    checking_ = false;
    if (closed != closed_) co_return;
    Prompt prompt{.back_to_sign_in = true};
    if (result) prompt.result = *result;
    offer(std::move(prompt));
}

void RequiredUpdate::offer(Prompt prompt) {
    const std::string version = prompt.result ? prompt.result->latest_version.value_or("") : "";
    if (prompt_ || !asked_.emplace(version, prompt.required).second) return;
    prompt_ = std::move(prompt);
    Q_EMIT changed();
}

void RequiredUpdate::close() {
    ++closed_;
    if (!prompt_) return;
    prompt_.reset();
    Q_EMIT changed();
}

void RequiredUpdate::version_accepted() {
    if (std::exchange(upgrade_required_, false)) Q_EMIT changed();
}

}  // namespace quillomar::app
