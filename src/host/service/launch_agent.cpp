#include "host/service/launch_agent.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "base/child_process.h"
#include "base/environment.h"
#include "base/hex.h"
#include "base/socket_address.h"
#include "base/stored_file.h"
#include "base/udp_socket.h"
#include "base/utf8.h"
#include "host/service/agent_logs.h"
#include "host/service/host_status.h"
#include "host/service/state_files.h"
#include "platform/launch_agent.h"
#include "platform/launchctl.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;
using Environment = std::map<std::string, std::string>;
using platform::localize;
using platform::Text;

constexpr std::string_view kLabel = "com.quillomar.host";
constexpr std::size_t kMaxStatusLen = 1 << 20;
constexpr std::string_view kRealDesktop = "--real";
constexpr std::string_view kBundle = "tech.tarnwick.quillomar.host";

constexpr Text kNoValue{"install --env requires KEY=VALUE", "install --env 需要 KEY=VALUE",
                        "install --env 需要 KEY=VALUE"};
constexpr Text kNoKey{"install --env key must not be empty", "install --env 的 KEY 不能为空",
                      "install --env 的 KEY 不可為空"};
constexpr Text kWrongKey{"install --env invalid key '{}'", "install --env 的 KEY '{}' 无效",
                         "install --env 的 KEY '{}' 無效"};
constexpr Text kProgramNotFound{"Cannot find this program's own file: {}", "无法定位当前可执行文件: {}",
                                "找不到目前的執行檔: {}"};
constexpr Text kProgramPathUnclear{"Cannot resolve the path of this program's file: {}",
                                   "无法规范化可执行文件路径: {}", "無法解析執行檔的路徑: {}"};
constexpr Text kProgramPathNotUtf8{"The path of this program's file isn't valid UTF-8",
                                   "可执行文件路径含非 UTF-8 字符", "執行檔的路徑含有非 UTF-8 字元"};
constexpr Text kTranslocated{
    "install: Quillomar runs from a temporary place. Drag it to the “Applications” folder and open it again",
    "install: Quillomar 当前运行在 macOS App Translocation 临时路径中，请将Quillomar拖到“应用程序”文件夹后重新打开",
    "install: Quillomar 目前在暫時路徑中執行，請將 Quillomar 拖到「應用程式」檔案夾後重新開啟"};
constexpr Text kWrongAddress{"install: '{}' is no address to listen at (an example: 0.0.0.0:21230)",
                             "install: 监听地址 '{}' 不是合法 SocketAddr (示例 0.0.0.0:21230)",
                             "install: 監聽位址 '{}' 無效 (範例 0.0.0.0:21230)"};
constexpr Text kLogsNotUtf8{"The path of the log folder isn't valid UTF-8", "日志目录路径非 UTF-8",
                            "記錄檔資料夾的路徑不是 UTF-8"};
constexpr Text kWouldWrite{"# [print-only] would write: {}\n", "# [print-only] 将写入: {}\n",
                           "# [print-only] 將寫入: {}\n"};
constexpr Text kWouldMakeLogs{"# [print-only] would create the log folder: {}\n",
                              "# [print-only] 将创建日志目录: {}\n",
                              "# [print-only] 將建立記錄檔資料夾: {}\n"};
constexpr Text kWouldLoad{"# [print-only] would load it: {}\n", "# [print-only] 将装载: {}\n",
                          "# [print-only] 將載入: {}\n"};
constexpr Text kWouldRun{"# [print-only] would run: {}\n", "# [print-only] 将执行: {}\n",
                         "# [print-only] 將執行: {}\n"};
constexpr Text kWouldRemove{"# [print-only] would remove: {}\n", "# [print-only] 将删除: {}\n",
                            "# [print-only] 將刪除: {}\n"};
constexpr Text kNoLogFolder{"Cannot create the log folder {}: {}", "创建日志目录 {} 失败: {}",
                            "無法建立記錄檔資料夾 {}: {}"};
