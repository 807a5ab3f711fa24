#include "app/core/hosting/host_helper.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <QCoreApplication>
#include <QDir>
#include <QRegularExpression>
#include <QStandardPaths>
#include <QtConcurrent>
#include <array>
#include <csignal>

#include "app/core/account/account_session_manager.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/background_process.h"
#include "app/core/common/coroutine.h"
#include "app/core/hosting/host_files.h"
#include "app/core/hosting/host_launch_config.h"
#include "app/core/hosting/host_service.h"
#include "base/environment.h"
#include "base/strings.h"
#include "base/udp_socket.h"
#include "base/utf8.h"
#include "platform/launch_agent.h"
#include "platform/launchctl.h"
#include "platform/screen_lock.h"

namespace quillomar::app {

constexpr Text kMoveToApplications{u"Drag Quillomar to the “Applications” folder and open it again",
                                   u"请将Quillomar拖到“应用程序”文件夹后重新打开",
                                   u"請將 Quillomar 拖到「應用程式」資料夾後重新開啟"};

namespace {

constexpr Text kActionFailed{u"Action failed. Please try again.", u"操作失败，请重试。",
                             u"操作失敗，請再試一次。"};
constexpr Text kNoProgram{u"The helper program quillomar-host was not found (searched: %1)",
                          u"找不到 quillomar-host 守护程序 (查找路径: %1)",
                          u"找不到 quillomar-host 輔助服務（搜尋路徑：%1）"};
constexpr Text kAccountUnknown{u"Could not set up account trust: the account has no ID or no email",
                               u"账号信任配置失败: 当前账号 id 或邮箱为空",
                               u"帳號信任設定失敗：目前帳號的 ID 或電子郵件為空"};
constexpr Text kNotSignedIn{
    u"Could not allow remote control: please sign in first",
    u"启用被控失败: 未检测到已登录账号; 账号受信被控需先登录账号 (fail-closed: 不安装无信任上下文的被控守护)",
    u"無法允許遠端控制：請先登入帳號"};
constexpr Text kNotEnabled{u"Could not allow remote control: %1", u"启用被控失败: %1",
                           u"無法允許遠端控制：%1"};
constexpr Text kNotDisabled{u"Could not turn off remote control: %1", u"停用被控失败: %1",
                            u"無法關閉遠端控制：%1"};
constexpr Text kAuthFailed{u"Could not use the authorization settings: %1", u"授权配置操作失败: %1",
                           u"授權設定操作失敗：%1"};
constexpr Text kAnswerUnclear{u"The helper program's answer could not be read: %1", u"守护输出无法解析: %1",
                              u"無法解讀輔助服務的輸出：%1"};
constexpr Text kUnknownMode{u"The helper program uses an unknown authorization method: %1",
                            u"守护返回未知授权模式: %1", u"輔助服務使用不明的授權方式：%1"};
constexpr Text kTooShort{u"The permanent password must be at least 8 characters", u"永久密码至少 8 个字符",
                         u"永久密碼至少需要 8 個字元"};
constexpr Text kNoPasswordNeeded{u"This authorization method takes no password", u"非密码模式不接受密码参数",
                                 u"此授權方式不使用密碼"};
constexpr Text kCodeUnclear{u"The helper program's one-time connection code could not be read",
                            u"守护返回的一次性码格式异常", u"無法解讀輔助服務的一次性連線碼"};

constexpr qsizetype kMinPasswordLength = 8;
const QString kListenAddress = QStringLiteral("0.0.0.0:21230");  // port that controllers expect
// Uses any free port. Controllers learn it from the relays.
const QString kAnyPort = QStringLiteral("0.0.0.0:0");

constexpr std::array<std::pair<std::string_view, HostAuthModeOption>, 3> kModes{
    {{"account_trust", HostAuthModeOption::AccountTrust},
     {"permanent_password", HostAuthModeOption::PermanentPassword},
     {"one_time", HostAuthModeOption::OneTime}}};

std::unexpected<HostHelperError> refused(LocalizedText message) {
    return fail(HostHelperError{.message = std::move(message)});
}
std::unexpected<HostHelperError> refused(const Text& text, std::string_view reason) {
    return refused({text, {QString::fromUtf8(reason)}});
}
std::unexpected<HostHelperError> unexpected_failure(std::string detail) {
    return fail(HostHelperError{.detail = std::move(detail)});
}

std::string first_line(std::string_view text) {
    return std::string(base::trim(text.substr(0, text.find('\n'))));
}

/// Returns true if a program of another user occupies the port, such as that user's host. Returns false if it
/// is a daemon that this user has started manually, because two daemons would be the same host.
bool is_port_used_by_another_user() {
    const auto address = base::SocketAddress::parse(kListenAddress.toStdString());
    const auto socket = base::UdpSocket::bind(*address);
    if (socket || socket.error().kind() != base::IoErrorKind::AddrInUse) return false;
    const auto own = read_host_runtime_status(host_status_path());
    return !own || ::kill(static_cast<pid_t>(own->pid), 0) != 0;
}

/// Returns the file with the settings that the service had when it was removed.
std::filesystem::path removed_service_file() {
    return base::state_folder().value_or("./.quillomar") / "removed_service.plist";
}

bool has_id_and_email(const std::optional<bridge::UserProfile>& user) {
    return user && !base::trim(user->id).empty() && !base::trim(user->email).empty();
}

}  // namespace

LocalizedText HostHelperError::text() const {
    return message.empty() ? LocalizedText(kActionFailed) : message;
}

bool is_app_translocated() { return QCoreApplication::applicationFilePath().contains(u"/AppTranslocation/"); }

QFuture<HostResult<HelperRunResult>> run_host_helper(const QString& program, const QStringList& arguments,
                                                     const QString& input) {
    using Result = HostResult<HelperRunResult>;
    QProcess* const process = new_background_process();
    auto ended = QtFuture::connect(process, &QProcess::finished)
                     .then([process](const std::tuple<int, QProcess::ExitStatus>& end) -> Result {
                         const auto [code, how] = end;
                         HelperRunResult result{.exit_code = how == QProcess::NormalExit ? code : -1,
                                                .output = process->readAllStandardOutput().toStdString(),
                                                .errors = process->readAllStandardError().toStdString()};
                         if (!base::is_utf8(result.output) || !base::is_utf8(result.errors))
                             return unexpected_failure("the program's output isn't UTF-8");
                         return result;
                     });
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QStringLiteral("LANGUAGE"), language_code());
    process->setProcessEnvironment(environment);
    process->start(program, arguments);
    if (!process->waitForStarted()) {
        const std::string why = process->errorString().toStdString();
        delete process;
        return QtFuture::makeReadyFuture(Result(unexpected_failure(why)));
    }
    process->write(input.toUtf8());
    process->closeWriteChannel();
    return ended;
}

