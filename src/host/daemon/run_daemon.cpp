#include "host/daemon/run_daemon.h"

#include <fmt/format.h>

#include <csignal>

#include "base/build_info.h"
#include "base/environment.h"
#include "base/heap.h"
#include "base/log_streams.h"
#include "base/open_file_limit.h"
#include "base/stored_file.h"
#include "crypto/identifiers.h"
#include "host/daemon/account_link.h"
#include "host/daemon/configuration.h"
#include "host/daemon/host_services.h"
#include "host/daemon/receive_loop.h"
#include "host/desktop/session_notices.h"
#include "host/service/agent_logs.h"
#include "host/service/program_update.h"
#include "platform/desktop.h"
#include "platform/keep_awake.h"
#include "platform/launch_agent.h"
#include "transport/relay_directory.h"

namespace quillomar::host {
namespace {

void request_permissions() {
    const PermissionRequestResult granted = request_macos_permissions();
    fmt::print(stderr,
               "[tcc] daemon startup permission request: screen={} accessibility={} input_monitoring={}\n",
               granted.screen, granted.accessibility, granted.input_monitoring);
}

std::unique_ptr<platform::KeepAwake> prevent_display_sleep() {
    auto awake = platform::keep_displays_awake();
    if (awake) {
        fmt::print(stderr, "[display] idle-sleep prevented (IOPMAssertion id={}); capture stays available\n",
                   awake->id());
    } else {
        fmt::print(
            stderr,
            "[display] WARNING could not prevent display sleep: IOPMAssertionCreateWithName(PreventUserIdleDisplaySleep) failed — sessions will fail when the display sleeps\n");
    }
    return awake;
}

/// Blocks the termination signals in this thread and in all threads that it starts later. This gives sessions
/// time to release the keys that they hold down.
class EndSignals {
 public:
    EndSignals() {
        sigemptyset(&held_);
        for (const int signal : {SIGHUP, SIGINT, SIGTERM}) {
            struct sigaction action{};
            sigaction(signal, nullptr, &action);
            if (action.sa_handler != SIG_IGN) sigaddset(&held_, signal);
        }
        pthread_sigmask(SIG_BLOCK, &held_, nullptr);
    }
    bool arrived() const {
        sigset_t waiting;
        sigpending(&waiting);
        sigandset(&waiting, &waiting, &held_);
        return sigisemptyset(&waiting) == 0;
    }
    /// Unblocks the signals. If one has arrived, the process terminates.
    void release() const { pthread_sigmask(SIG_UNBLOCK, &held_, nullptr); }