constexpr Text kNoAgentFolder{"Cannot create the LaunchAgents folder: {}", "创建 LaunchAgents 目录失败: {}",
                              "無法建立 LaunchAgents 資料夾: {}"};
constexpr Text kNotWritten{"Cannot write the service's file {}: {}", "写入 plist {} 失败: {}",
                           "無法寫入服務的檔案 {}: {}"};
constexpr Text kNotRead{
    "Cannot read the service's settings {}. Remove the service with `quillomar-host uninstall`, then install it again",
    "无法读取服务设置 {}。请先运行 `quillomar-host uninstall` 移除服务，然后重新安装",
    "無法讀取服務設定 {}。請先執行 `quillomar-host uninstall` 移除服務，然後重新安裝"};
constexpr Text kNotCalled{"Cannot run launchctl bootstrap: {}", "调用 launchctl bootstrap 失败: {}",
                          "無法執行 launchctl bootstrap: {}"};
constexpr Text kNotLoaded{"launchctl bootstrap failed with {} (the service's file {} is written)",
                          "launchctl bootstrap 退出码 {} (plist 已写入 {})",
                          "launchctl bootstrap 失敗，結束代碼 {} (已寫入服務的檔案 {})"};
constexpr Text kNotStarted{"The daemon could not start{} (see {})", "守护进程未能启动{} (详见 {})",
                           "輔助服務無法啟動{}（詳見 {}）"};
constexpr Text kPortTaken{
    "Another program is using the port of {}, possibly another user's host on this computer. With the address 0.0.0.0:0 the daemon selects a free port",
    "{} 的端口已被其它程序占用，可能是本机其他用户的被控服务。使用地址 0.0.0.0:0 时，守护进程会选用空闲端口",
    "{} 的連接埠已被其他程式佔用，可能是這部電腦其他使用者的被控服務。使用位址 0.0.0.0:0 時，輔助服務會選用閒置的連接埠"};
constexpr Text kInstalled{"Installed the service {} ({})\n", "已装载 LaunchAgent {} ({})\n",
                          "已安裝服務 {} ({})\n"};
constexpr Text kNotRemoved{"Cannot remove the service's file: {}", "删除 plist 失败: {}",
                           "無法刪除服務的檔案: {}"};
constexpr Text kUninstalled{"Removed the service {}\n", "已卸载 LaunchAgent {}\n", "已移除服務 {}\n"};
constexpr Text kNotAKey{"'{}' is no controller key (64 hexadecimal digits)",
                        "'{}' 不是控制端公钥 (64 位十六进制数字)",
                        "'{}' 不是控制端公開金鑰 (64 位十六進位數字)"};
constexpr Text kNoService{
    "This user has no host service. If you start the daemon yourself, set QUILLOMAR_FILE_ROOT and QUILLOMAR_FILE_CONTROLLERS for it",
    "当前用户没有安装被控服务。如果自行启动守护进程，请为它设置 QUILLOMAR_FILE_ROOT 和 QUILLOMAR_FILE_CONTROLLERS",
    "目前的使用者沒有安裝被控服務。若自行啟動輔助服務，請為它設定 QUILLOMAR_FILE_ROOT 和 QUILLOMAR_FILE_CONTROLLERS"};
constexpr Text kShared{"This controller can now read {}\n", "此控制端现在可以读取 {}\n",
                       "此控制端現在可以讀取 {}\n"};
constexpr Text kWasNotInstalled{"The service {} was not installed\n", "LaunchAgent {} 本就未安装\n",
                                "原本就沒有安裝服務 {}\n"};

struct AgentPaths {
    fs::path property_list;
    fs::path logs;
};
std::expected<AgentPaths, std::string> places() {
    const auto property_list = platform::host_agent_file();
    if (!property_list) return fail(localize(kNoHome));
    return AgentPaths{*property_list, *agent_log_folder()};
}

