#include "host/daemon/command_line.h"

#include <fmt/format.h>

#include <algorithm>
#include <iostream>

#include "base/build_info.h"
#include "base/strings.h"
#include "crypto/identifiers.h"
#include "host/daemon/bounded_log.h"
#include "host/daemon/capture_watch.h"
#include "host/daemon/display_report.h"
#include "host/daemon/encoder_report.h"
#include "host/daemon/run_daemon.h"
#include "host/daemon/version_detail.h"
#include "host/desktop/notice_helper.h"
#include "host/passwords/auth_config.h"
#include "host/service/agent_logs.h"
#include "host/service/end_session_command.h"
#include "host/service/launch_agent.h"
#include "host/trust/host_identity.h"
#include "platform/texts.h"

namespace quillomar::host {
namespace {

using platform::Text;

constexpr int kSuccess = 0;
constexpr int kFailed = 1;
constexpr int kNotOffered = 2;

/// The value follows as the next argument or after "=".
constexpr std::string_view kBackendOption = "--backend";

constexpr std::string_view kUsage =
    "usage: quillomar-host [display-report|desktop-report|notice-test [--audio]|capture-watch [secs]|"
    "session-helper|run [addr] [--real]|probe [--real]|install [addr] [--real] [--print] "
    "[--env=KEY=VALUE...]|uninstall [--print]|service-status|end-session [--help]|encoder-report "
    "[--bench[=WxH[:frames]]]|auth-config <show|set-mode <mode>|issue-otc [--ttl-secs=N]>|"
    "request-permissions|version|--version]";

int fail_with(std::string_view subcommand, std::string_view error) {
    fmt::print(stderr, "{} FAIL: {}\n", subcommand, error);
    return kFailed;
}

int run(Arguments arguments) {
    const auto positional = positional_args(arguments);
    const std::string error =
        run_daemon(positional.empty() ? kDefaultAddress : positional.front(), parse_backend_kind(arguments));
    log_line_bounded(std::string(kStartFailure) + error);
    return kFailed;
}

void print_capabilities(BackendKind kind, const BackendCapabilities& host) {
    fmt::print("== quillomar-host capabilities ({}) ==\n", display_name(kind));
    fmt::print("  os: {}\n", host.os);
    fmt::print("  backend: {}\n", base::debug(host.backend));
    fmt::print("  displays: {}\n", host.displays.size());
    for (const DisplayInfo& display : host.displays) {
        fmt::print("    - {} ({}×{} logical / {}×{} physical @ {:.1f}× DPI / {}Hz, primary={})\n",
                   display.name, display.width, display.height, display.pixel_width, display.pixel_height,
                   display.scale, display.refresh_hz, display.primary);
    }
    fmt::print("  audio_devices: {}\n", host.audio_devices.size());
    for (const AudioInputInfo& device : host.audio_devices) {
        fmt::print("    - {} ({} ch, rates {}, formats {})\n", device.name, device.channels,
                   base::debug(device.sample_rates), base::debug(device.formats));
    }
    fmt::print("  pixel_formats: {}\n", base::debug(host.pixel_formats));
    fmt::print("  audio_formats: {}\n", base::debug(host.audio_formats));
    fmt::print("  granted_permissions: {}\n", base::debug(host.granted_permissions));
}

int probe(Arguments arguments) {
    const BackendKind kind = parse_backend_kind(arguments);
    const auto backend = create_backend(kind);
    if (!backend) return fail_with("probe", backend.error());
    print_capabilities(kind, (*backend)->system_info());
    return kSuccess;
}

int host_id(Arguments) {
    const auto host = load_host_identity();
    if (!host) return fail_with("host-id", host.error());
    fmt::print("{}\n", host->device_id);
    fmt::print(stderr, "connection_id={:#018x}\n", crypto::derive_connection_id(host->device_id).value());
    return kSuccess;
}

int auth_config(Arguments arguments) {
    const auto line = run_auth_config(arguments, std::cin);
    if (!line) return fail_with("auth-config", line.error());
    fmt::print("{}\n", *line);
    return kSuccess;
}

int request_permissions(Arguments) {
    const PermissionRequestResult granted = request_macos_permissions();
    fmt::print("{{\"screen\":{},\"accessibility\":{},\"input_monitoring\":{}}}\n", granted.screen,
               granted.accessibility, granted.input_monitoring);
    return kSuccess;
}

bool has(Arguments arguments, std::string_view flag) {
    return std::ranges::find(arguments, flag) != arguments.end();
}

constexpr Text kUnknownArgument{"unknown argument '{}' (settings are passed as --env=KEY=VALUE)",
                                "未知参数 '{}' (设置应写作 --env=KEY=VALUE)",
                                "未知的引數 '{}' (設定應寫作 --env=KEY=VALUE)"};

int install(Arguments arguments) {
    constexpr std::string_view kSetting = "--env=";
    LaunchAgentOptions options;
    for (const std::string& argument : arguments) {
        if (argument == "--real") {
            options.real_desktop = true;
        } else if (argument == "--print") {
            options.print_only = true;
        } else if (argument.starts_with(kSetting)) {
            options.settings.push_back(argument.substr(kSetting.size()));
        } else if (!argument.starts_with('-') && !options.listen_address) {
            options.listen_address = argument;
        } else {
            return fail_with("install", platform::localize(kUnknownArgument, argument));
        }
    }
    const auto installed = install_launch_agent(options);
    return installed ? kSuccess : fail_with("install", installed.error());
}

int uninstall(Arguments arguments) {
    const auto unknown = std::ranges::find_if(arguments, [](const auto& a) { return a != "--print"; });
    if (unknown != arguments.end())
        return fail_with("uninstall", platform::localize(kUnknownArgument, *unknown));
    const auto uninstalled = uninstall_launch_agent(!arguments.empty());
    return uninstalled ? kSuccess : fail_with("uninstall", uninstalled.error());
}

int share_files(Arguments arguments) {
    const auto shared = share_files_with(arguments.size() == 1 ? arguments.front() : "");
    return shared ? kSuccess : fail_with("share-files", shared.error());
}

int report_displays(Arguments) {
    fmt::print("{}", display_report(platform::display_hardware()));
    return kSuccess;
}

int capture_watch(Arguments arguments) {
    constexpr std::uint64_t kDefaultSeconds = 30, kMaxSeconds = 1'000'000'000;
    const auto first = std::ranges::find_if(arguments, [](const auto& a) { return !a.starts_with("--"); });
    const auto seconds = first == arguments.end() ? std::nullopt : base::parse_u64(*first);
    return run_capture_watch(parse_backend_kind(arguments),
                             std::chrono::seconds(std::min(seconds.value_or(kDefaultSeconds), kMaxSeconds)),
                             has(arguments, "--wiggle"));
}

int notice_test(Arguments arguments) { return run_notice_test(has(arguments, "--audio")); }

int usage(Arguments) {
    fmt::print("{}\n", kUsage);
    return kSuccess;
}

int version(Arguments) {
    fmt::print("quillomar-host {}\n", base::kVersion);
    return kSuccess;
}

int version_detail(Arguments) {
    fmt::print("{}", version_detail_text());
    return kSuccess;
}

struct Subcommand {
    std::string_view name;
    int (*run)(Arguments);
    bool takes_any_word = false;  ///< accepts any argument, even "--help"
};
constexpr Subcommand kSubcommands[] = {
    {"run", run},
    {"probe", probe},
    {"host-id", host_id},
    {"auth-config", auth_config},
    {"request-permissions", request_permissions},
    {"install", install},
    {"uninstall", uninstall},
    {"share-files", share_files},
    {"end-session", run_end_session, true},
    {"display-report", report_displays},
    {"encoder-report", run_encoder_report},
    {"capture-watch", capture_watch},
    {"notice-test", notice_test},
    {"notice-post", run_notice_post, true},
    {"--help", usage},
    {"-h", usage},
    {"version", version},
    {"--version", version},
    {"-V", version},
    {"version-detail", version_detail},
    {"lockscreen-probe-helper", [](Arguments) { return kSuccess; }},
};

/// A subcommand that does nothing but print the reason. {} is replaced by its name.
struct Refusal {
    std::string_view name;
    Text text;
    int status = kNotOffered;
};
constexpr Text kNeedsWindows{"{} FAIL: needs Windows and a build with --features real-windows",
                             "{} FAIL: 需要 Windows 以及带 --features real-windows 的构建",
                             "{} FAIL: 需要 Windows 以及含 --features real-windows 的組建"};
constexpr Text kNeedsWindowsService{"{} needs Windows and a build with --features real-windows",
                                    "{} 需要 Windows 以及带 --features real-windows 的构建",
                                    "{} 需要 Windows 以及含 --features real-windows 的組建"};
constexpr Text kOnlyOnWindows{"{} is for Windows only", "{} 只用于 Windows", "{} 只用於 Windows"};
constexpr Text kDeveloperMode{
    "`{}` is a developer mode and is not included in this build (release builds exclude serve / serve-video / serve-video-multi). The host daemon is `quillomar-host run`; installed services start it via `quillomar-host install`. To use it, rebuild the host command-line package with the build feature `dev-modes`.",
    "`{}` 是开发者模式，此构建不包含它（发布版不含 serve / serve-video / serve-video-multi）。主机守护进程是 `quillomar-host run`，服务由 `quillomar-host install` 安装。如需使用，请以构建选项 `dev-modes` 重新构建。",
    "`{}` 是開發者模式，此組建不包含它（發行版不含 serve / serve-video / serve-video-multi）。主機守護程式是 `quillomar-host run`，服務由 `quillomar-host install` 安裝。如需使用，請以組建選項 `dev-modes` 重新組建。"};
constexpr Refusal kRefusals[] = {
    {"desktop-report", kNeedsWindows},
    {"session-helper", kNeedsWindows},
    {"helper-client", kNeedsWindows},
    {"lockscreen-probe", kNeedsWindows},
    {"helper-contention-probe", kNeedsWindows},
    {"secure-desktop-reason", kNeedsWindows},
    {"helper-secure-desktop", kNeedsWindows},
    {"service-install", kNeedsWindowsService},
    {"service-uninstall", kNeedsWindowsService},
    {"service-status", kNeedsWindowsService},
    {"service-run", kNeedsWindowsService},
    {"restart-autostart", kOnlyOnWindows, kFailed},
    {"serve", kDeveloperMode},
    {"serve-video", kDeveloperMode},
    {"serve-video-multi", kDeveloperMode},
};

template <typename Entry, std::size_t N>
const Entry* find(const Entry (&entries)[N], std::string_view name) {
    const auto* found = std::find_if(std::begin(entries), std::end(entries),
                                     [&](const Entry& entry) { return entry.name == name; });
    return found == std::end(entries) ? nullptr : found;
}

std::optional<BackendKind> real_backend(std::string_view name) {
    if (name == "real-macos") return BackendKind::RealMacos;
    if (name == "real-windows") return BackendKind::RealWindows;
    if (name == "real-linux") return BackendKind::RealLinux;
    return std::nullopt;
}

}  // namespace

std::vector<std::string_view> positional_args(Arguments arguments) {
    std::vector<std::string_view> positional;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        if (arguments[i] == kBackendOption) {
            ++i;
        } else if (!arguments[i].starts_with("--")) {
            positional.push_back(arguments[i]);
        }
    }
    return positional;
}

BackendKind parse_backend_kind(Arguments arguments) {
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const std::string_view argument = arguments[i];
        std::optional<BackendKind> kind;
        if (argument == "--real") return BackendKind::RealMacos;
        if (argument == kBackendOption && i + 1 < arguments.size()) kind = real_backend(arguments[++i]);
        if (argument.starts_with("--backend="))
            kind = real_backend(argument.substr(kBackendOption.size() + 1));
        if (kind) return *kind;
    }
    return BackendKind::Mock;
}

int run_command_line(Arguments arguments) {
    const std::string name = arguments.empty() ? "probe" : arguments.front();
    if (const Subcommand* subcommand = find(kSubcommands, name)) {
        const Arguments rest = arguments.empty() ? arguments : arguments.subspan(1);
        if (subcommand->takes_any_word || !(has(rest, "--help") || has(rest, "-h")))
            return subcommand->run(rest);
        return usage(rest);
    }
    if (const Refusal* refusal = find(kRefusals, name)) {
        fmt::print(stderr, "{}\n", platform::localize(refusal->text, name));
        return refusal->status;
    }
    fmt::print(stderr, "unknown command: {}\n{}\n", name, kUsage);
    return kNotOffered;
}

}  // namespace quillomar::host
