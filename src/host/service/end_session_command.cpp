#include "host/service/end_session_command.h"

#include <fmt/format.h>

#include <algorithm>
#include <thread>

#include "base/clock.h"
#include "host/service/end_session_folder.h"

namespace quillomar::host {
namespace {

constexpr auto kTimeout = 8s;
constexpr Duration kPollInterval = 50ms;

constexpr int kEnded = 0, kFailed = 1, kNotConfirmed = 2;

constexpr std::string_view kHelp =
    "usage: quillomar-host end-session\n"
    "\n"
    "Ends the remote-control session currently connected to this computer.\n"
    "\n"
    "- The controller that was connected is refused for 10 minutes.\n"
    "- If the session was a password / one-time-code session, ALL password and\n"
    "  one-time-code connections are refused for 10 minutes (there is no way to\n"
    "  tell one guest from another). Controllers of the owner's account are not\n"
    "  affected by that refusal.\n"
    "- The refusal lasts until the host daemon restarts or 10 minutes pass.\n"
    "\n"
    "The command talks to the running host daemon through a private directory\n"
    "next to host.key (same location the daemon uses: HOME, or APPDATA on\n"
    "Windows). Exit status: 0 = ended (or nothing was connected); 2 = end\n"
    "requested but teardown not confirmed yet; 1 = failed. If no daemon takes the\n"
    "request within 8 seconds (not running, or running under another account or\n"
    "environment) the command says nothing was ended; if a daemon took it but did\n"
    "not answer, it says the outcome is unknown.";

int fail_with(std::string_view reason) {
    fmt::print(stderr, "end-session FAIL: {}\n", reason);
    return kFailed;
}

}  // namespace

int run_end_session(std::span<const std::string> arguments) {
    if (std::ranges::any_of(arguments, [](const auto& a) { return a == "--help" || a == "-h"; })) {
        fmt::print("{}\n", kHelp);
        return kEnded;
    }
    const auto folder = EndSessionFolder::for_this_host();
    if (!folder) return fail_with(folder.error());
    const auto request = folder->create_request();
    if (!request) return fail_with(request.error());

    const Instant deadline = base::monotonic_now() + kTimeout;
    auto answer = folder->take_answer(*request);
    while (!answer && base::monotonic_now() < deadline) {
        std::this_thread::sleep_for(kPollInterval);
        answer = folder->take_answer(*request);
    }
    const std::string place = folder->path().string();
    if (!answer && folder->withdraw_request(*request)) {
        return fail_with(
            fmt::format("no host daemon took the request within {}s ({}); the daemon may not be running, "
                        "or runs under another account / HOME / APPDATA. Nothing was ended.",
                        kTimeout / 1s, place));
    }
    if (!answer) {
        return fail_with(fmt::format(
            "no acknowledgement; the session may or may not have ended — check `quillomar-host service-status` ({})",
            place));
    }
    fmt::print("end-session: {}\n  (request directory: {})\n", answer->detail, place);
    return answer->status == "ending" ? kNotConfirmed : kEnded;
}

}  // namespace quillomar::host