bool is_variable_name(std::string_view text) {
    const auto is_letter = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
    };
    return is_letter(text.front()) &&
           std::ranges::all_of(text, [&](char c) { return is_letter(c) || (c >= '0' && c <= '9'); });
}

/// Returns the daemon's environment: that of the last installation, updated with a few variables of this
/// process and then with `settings`.
std::expected<Environment, std::string> daemon_environment(Environment environment,
                                                           const std::vector<std::string>& settings) {
    for (const char* inherited : {"QUILLOMAR_BACKEND_API_BASE", "QUILLOMAR_HOST_ACCOUNT_ID"}) {
        if (auto value = base::trimmed_environment(inherited)) environment[inherited] = *std::move(value);
    }
    for (const std::string& setting : settings) {
        const std::size_t equals = setting.find('=');
        if (equals == std::string::npos) return fail(localize(kNoValue));
        const std::string key = setting.substr(0, equals);
        if (key.empty()) return fail(localize(kNoKey));
        if (!is_variable_name(key)) return fail(localize(kWrongKey, key));
        environment[key] = setting.substr(equals + 1);
    }
    return environment;
}

/// Returns the settings of the last installation, or empty ones if there was none. Fails if they can't be
/// read: with defaults instead, a host that listened on 127.0.0.1 would listen on all addresses.
std::expected<platform::LaunchAgent, std::string> installed_agent(const fs::path& property_list) {
    std::error_code unknown;
    if (fs::symlink_status(property_list, unknown).type() == fs::file_type::not_found)
        return platform::LaunchAgent();
    auto agent = platform::LaunchAgent::read(property_list);
    if (!agent) return fail(localize(kNotRead, agent.error()));
    return agent;
}

/// Returns the arguments for the daemon's program.
std::vector<std::string> run_arguments(const LaunchAgentOptions& options,
                                       const std::vector<std::string>& before) {
    constexpr std::size_t kAddress = 2;
    const std::string address = before.size() > kAddress ? before[kAddress] : std::string(kDefaultAddress);
    std::vector<std::string> arguments{"run", options.listen_address.value_or(address)};
    if (options.real_desktop || std::ranges::find(before, kRealDesktop) != before.end())
        arguments.emplace_back(kRealDesktop);
    return arguments;
}

std::expected<std::string, std::string> installed_program() {
    std::error_code error;
    const fs::path running = fs::read_symlink("/proc/self/exe", error);
    if (error) return fail(localize(kProgramNotFound, error.message()));
    std::string program = fs::canonical(running, error).string();
    if (error) return fail(localize(kProgramPathUnclear, error.message()));
    if (!base::is_utf8(program)) return fail(localize(kProgramPathNotUtf8));
    if (program.find("/AppTranslocation/") != std::string::npos) return fail(localize(kTranslocated));
    return program;
}

std::string xml_escaped(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        switch (c) {
            case '"': escaped += "&quot;"; break;
            case '&': escaped += "&amp;"; break;
            case '\'': escaped += "&apos;"; break;
            case '<': escaped += "&lt;"; break;
            case '>': escaped += "&gt;"; break;
            default: escaped += c;
        }
    }
    return escaped;
}

