#include "pop/server/command_line.h"

#include <fmt/format.h>

#include <csignal>

#include "base/build_info.h"
#include "base/log_streams.h"
#include "pop/server/dev_rendezvous.h"
#include "pop/server/serve.h"

namespace quillomar::pop {
namespace {

constexpr std::string_view kUsage =
    "usage: quillomar-pop-server [serve [addr] [--region REGION] [--advertise-relay ADDR] "
    "[--federation-peer REGION=ADDR] [--allow-non-federation] [--strict]|rendezvous [addr] --host "
    "HOST_ID=ADDR [--region REGION]|version]\n";

Shutdown& process_shutdown() {
    static Shutdown shutdown;
    return shutdown;
}

int fail_with(std::string_view command, std::string_view error) {
    fmt::print(stderr, "{} FAIL: {}\n", command, error);
    return 1;
}

int run_serve(std::span<const std::string> arguments) {
    base::detach_from_log_readers();
    const auto settings = ServeSettings::read(ServeArguments::parse(arguments));
    if (!settings) return fail_with("serve", settings.error());
    process_shutdown();  // created before a signal handler can use it
    std::signal(SIGTERM, [](int) { process_shutdown().request(); });
    const auto server = RelayServer::start(*settings);
    if (!server) return fail_with("serve", server.error());
    const auto ended = (*server)->run(process_shutdown());
    return ended ? 0 : fail_with("serve", ended.error());
}

int run_rendezvous(std::span<const std::string> arguments) {
    const auto rendezvous = DevRendezvous::parse(arguments);
    return fail_with("rendezvous", rendezvous ? rendezvous->run() : rendezvous.error());
}

void print_version_detail() {
    const auto line = [](std::string_view label, std::string_view text) {
        fmt::print("{:<23}{}\n", label, text);
    };
    line("quillomar-pop-server", base::kVersion);
    line("build profile", "release");
    line("build toolchain", "1.75");
    line("relay role", "same-POP encrypted-payload pass-through");
    line("turn role", "cx quillomar-pop-turn (#18 cx)");
    line("note", "POP cannot decrypt media or session keys");
}

}  // namespace

int run_command_line(std::span<const std::string> arguments) {
    if (arguments.empty()) return run_serve({});
    const std::string& command = arguments.front();
    if (command == "serve") return run_serve(arguments.subspan(1));
    if (command == "rendezvous") return run_rendezvous(arguments.subspan(1));
    if (command == "version" || command == "--version" || command == "-V") {
        fmt::print("quillomar-pop-server {}\n", base::kVersion);
        return 0;
    }
    if (command == "version-detail") {
        print_version_detail();
        return 0;
    }
    fmt::print(stderr, "unknown command: {}\n{}", command, kUsage);
    return 2;
}

}  // namespace quillomar::pop