 private:
    sigset_t held_;
};

/// A daemon or `auth-config` process that was killed may have left temporary files with a password hash.
void remove_left_temporaries() {
    constexpr Duration kMaxWriteTime = 60s;
    if (const auto folder = base::state_folder())
        (void)base::remove_all_stale_temporaries(*folder, kMaxWriteTime);
}

std::expected<HostSocket, std::string> listen(const base::SocketAddress& address) {
    auto listener = HostSocket::bind(address);
    if (!listener) return fail("bind: " + base::debug(listener.error()));
    return *std::move(listener);
}

/// Selects the nearest relay if the host is configured to register only with that one.
Outcome<std::string> choose_nearest_pop(const protocol::PopDirectoryPayload& directory,
                                        RelayLink::Setup& setup) {
    if (!register_nearest_only()) return {};
    auto plan = NearestPopPlan::create(directory, pop_pin_mode(), selected_pop_state_path());
    if (!plan) return fail("QUILLOMAR_HOST_REGISTER_NEAREST_ONLY setup failed: " + base::debug(plan.error()));
    const auto selected = (*plan)->select_nearest_pop(base::monotonic_now());
    if (!selected) return fail("nearest-only POP selection failed: " + base::debug(selected.error()));
    fmt::print(
        stderr,
        "[register][nearest] mode=nearest_only selected={} reason={} rtt_ms={} — host registers to this POP only\n",
        selected->name, selected->reason, selected->rtt_text());
    setup.nearest = *std::move(plan);
    setup.selected = *selected;
    return {};
}

std::expected<std::unique_ptr<RelayLink>, std::string> link_to_relays(
    const std::shared_ptr<const transport::DeviceIdentity>& host, const SessionStartContext& session,
    const HostSocket& listener) {
    const auto directory = transport::builtin_directory();
    RelayLink::Setup setup{.host = host,
                           .session = session,
                           .pops = pop_endpoints_from_directory(directory),
                           .fetch_material = admission_source(host),
                           .diagnostic_off = v4_registration_off()};
    TRY_DO(choose_nearest_pop(directory, setup));
    return std::make_unique<RelayLink>(std::move(setup), listener);
}

/// Returns a function that checks whether the service was uninstalled while this daemon runs. The service
/// still exists when the daemon is restarted, or when the user logs out.
std::function<bool()> check_for_removed_service() {
    const auto is_installed = [] {
        std::error_code ignored;
        return std::filesystem::exists(platform::host_agent_file().value_or(""), ignored);
    };
    return [=, was_installed = is_installed()] { return was_installed && !is_installed(); };
}

/// Returns the settings that every session starts with, regardless of how its controller connects.
SessionStartContext session_context(std::uint64_t connection_id, BackendKind backend,
                                    const std::shared_ptr<SessionNotices>& notices) {
    SessionStartContext session;
    session.connection_id = connection_id;
    session.admission = host_admission();
    session.create_backend = [backend] { return create_backend(backend); };
    session.real_desktop = backend != BackendKind::Mock;
    if (session.real_desktop) {
        session.announce = [notices](const AdmissionIdentity& controller) {
            return notices->announce_session(controller.device());
        };
        session.keep_awake = prevent_display_sleep;
    }
    session.open_clipboard = platform::open_clipboard;
    session.is_remote_control_off = check_for_removed_service();
    for (const PopEntry& pop : pop_endpoints_from_directory(transport::builtin_directory()))
        session.relays.push_back(pop.relay_addr);
    return session;
}

std::expected<ReceiveLoop, std::string> start(std::string_view bind_address, BackendKind backend,
                                              const std::shared_ptr<SessionNotices>& notices) {
    const auto address = base::SocketAddress::parse(bind_address);
    if (!address) return fail(std::string("bad bind addr: invalid socket address syntax"));
    TRY_DO(create_backend(backend));  // fails if this computer has no such desktop
    request_permissions();
    remove_left_temporaries();
    const auto display_modes = std::make_shared<DisplayModeSwitch>(platform::own_desktop().modes);
    display_modes->restore_display_modes_from_disk();

    TRY(transport::DeviceIdentity identity, load_host_identity());
    const auto host = std::make_shared<const transport::DeviceIdentity>(std::move(identity));
    const auto connection_id = crypto::derive_connection_id(host->device_id);
    if (!connection_id) return fail(std::string("cannot derive connection_id from device_id"));
    auto account_threads = start_account_threads(host, host_admission());

    TRY(HostSocket listener, listen(*address));
    SessionStartContext session = session_context(*connection_id, backend, notices);
    session.display_modes = display_modes;
    TRY(auto relays, link_to_relays(host, session, listener));
    fmt::print(stderr,
               "== quillomar-host daemon (H3 Phase A) host_id={} cid={:#018x} pops={} listening={} ==\n",
               host->device_id, *connection_id, relays->pops().size(), listener.local_addr().text());
    if (relays->pops().empty())
        fmt::print(stderr, "[warn] no enabled POPs in directory — host will not be reachable\n");

    TRY(EndSessionFolder requests, EndSessionFolder::for_this_host());
    auto services =
        std::make_unique<HostServices>(std::move(requests), session.admission, listener.local_addr(),
                                       std::move(relays), std::move(account_threads));
    ControllerRouter router(host->device_id, *connection_id, session.admission, session.gate, session.trust,
                            session.relays);
    return ReceiveLoop(std::move(listener), std::move(router), std::move(session), std::move(services));
}

}  // namespace

std::string run_daemon(std::string_view bind_address, BackendKind backend) {
    base::keep_released_memory();
    base::raise_open_file_limit();
    base::detach_from_log_readers();
    if (prints_to_agent_log()) {
        base::date_log_lines();
        separate_session_log();
    }
    fmt::print(stderr, "[host] start quillomar-host {} source={} profile={}\n", base::kVersion,
               base::kSourceCommit, base::kBuildProfile);
    const EndSignals end_signals;  // must be created before any thread starts
    ProgramUpdate update;  // created before start(), so that an update during the start is noticed, too
    const auto notices = std::make_shared<SessionNotices>();
    auto loop = start(bind_address, backend, notices);
    if (!loop) return loop.error();
    // The new program doesn't know which controllers are refused and which notifications are still due.
    const auto can_restart = [&] { return loop->idle() && notices->idle(); };
    while (!end_signals.arrived() && !(update.available(base::monotonic_now()) && can_restart()))
        loop->serve_next();
    loop->end_sessions();
    end_signals.release();
    fmt::print(stderr, "[host] the program was updated: restarting\n");
    return update.restart_with_update();
}

}  // namespace quillomar::host