std::string property_list(const std::vector<std::string>& command, const Environment& environment,
                          const fs::path& logs) {
    std::string text = R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
)";
    const auto element = [&](int level, std::string_view tag, std::string_view content) {
        text += fmt::format("{:{}}<{}>{}</{}>\n", "", 4 * level, tag, xml_escaped(content), tag);
    };
    const auto line = [&](int level, std::string_view tag) {
        text += fmt::format("{:{}}{}\n", "", 4 * level, tag);
    };

    element(1, "key", "Label");
    element(1, "string", kLabel);
    element(1, "key", "ProgramArguments");
    line(1, "<array>");
    for (const std::string& argument : command) element(2, "string", argument);
    line(1, "</array>");
    element(1, "key", "RunAtLoad");
    line(1, "<true/>");
    element(1, "key", "KeepAlive");
    line(1, "<dict>");
    element(2, "key", "SuccessfulExit");
    line(2, "<false/>");
    line(1, "</dict>");
    element(1, "key", "ProcessType");
    element(1, "string", "Interactive");
    element(1, "key", "AssociatedBundleIdentifiers");
    line(1, "<array>");
    element(2, "string", kBundle);
    line(1, "</array>");
    if (!environment.empty()) {
        element(1, "key", "EnvironmentVariables");
        line(1, "<dict>");
        for (const auto& [key, value] : environment) {
            element(2, "key", key);
            element(2, "string", value);
        }
        line(1, "</dict>");
    }
    text += '\n';
    element(1, "key", "StandardOutPath");
    element(1, "string", (logs / kOutputLog).string());
    element(1, "key", "StandardErrorPath");
    element(1, "string", (logs / kErrorLog).string());
    return text + "</dict>\n</plist>\n";
}

/// Returns the command as a user would enter it.
std::string unload_command() { return fmt::format("launchctl bootout gui/$(id -u)/{}", kLabel); }

bool is_taken(const base::SocketAddress& address) {
    const auto socket = base::UdpSocket::bind(address);
    return !socket && socket.error().kind() == base::IoErrorKind::AddrInUse;
}

std::string domain() { return fmt::format("gui/{}", ::getuid()); }

std::expected<base::ExitStatus, base::IoError> launchctl(std::vector<std::string> arguments,
                                                         const base::ChildStreams& streams = {}) {
    std::fflush(stdout);  // flushed first, because launchctl writes to the same stream
    arguments.insert(arguments.begin(), platform::launchctl_program());
    TRY(auto running, base::ChildProcess::start(arguments, streams));
    return running.wait();
}

/// Ignores errors, because the service may not be loaded.
void unload() {
    (void)launchctl({"bootout", fmt::format("{}/{}", domain(), kLabel)}, {.errors = "/dev/null"});
}

/// The field of the daemon's status file that shows when it started.
struct DaemonStart {
    std::uint64_t started_at_ms;
    JSON_RECORD(DaemonStart, started_at_ms)
};

bool runs_since(std::uint64_t since_ms) {
    const auto text = base::read_text_file(host_status_path().value_or(fs::path()), kMaxStatusLen);
    const auto status = text ? base::read_json<DaemonStart>(*text) : fail(std::string());
    return status && status->started_at_ms >= since_ms;
}

/// Searches the log from position `offset` for the reason why a daemon couldn't start.
std::optional<std::string> start_failure(const fs::path& log, std::uintmax_t offset) {
    std::ifstream lines(log);
    lines.seekg(static_cast<std::streamoff>(offset));
    for (std::string line; std::getline(lines, line);) {
        const std::size_t found = line.find(kStartFailure);
        if (found != std::string::npos) return line.substr(found + kStartFailure.size());
    }
    return std::nullopt;
}

