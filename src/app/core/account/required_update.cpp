#include "app/core/account/required_update.h"

#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

constexpr Text kVersionNoLongerSupported{
    u"This client version is no longer supported. Please upgrade and sign in again.",
    u"当前客户端版本已不再受支持，请升级后重新登录。", u"目前的用戶端版本已不再受支援，請升級後重新登入。"};

QFuture<void> RequiredUpdate::prompt_required_update(bridge::AccountSession session) {
    if (!std::exchange(upgrade_required_, true)) Q_EMIT changed();
    const int sessions_ended = sessions_ended_;
    if (check_in_progress_ == sessions_ended || is_open_for(true)) co_return;
    check_in_progress_ = sessions_ended;
    const auto result = co_await library_.ask<call::account_check_for_update>(session);
    if (sessions_ended != sessions_ended_) co_return;
    check_in_progress_.reset();
    Prompt prompt{.back_to_sign_in = true};
    if (result) prompt.result = *result;
    offer(std::move(prompt));
}

void RequiredUpdate::offer(Prompt prompt) {
    const std::string version = prompt.result ? prompt.result->latest_version.value_or("") : "";
    if (is_open_for(prompt.required) || !offered_.emplace(version, prompt.required).second) return;
    close();
    prompt_ = std::move(prompt);
    Q_EMIT changed();
}

void RequiredUpdate::offer_again() {
    std::erase_if(offered_, [](const auto& offered) { return offered.second; });
}

void RequiredUpdate::close() {
    if (!prompt_) return;
    prompt_.reset();
    Q_EMIT changed();
}

void RequiredUpdate::version_accepted() {
    if (std::exchange(upgrade_required_, false)) Q_EMIT changed();
}

void RequiredUpdate::session_ended() {
    ++sessions_ended_;
    version_accepted();
    close();
}

}  // namespace quillomar::app