HostHelper::HostHelper(AccountSessionManager& account, Run run) : account_(account), run_(std::move(run)) {}

HostResult<QString> HostHelper::locate_host_helper() {
    if (!program_.isEmpty()) return program_;
    const std::filesystem::path contents =
        std::filesystem::path(QCoreApplication::applicationDirPath().toStdString()).parent_path();
    const std::filesystem::path state = base::state_folder().value_or("./.quillomar");
    const std::vector<std::string> places{
        contents / "Resources/QuillomarHost.app/Contents/MacOS/quillomar-host",
        contents / "Resources/quillomar-host",
        state / "bin/quillomar-host",
        "/usr/local/bin/quillomar-host",
        state.parent_path() / ".local/bin/quillomar-host",
    };
    for (const std::string& place : places) {
        std::error_code error;
        if (std::filesystem::exists(place, error)) return program_ = QString::fromStdString(place);
    }
    return refused(kNoProgram, fmt::format("{}", fmt::join(places, ", ")));
}

QFuture<HostResult<HelperRunResult>> HostHelper::run(const QStringList& arguments, const QString& input) {
    const auto program = locate_host_helper();
    if (!program) return QtFuture::makeReadyFuture(HostResult<HelperRunResult>(fail(program.error())));
    return run_(*program, arguments, input);
}

// The service