/// Does what install_launch_agent() does, but doesn't report the success.
Outcome<std::string> install(const AgentPaths& place, const LaunchAgentOptions& options) {
    TRY(const platform::LaunchAgent before, installed_agent(place.property_list));
    TRY(const Environment environment, daemon_environment(before.environment, options.settings));
    std::vector<std::string> command = run_arguments(options, before.program_arguments);
    const std::string listen_address = command[1];
    const auto address = base::SocketAddress::parse(listen_address);
    if (!address) return fail(localize(kWrongAddress, listen_address));
    TRY(const std::string program, installed_program());
    command.insert(command.begin(), program);
    const std::string file = place.property_list.string();
    if (!base::is_utf8(place.logs.string())) return fail(localize(kLogsNotUtf8));

    const std::string content = property_list(command, environment, place.logs);
    if (options.print_only) {
        fmt::print("{}{}{}", localize(kWouldWrite, file), localize(kWouldMakeLogs, place.logs.string()),
                   localize(kWouldLoad,
                            unload_command() + " 2>/dev/null; launchctl bootstrap gui/$(id -u) <plist>"));
        fmt::print("---8<--- {}.plist ---8<---\n{}", kLabel, content);
        return {};
    }

    if (const auto made = base::create_folders(place.logs); !made) {
        return fail(localize(kNoLogFolder, place.logs.string(), made.error().message()));
    }
    if (const auto made = base::create_folders(place.property_list.parent_path()); !made) {
        return fail(localize(kNoAgentFolder, made.error().message()));
    }
    if (const auto written = base::store_file(place.property_list, bytes_of(content), 0666); !written) {
        return fail(localize(kNotWritten, file, written.error().message()));
    }
    unload();
    const fs::path log = place.logs / kErrorLog;
    std::error_code error;
    const std::uintmax_t logged = fs::exists(log, error) ? fs::file_size(log, error) : 0;
    const std::uint64_t since_ms = base::unix_time_ms();
    const auto loaded = launchctl({"bootstrap", domain(), file});
    if (!loaded) return fail(localize(kNotCalled, loaded.error().message()));
    if (!loaded->success()) return fail(localize(kNotLoaded, loaded->text(), file));
    const Instant deadline = base::monotonic_now() + options.timeout;
    while (!runs_since(since_ms)) {
        const auto failure = start_failure(log, logged);
        if (!failure && base::monotonic_now() < deadline) {
            std::this_thread::sleep_for(50ms);
            continue;
        }
        unload();  // otherwise the service could start later, when the user doesn't expect it
        if (is_taken(*address)) return fail(localize(kPortTaken, listen_address));
        return fail(localize(kNotStarted, failure ? ": " + *failure : "", log.string()));
    }
    return {};
}

}  // namespace

Outcome<std::string> install_launch_agent(const LaunchAgentOptions& options) {
    TRY(const AgentPaths place, places());
    TRY_DO(install(place, options));
    if (!options.print_only) fmt::print("{}", localize(kInstalled, kLabel, place.property_list.string()));
    return {};
}

Outcome<std::string> uninstall_launch_agent(bool print_only) {
    TRY(const AgentPaths place, places());
    if (print_only) {
        fmt::print("{}{}", localize(kWouldRun, unload_command()),
                   localize(kWouldRemove, place.property_list.string()));
        return {};
    }
    // The file is removed first, because the daemon then notifies its controller that remote control is off.
    std::error_code error;
    const bool removed = fs::remove(place.property_list, error);
    unload();
    if (error) return fail(localize(kNotRemoved, error.message()));
    fmt::print("{}", localize(removed ? kUninstalled : kWasNotInstalled, kLabel));
    return {};
}

Outcome<std::string> share_files_with(const std::string& controller) {
    constexpr std::size_t kKeySize = 32;
    const auto key = base::from_hex(controller);
    if (!key || key->size() != kKeySize) return fail(localize(kNotAKey, controller));
    TRY(const AgentPaths place, places());
    TRY(const platform::LaunchAgent before, installed_agent(place.property_list));
    if (before.program_arguments.empty()) return fail(localize(kNoService));
    const auto setting = [&](const char* name) {
        const auto found = before.environment.find(name);
        return found == before.environment.end() ? "" : found->second;
    };
    std::string folder = setting("QUILLOMAR_FILE_ROOT");
    if (folder.empty()) folder = fmt::format("shared={}", base::state_folder()->parent_path().string());
    std::string readers = setting("QUILLOMAR_FILE_CONTROLLERS");
    if (!readers.contains(controller)) readers += (readers.empty() ? "" : ",") + controller;
    TRY_DO(install(place,
                   {.settings = {"QUILLOMAR_FILE_ROOT=" + folder, "QUILLOMAR_FILE_CONTROLLERS=" + readers}}));
    fmt::print("{}", localize(kShared, folder.substr(folder.find('=') + 1)));
    return {};
}

}  // namespace quillomar::host
