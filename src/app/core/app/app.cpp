#include "app/core/app/app.h"

#include <QCoreApplication>
#include <QThreadPool>
#include <QTimer>

#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/home/update_offer.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

/// Large enough that slow requests don't block other ones, or Qt, which paints on the same threads.
constexpr int kMaxThreads = 32;
constexpr std::chrono::seconds kShutdownTimeout{3};
constexpr std::chrono::milliseconds kFlushTime{100};  // time for the client library to send its last messages

App::App(Library& library_) : library(library_) {
    QThreadPool::globalInstance()->setMaxThreadCount(kMaxThreads);
    navigator.show(Page::Start);
    connect(&account, &AccountSessionManager::signed_out, this, [this] {
        sessions.end_all();
        sessions.dismiss_all_ended();
        navigator.show(Page::SignIn);
    });
    connect(&account, &AccountSessionManager::changed, this, [this] {
        const auto* const profile = account.profile();
        sessions.set_session_cap(profile ? profile->max_concurrent_remote_sessions : std::nullopt);
    });
    remote_sessions.reconnect_session_tab = [this](std::int64_t tab) {
        return connector.reconnect_session_tab(tab);
    };
    connect(&remote_sessions, &RemoteSessions::remote_control_turned_off, &connector,
            &Connector::end_tab_without_remote_control);
    connector.read_permission = [this] { return read_permission(); };
    connect(&account, &AccountSessionManager::session_installed, this,
            [this] { check_for_update_on_start(library, account); });
    connect(&connector, &Connector::failed, this, [this](const ConnectFailure& failure) {
        const QString detail = QString::fromStdString(failure.detail);
        if (failure.kind == ConnectFailureKind::ControllerKeyUnusable) {
            trust_center.recover_controller_key(connect_failure_text(failure), detail);
        } else {
            navigator.show_error(connect_failure_text(failure), detail);
        }
    });
    connect(&device_list, &DeviceList::loaded, this, [this] {
        connector.known = device_list.known();
        this_computer.update_account_hosts(device_list.known().hosts);
        trust_center.read_home_grant();
        account.require_profile();
        const HostRegistration& host = registration.host();
        if (host.state == HostRegistration::State::Failed && !host.needs_totp)
            registration.run_trust_startup_once();
    });
}

QFuture<ControlPermission> App::read_permission() {
    co_await trust_center.refresh_trust_center();
    const TrustCenterState& state = trust_center.state();
    const DeviceGrantState grant = trust_center.panel_grant_state();
    if (grant == DeviceGrantState::Active) co_return ControlPermission::Active;
    const bool is_known = state.loaded || (state.key_known && !state.controller_key);
    using enum DeviceGrantState;
    const bool is_missing = grant == None || grant == Rejected || grant == Revoked || grant == Expired;
    if (is_known && is_missing) co_return ControlPermission::Missing;
    co_return ControlPermission::Other;
}

void App::close_requested() {
    if (sessions.tabs().empty()) return end();
    sessions.end_all();
    navigator.show(navigator.pages().front());
}

void App::end() {
    if (std::exchange(ending_, true)) return;
    Q_EMIT ending();
    QTimer::singleShot(kShutdownTimeout, qApp, [] {
        log_error("trust", "controller key exit wipe failed: it took longer than three seconds");
        QCoreApplication::exit();
    });
    end_in_order();
}

QFuture<void> App::end_in_order() {
    const auto sessions_ended = sessions.end_all();
    const auto keys_wiped = wipe_controller_keys_on_exit();
    co_await sessions_ended;
    co_await keys_wiped;
    QTimer::singleShot(kFlushTime, qApp, [] { QCoreApplication::exit(); });
}

QFuture<void> App::wipe_controller_keys_on_exit() {
    const auto wiped = co_await library.ask<call::trust_shutdown_controller_keys>();
    if (!wiped) {
        log_error("trust", "controller key exit wipe failed: " + wiped.error().toStdString());
    } else if (!*wiped) {
        log_error("trust",
                  "controller key exit wipe: an operation was still running at the deadline; its seed is not "
                  "confirmed wiped");
    }
}

}  // namespace quillomar::app
