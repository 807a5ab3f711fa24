#include "app/core/hosting/host_launch_config.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/environment.h"
#include "base/strings.h"
#include "platform/deployment.h"

namespace quillomar::app {
namespace {

constexpr Text kNoKeys{
    u"Could not set up account trust: there are no keys that sign this account's trust (QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX)",
    u"账号信任配置失败: 缺少账号 v2 签名公钥 QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX (fail-closed)",
    u"帳號信任設定失敗：缺少帳號的簽章公開金鑰（QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX）"};
constexpr Text kWrongKeys{
    u"Could not set up account trust: the keys that sign this account's trust are malformed",
    u"账号信任配置失败: 账号 v2 签名公钥格式无效", u"帳號信任設定失敗：帳號的簽章公開金鑰格式無效"};
constexpr Text kNoEmail{
    u"Could not allow remote control: the account has no email",
    u"启用被控失败: 当前账号邮箱为空, 无法配置账号受信被控 (fail-closed: 账号 id 必须逐字节对齐离线签名快照)",
    u"無法允許遠端控制：目前帳號沒有電子郵件"};
constexpr Text kNoId{
    u"Could not allow remote control: the account has no ID",
    u"启用被控失败: 当前账号 id 为空, 无法配置 presence 心跳 (fail-closed: presence account_id 必须为 UUID 以匹配后端设备在线状态)",
    u"無法允許遠端控制：目前帳號沒有 ID"};
constexpr Text kNoNumber{
    u"Could not allow remote control: the account has no number yet. Contact support",
    u"启用被控失败: 当前账号缺少数字账号号 (accountNumber) (fail-closed: v4 受信快照按数字账号号绑定, 缺失会导致被控端拒绝所有连接)",
    u"無法允許遠端控制：目前帳號還沒有數字帳號，請聯絡支援人員"};

std::unexpected<HostHelperError> refused(const Text& message) {
    return fail(HostHelperError{.message = message});
}

bool is_key(std::string_view text) {
    constexpr std::size_t kKeyDigits = 64;
    return text.size() == kKeyDigits &&
           text.find_first_not_of("0123456789abcdefABCDEF") == std::string_view::npos;
}

}  // namespace

HostResult<std::string> snapshot_verify_keys(std::string_view built_in) {
    constexpr const char* kVariable = "QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX";
    std::string keys(base::trim(built_in));
    if (keys.empty()) keys = base::trimmed_environment(kVariable).value_or("");
    if (keys.empty()) return refused(kNoKeys);
    const auto each = base::split_list(keys);
    if (!std::ranges::all_of(each, is_key)) return refused(kWrongKeys);
    return fmt::format("{}", fmt::join(each, ","));
}

HostResult<std::vector<std::pair<std::string, std::string>>> build_host_launch_config(
    const client::bridge::AccountSession& session) {
    const client::bridge::UserProfile user = session.user.value_or(client::bridge::UserProfile());
    const std::string email(base::trim(user.email));
    const std::string id(base::trim(user.id));
    const std::string number(base::trim(user.account_number.value_or("")));
    const std::string service(base::trim(session.base_url));
    if (email.empty()) return refused(kNoEmail);
    if (id.empty()) return refused(kNoId);
    TRY(const std::string keys, snapshot_verify_keys(platform::kSnapshotVerificationKeys));
    if (number.empty()) return refused(kNoNumber);
    const std::filesystem::path state = base::state_folder().value_or("./.quillomar");
    return std::vector<std::pair<std::string, std::string>>{
        {"QUILLOMAR_HOST_ACCOUNT_ID", email},
        {"QUILLOMAR_HOST_ACCOUNT_NUMBER", number},
        {"QUILLOMAR_HOST_PRESENCE_ACCOUNT_ID", id},
        {"QUILLOMAR_BACKEND_API_BASE", service.empty() ? std::string(platform::kAccountOrigin) : service},
        {"QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX", keys},
        {"QUILLOMAR_TRUSTED_CONTROLLERS_V2_SNAPSHOT_PATH", state / "trusted_controllers_v2"},
        {"QUILLOMAR_TRUSTED_CONTROLLERS_V3_SNAPSHOT_PATH", state / "trusted_controllers_v3"},
        {"QUILLOMAR_TRUSTED_CONTROLLERS_V4_SNAPSHOT_PATH", state / "trusted_controllers_v4"},
        {"QUILLOMAR_TRUST_SNAPSHOT_FLOOR_PATH", state / "trust_snapshot_floor"},
    };
}

}  // namespace quillomar::app
