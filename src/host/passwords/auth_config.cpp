#include "host/passwords/auth_config.h"

#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "base/clock.h"
#include "base/hex.h"
#include "base/json_record.h"
#include "base/result.h"
#include "base/strings.h"
#include "base/utf8.h"
#include "crypto/suite.h"
#include "host/passwords/host_auth.h"
#include "host/passwords/one_time_codes.h"
#include "host/passwords/password_hash.h"
#include "host/service/state_files.h"

namespace quillomar::host {

/// The JSON replies that the app parses.
namespace auth_config_reply {

struct Show {
    HostAuthMode mode;
    std::uint64_t one_time_active;
    bool password_set;
    std::string source;
    JSON_RECORD(Show, mode, one_time_active, password_set, source)
};
struct SetMode {
    HostAuthMode mode;
    bool ok;
    bool password_set;
    JSON_RECORD(SetMode, mode, ok, password_set)
};
struct IssueCode {
    std::string code;
    std::uint64_t expires_at_ms;
    std::uint64_t ttl_secs;
    JSON_RECORD(IssueCode, code, expires_at_ms, ttl_secs)
};

}  // namespace auth_config_reply

namespace {

using Reply = std::expected<std::string, std::string>;
using Arguments = std::span<const std::string>;
using platform::localize;
using platform::Text;

constexpr Text kNotRead{"Cannot read the password from standard input",
                        "读取密码 (stdin) 失败: the input can't be read", "無法從標準輸入讀取密碼"};
constexpr Text kNotUtf8{"The password on standard input isn't valid UTF-8",
                        "读取密码 (stdin) 失败: stream did not contain valid UTF-8",
                        "標準輸入的密碼不是有效的 UTF-8"};
constexpr Text kTooShort{"The password needs at least 8 characters", "密码至少 8 个字符",
                         "密碼至少 8 個字元"};
constexpr Text kNotHashed{"Cannot hash the password: {}", "argon2 哈希失败: {}", "無法計算密碼的雜湊值: {}"};
constexpr Text kSetModeUsage{"usage: auth-config set-mode <account_trust|permanent_password|one_time>",
                             "用法: auth-config set-mode <account_trust|permanent_password|one_time>",
                             "用法: auth-config set-mode <account_trust|permanent_password|one_time>"};
constexpr Text kUnknownMode{"There is no mode {} (account_trust|permanent_password|one_time)",
                            "非法模式: {} (account_trust|permanent_password|one_time)",
                            "沒有此模式: {} (account_trust|permanent_password|one_time)"};
constexpr Text kNoNumber{"--ttl-secs is not a number: {}", "--ttl-secs 不是数字: {}",
                         "--ttl-secs 不是數字: {}"};
constexpr Text kOtherMode{"The mode is {}, not one_time: call set-mode one_time first",
                          "当前模式 {} 不是 one_time, 先 set-mode one_time",
                          "目前模式 {} 不是 one_time，請先執行 set-mode one_time"};
constexpr Text kUnknownCommand{"auth-config has no subcommand {} (show|set-mode|issue-otc)",
                               "未知 auth-config 子命令: {} (show|set-mode|issue-otc)",
                               "auth-config 沒有此子命令: {} (show|set-mode|issue-otc)"};

constexpr std::size_t kMinPasswordLen = 8;
constexpr std::uint64_t kDefaultTtlSecs = 600;
constexpr std::uint64_t kMinTtlSecs = 30;

std::uint64_t count_active_codes() {
    const auto path = one_time_codes_path();
    if (!path) return 0;
    OneTimeCodes codes = load_one_time_codes(*path).value_or(OneTimeCodes());
    remove_expired(codes, base::unix_time_ms());
    return codes.size();
}

Reply show() {
    EffectiveHostAuth auth = load_host_auth_config();
    return base::write_json(auth_config_reply::Show{auth.mode, count_active_codes(),
                                                    auth.password_phc.has_value(), std::string(auth.source)});
}

std::size_t count_characters(std::string_view text) {
    std::size_t count = 0;
    for (std::size_t at = 0; at < text.size(); at += base::code_point_at(text, at).length) ++count;
    return count;
}

/// Hides what the user types in the terminal, until it is destroyed.
class ScopedHiddenInput {
 public:
    ScopedHiddenInput() {
        if (!at_terminal_) return;
        termios hidden = original_settings_;
        hidden.c_lflag = (hidden.c_lflag & ~tcflag_t{ECHO}) | ECHONL;
        ::tcsetattr(STDIN_FILENO, TCSANOW, &hidden);
    }
    ~ScopedHiddenInput() {
        if (at_terminal_) ::tcsetattr(STDIN_FILENO, TCSANOW, &original_settings_);
    }
    ScopedHiddenInput(const ScopedHiddenInput&) = delete;
    ScopedHiddenInput& operator=(const ScopedHiddenInput&) = delete;