QFuture<HostResult<void>> HostHelper::enable_hosting(bool belongs_to_another_account) {
    if (is_app_translocated()) co_return refused(kMoveToApplications);
    if (const auto program = locate_host_helper(); !program) co_return fail(program.error());
    const std::int64_t generation = account_.session_generation();
    auto session = account_.session();
    if (session && !has_id_and_email(session->user)) {
        const auto profile = co_await account_.fetch_user_profile(*session);
        if (!profile) co_return unexpected_failure(profile.error().text());
        if (!has_id_and_email(*profile)) co_return refused(kAccountUnknown);
        session->user = *profile;
    }
    if (!session || generation != account_.session_generation()) co_return refused(kNotSignedIn);
    auto config = build_host_launch_config(*session);
    if (!config) co_return fail(config.error());
    if (belongs_to_another_account) {
        const auto removed =
            platform::LaunchAgent::read(removed_service_file()).value_or(platform::LaunchAgent());
        for (auto& [name, value] : *config) {
            // An update may have changed the other settings, such as the keys that sign trust snapshots.
            if (!name.starts_with("QUILLOMAR_HOST_")) continue;
            const auto previous = removed.environment.find(name);
            if (previous != removed.environment.end()) value = previous->second;
        }
    }

    QStringList arguments{"install", kListenAddress, "--real"};
    for (const auto& [name, value] : *config)
        arguments << QString::fromStdString(fmt::format("--env={}={}", name, value));
    log_info("host", "enable: install addr=" + kListenAddress.toStdString() + " real=true");
    auto installed = co_await run(arguments);
    if (installed && installed->exit_code != 0 && is_port_used_by_another_user()) {
        log_info("host", "enable: the port is taken, installing with another one");
        arguments[1] = kAnyPort;
        installed = co_await run(arguments);
    }
    if (!installed) co_return fail(installed.error());
    if (installed->exit_code != 0) {
        const std::string error = first_line(installed->errors);
        log_error("host", fmt::format("enable: install failed exit={} err={}", installed->exit_code, error));
        const std::string reason = error + " " + first_line(installed->output);
        co_return refused(kNotEnabled, base::trim(reason));
    }
    log_info("host", "enable: installed");
    co_return HostResult<void>();
}

QFuture<HostResult<void>> HostHelper::disable_hosting() {
    log_info("host", "disable: uninstall");
    std::error_code ignored;
    std::filesystem::copy_file(platform::host_agent_file().value_or(""), removed_service_file(),
                               std::filesystem::copy_options::overwrite_existing, ignored);
    const QStringList arguments{"uninstall"};
    const auto removed = co_await run(arguments);
    if (!removed) co_return fail(removed.error());
    if (removed->exit_code != 0) {
        const std::string error = first_line(removed->errors);
        log_error("host", fmt::format("disable: uninstall failed exit={} err={}", removed->exit_code, error));
        co_return refused(kNotDisabled, error);
    }
    log_info("host", "disable: uninstalled");
    co_return HostResult<void>();
}

QFuture<HostResult<HelperServiceStatus>> HostHelper::read_helper_service_status() {
    const QString launchctl = QString::fromStdString(platform::launchctl_program());
    const QStringList arguments{"print", host_service_name()};
    const auto outcome = co_await run_(launchctl, arguments, QString());
    if (!outcome) co_return fail(outcome.error());
    if (outcome->exit_code != 0) co_return HelperServiceStatus();
    HelperServiceStatus status{.installed = true};
    bool has_pid = false;
    for (const QString& each : QString::fromStdString(outcome->output).split(u'\n')) {
        const QString line = each.trimmed();
        if (line == u"state = running") status.running = true;
        if (has_pid || !line.startsWith(u"pid =")) continue;
        has_pid = true;
        bool is_number = false;
        const int pid = line.section(u'=', -1).trimmed().toInt(&is_number);
        if (is_number) status.pid = pid;
    }
    co_return status;
}

bool HostHelper::service_trusts_another_account(const std::string& account_id) {
    const auto service = platform::LaunchAgent::read(platform::host_agent_file().value_or(""));
    if (!service) return false;
    const auto trusted = service->environment.find("QUILLOMAR_HOST_PRESENCE_ACCOUNT_ID");
    return trusted != service->environment.end() && trusted->second != account_id;
}

namespace {

bool is_x11_offered() {
    const QStringList folders = QStandardPaths::locateAll(
        QStandardPaths::GenericDataLocation, QStringLiteral("xsessions"), QStandardPaths::LocateDirectory);
    return std::ranges::any_of(folders, [](const QString& folder) {
        return !QDir(folder).entryList({QStringLiteral("*.desktop")}).isEmpty();
    });
}

}  // namespace

