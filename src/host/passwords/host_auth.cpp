#include "host/passwords/host_auth.h"

#include <fmt/format.h>

#include "base/debug_form.h"
#include "base/environment.h"
#include "base/files.h"
#include "host/service/state_files.h"

namespace quillomar::host {
namespace {

constexpr std::string_view kOnlyTrustedKeys = "fail-closed 回落 account_trust";

}  // namespace

EffectiveHostAuth load_host_auth_config() {
    auto path = host_auth_path();
    if (path) return read_host_auth_file(*path);
    fmt::print(stderr, "解析 host_auth 配置路径失败 ({}), {}\n", path.error(), kOnlyTrustedKeys);
    return {};
}

EffectiveHostAuth read_host_auth_file(const std::filesystem::path& path) {
    EffectiveHostAuth invalid{HostAuthMode::AccountTrust, std::nullopt, "invalid-file"};
    auto text = base::read_text_file(path, kMaxStateFileLen);
    if (!text && text.error().kind() == base::IoErrorKind::NotFound) {
        auto phc = base::trimmed_environment("QUILLOMAR_HOST_AUTH_PASSWORD_PHC");
        return phc ? EffectiveHostAuth{HostAuthMode::PermanentPassword, phc, "env"} : EffectiveHostAuth();
    }
    if (!text) {
        fmt::print(stderr, "读取 {} 失败 ({}), {}\n", path.string(), text.error().message(),
                   kOnlyTrustedKeys);
        return invalid;
    }
    auto config = base::read_json<HostAuthConfig>(*text);
    if (!config) {
        fmt::print(stderr, "host_auth.json 解析失败 ({}), {}\n", base::printable(config.error()),
                   kOnlyTrustedKeys);
        return invalid;
    }
    if (config->mode == HostAuthMode::PermanentPassword && !config->password_phc) {
        fmt::print(stderr, "host_auth.json mode=permanent_password 但缺 password_phc, {}\n",
                   kOnlyTrustedKeys);
        return invalid;
    }
    return {config->mode, config->password_phc, "file"};
}

std::expected<std::filesystem::path, std::string> host_auth_path() {
    return state_path("QUILLOMAR_HOST_AUTH_CONFIG_PATH", "host_auth.json");
}

}  // namespace quillomar::host