 private:
    termios original_settings_{};
    const bool at_terminal_ = ::tcgetattr(STDIN_FILENO, &original_settings_) == 0;
};

/// Reads a new password from the next line and returns its hash.
Reply read_new_password(std::istream& input) {
    const ScopedHiddenInput hidden;
    std::string line;
    std::getline(input, line);
    if (input.bad()) return fail(localize(kNotRead));
    if (!base::is_utf8(line)) return fail(localize(kNotUtf8));
    while (line.ends_with('\r')) line.pop_back();
    if (count_characters(line) < kMinPasswordLen) return fail(localize(kTooShort));
    auto phc = hash_password_argon2id(bytes_of(line));
    if (!phc) return fail(localize(kNotHashed, phc.error()));
    return *phc;
}

Reply set_mode(Arguments arguments, std::istream& input) {
    if (arguments.size() < 2) return fail(localize(kSetModeUsage));
    auto mode = base::json_value_of<HostAuthMode>(arguments[1]);
    if (!mode) return fail(localize(kUnknownMode, arguments[1]));
    HostAuthConfig config{1, *mode, std::nullopt};
    if (*mode == HostAuthMode::PermanentPassword) {
        TRY(config.password_phc, read_new_password(input));
    }
    TRY(auto config_path, host_auth_path());
    TRY(auto codes_path, one_time_codes_path());
    TRY(auto config_lock, lock_state_file(config_path));
    {
        TRY(auto codes_lock, lock_state_file(codes_path));
        TRY_DO(save_one_time_codes(codes_path, {}));
    }
    TRY_DO(write_private_file_atomic(config_path, bytes_of(base::write_json(config, 2))));
    return base::write_json(auth_config_reply::SetMode{*mode, true, config.password_phc.has_value()});
}

std::expected<std::uint64_t, std::string> ttl_of(Arguments arguments) {
    constexpr std::string_view kOption = "--ttl-secs=";
    auto option = std::find_if(arguments.begin(), arguments.end(),
                               [&](const std::string& argument) { return argument.starts_with(kOption); });
    if (option == arguments.end()) return kDefaultTtlSecs;
    std::string_view value = std::string_view(*option).substr(kOption.size());
    auto seconds = base::parse_u64(value);
    if (!seconds) return fail(localize(kNoNumber, value));
    return std::clamp(*seconds, kMinTtlSecs, kMaxCodeLifetimeSecs);
}

Reply issue_one_time_code(Arguments arguments) {
    TRY(std::uint64_t ttl_secs, ttl_of(arguments));
    TRY(auto config_path, host_auth_path());
    TRY(auto codes_path, one_time_codes_path());
    const std::uint64_t now_ms = base::unix_time_ms();
    TRY(auto config_lock, lock_state_file(config_path));
    HostAuthMode mode = read_host_auth_file(config_path).mode;
    if (mode != HostAuthMode::OneTime) return fail(localize(kOtherMode, base::json_text_of(mode)));
    TRY(auto codes_lock, lock_state_file(codes_path));
    const auto stored = load_one_time_codes(codes_path);
    // If the file is damaged, its codes are already lost, and the new one replaces them.
    if (!stored && stored.error().kind() != base::IoErrorKind::InvalidData)
        return fail(stored.error().message());
    OneTimeCodes codes = stored.value_or(OneTimeCodes());
    remove_expired(codes, now_ms);

    std::array<std::uint8_t, 16> random;
    crypto::fill_random(random);
    auth_config_reply::IssueCode issued{base::to_hex(random), now_ms + ttl_secs * 1000, ttl_secs};
    auto phc = hash_password_argon2id(bytes_of(issued.code));
    if (!phc) return fail(std::string(phc.error()));
    codes.push_back({*phc, issued.expires_at_ms});
    TRY_DO(save_one_time_codes(codes_path, codes));
    return base::write_json(issued);
}

}  // namespace

std::expected<std::string, std::string> run_auth_config(Arguments arguments, std::istream& input) {
    if (arguments.empty() || arguments[0] == "show") return show();
    if (arguments[0] == "set-mode") return set_mode(arguments, input);
    if (arguments[0] == "issue-otc") return issue_one_time_code(arguments);
    return fail(localize(kUnknownCommand, arguments[0]));
}

}  // namespace quillomar::host