QFuture<HostPermissionProbe> HostHelper::probe_host_permissions() {
    const QStringList arguments{"probe", "--real"};
    const auto outcome = co_await run(arguments);
    if (!outcome || outcome->exit_code != 0) co_return HostPermissionProbe();
    const bool locks_with_login_screen = co_await QtConcurrent::run(platform::locks_with_login_screen);
    static const QRegularExpression kGranted(QStringLiteral(R"(granted_permissions:\s*\[([^\]]*)\])"));
    const QString granted = kGranted.match(QString::fromStdString(outcome->output)).captured(1);
    co_return HostPermissionProbe{.screen_granted = granted.contains(u"Screen"),
                                  .input_granted = granted.contains(u"InputInject"),
                                  .probed = true,
                                  .wayland = outcome->output.contains("backend: Pipewire"),
                                  .x11_offered = is_x11_offered(),
                                  .locks_with_login_screen = locks_with_login_screen};
}

// Authorization of controllers

QFuture<HostResult<std::string>> HostHelper::run_auth_config(QStringList arguments, QString input) {
    arguments.prepend("auth-config");
    const auto outcome = co_await run(arguments, input);
    if (!outcome) co_return fail(outcome.error());
    if (outcome->exit_code != 0) co_return refused(kAuthFailed, first_line(outcome->errors));
    const std::string answer(base::trim(outcome->output));
    const auto json = base::parse_json(answer);
    if (!json || !std::holds_alternative<base::JsonValue::Object>(json->content))
        co_return refused(kAnswerUnclear, first_line(answer));
    co_return answer;
}

namespace {

struct ShownAuthConfig {
    std::optional<std::string> mode, source;
    std::optional<bool> password_set;
    std::optional<double> one_time_active;
    JSON_RECORD(ShownAuthConfig, mode, source, password_set, one_time_active)
};
struct IssuedCode {
    std::optional<std::string> code;
    std::optional<double> expires_at_ms;
    JSON_RECORD(IssuedCode, code, expires_at_ms)
};

}  // namespace

QFuture<HostResult<HostAuthStatus>> HostHelper::read_host_auth_config() {
    const QStringList arguments{"show"};
    const auto answer = co_await run_auth_config(arguments);
    if (!answer) co_return fail(answer.error());
    const auto shown = base::read_json<ShownAuthConfig>(*answer);
    if (!shown) co_return unexpected_failure(shown.error());
    const std::string mode = shown->mode.value_or("");
    for (const auto& [name, option] : kModes) {
        if (name != mode) continue;
        co_return HostAuthStatus{
            .mode = option,
            .password_set = shown->password_set.value_or(false),
            .one_time_active = static_cast<std::int64_t>(shown->one_time_active.value_or(0)),
            .source = shown->source.value_or("unknown")};
    }
    co_return refused(kUnknownMode, mode);
}

QFuture<HostResult<void>> HostHelper::set_host_auth_mode(HostAuthModeOption mode, QString password) {
    const bool with_password = mode == HostAuthModeOption::PermanentPassword;
    if (with_password && password.size() < kMinPasswordLength) co_return refused(kTooShort);
    if (!with_password && !password.isEmpty()) co_return refused(kNoPasswordNeeded);
    const std::string_view name =
        std::ranges::find(kModes, mode, [](const auto& each) { return each.second; })->first;
    const QStringList arguments{"set-mode", QString::fromStdString(std::string(name))};
    const QString input = with_password ? password + u'\n' : QString();
    const auto answer = co_await run_auth_config(arguments, input);
    if (!answer) co_return fail(answer.error());
    co_return HostResult<void>();
}

QFuture<HostResult<IssuedOneTimeCode>> HostHelper::issue_one_time_code() {
    const QStringList arguments{"issue-otc", "--ttl-secs=600"};
    const auto answer = co_await run_auth_config(arguments);
    if (!answer) co_return fail(answer.error());
    const auto issued = base::read_json<IssuedCode>(*answer);
    if (!issued) co_return unexpected_failure(issued.error());
    if (!issued->code || !issued->expires_at_ms) co_return refused(kCodeUnclear);
    co_return IssuedOneTimeCode{.code = *issued->code,
                                .expires_at_ms = static_cast<std::int64_t>(*issued->expires_at_ms)};
}

}  // namespace quillomar::app
