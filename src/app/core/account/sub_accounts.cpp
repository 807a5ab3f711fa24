#include "app/core/account/sub_accounts.h"

#include <map>

#include "app/core/account/account_session_manager.h"
#include "app/core/account/service_error_text.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "base/http.h"

namespace quillomar::app {
namespace {

constexpr qsizetype kMinPasswordLength = 12;

constexpr Text kIncomplete{u"Enter an email, display name, and an initial password of at least 12 characters",
                           u"请填写邮箱、显示名和至少 12 位初始密码",
                           u"請填寫電子郵件、顯示名稱及至少 12 個字元的初始密碼"};

constexpr std::pair<std::string_view, Text> kRefusals[] = {
    {"ancestor_scope_required",
     {u"You can only manage your own descendant accounts", u"只能管理自己的下级账号",
      u"只能管理自己的下層帳號"}},
    {"cross_tenant_forbidden",
     {u"Cross-tenant operations are not allowed", u"不允许跨租户操作", u"不允許跨租戶操作"}},
    {"role_ceiling_exceeded",
     {u"A sub-account's role cannot exceed the current account", u"子账号的角色不能高于当前账号",
      u"子帳號的角色不能高於目前帳號"}},
    {"quota_ceiling_exceeded",
     {u"Sub-account quota exceeds the parent account's remaining allowance",
      u"子账号配额超出上级账号的剩余额度", u"子帳號配額超出上層帳號的剩餘額度"}},
    {"account_tree_cycle_forbidden",
     {u"The account tree cannot form a cycle", u"账号树不能形成循环", u"帳號樹不能形成循環"}},
    {"weak_password", {u"Initial password is too weak", u"初始密码强度不足", u"初始密碼強度不足"}},
    {"user_exists", {u"Email already exists", u"邮箱已存在", u"電子郵件已存在"}},
};

LocalizedText text_for(const AccountApiError& error) {
    for (const auto& [code, text] : kRefusals)
        if (error.error == code) return text;
    log_warn("account", "sub-accounts", error.text());
    return service_error_text(error);
}

struct SubAccountList {
    std::vector<SubAccount> items;
    JSON_RECORD(SubAccountList, or_default(items))
};
using Texts = std::map<std::string, std::string>;

const std::string kPath = "/api/sub-accounts";
std::string path_of(const std::string& id) { return kPath + "/" + base::url_escaped(id); }

}  // namespace

SubAccounts::SubAccounts(AccountSessionManager& account) : account_(account) {
    connect(&account, &AccountSessionManager::changed, this, [this] {
        const std::int64_t now = account_.session_generation();
        if (std::exchange(generation_, now) != now) forget();
    });
}

bool SubAccounts::begin() {
    if (busy_ || !account_.session()) return false;
    busy_ = true;
    error_ = {};
    Q_EMIT changed();
    return true;
}

void SubAccounts::end(LocalizedText error) {
    busy_ = false;
    error_ = std::move(error);
    Q_EMIT changed();
}

/// Called when another user has signed in, or the user has signed out.
void SubAccounts::forget() {
    items_.clear();
    known_ = false;
    first_passwords_.clear();
    end();
}

QFuture<void> SubAccounts::refresh() {
    if (begin()) co_await load();
}

QFuture<void> SubAccounts::load() {
    const std::int64_t generation = account_.session_generation();
    const auto reply = co_await account_.authorized_request("GET", kPath);
    if (generation != account_.session_generation()) co_return;
    auto list = read_reply<SubAccountList>(reply);
    if (list) {
        items_ = std::move(list->items);
        known_ = true;
    }
    end(list ? LocalizedText() : text_for(list.error()));
}

QFuture<bool> SubAccounts::send(std::string method, std::string path, std::string body) {
    const std::int64_t generation = account_.session_generation();
    const auto reply =
        co_await account_.authorized_request(std::move(method), std::move(path), std::move(body));
    if (generation != account_.session_generation()) co_return false;
    if (!reply) end(text_for(reply.error()));
    co_return reply.has_value();
}

QFuture<bool> SubAccounts::create(NewSubAccount account) {
    const QString email = account.email.trimmed();
    const QString name = account.display_name.trimmed();
    if (!begin()) co_return false;
    if (email.isEmpty() || name.isEmpty() || account.password.size() < kMinPasswordLength) {
        end(kIncomplete);
        co_return false;
    }
    const std::string request = base::write_json(Texts{{"email", email.toStdString()},
                                                       {"displayName", name.toStdString()},
                                                       {"password", account.password.toStdString()},
                                                       {"tenantRole", account.role.toStdString()}});
    const bool created = co_await send("POST", kPath, request);
    if (!created) co_return false;
    first_passwords_.push_back({email, account.password});
    co_await load();
    co_return true;
}

QFuture<void> SubAccounts::change_role(std::string id, std::string role) {
    if (!begin()) co_return;
    const std::string request = base::write_json(Texts{{"tenantRole", role}});
    const bool changed = co_await send("PATCH", path_of(id), request);
    if (changed) co_await load();
}

QFuture<void> SubAccounts::disable(std::string id) {
    if (!begin()) co_return;
    const bool disabled = co_await send("DELETE", path_of(id), "");
    if (disabled) co_await load();
}

void SubAccounts::dismiss_first_password(const QString& email) {
    std::erase_if(first_passwords_, [&](const FirstPassword& one) { return one.email == email; });
    Q_EMIT changed();
}

}  // namespace quillomar::app
