#include "app/core/app/start.h"

#include <fmt/format.h>

#include <QTimer>

#include "app/core/app/app.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/hosting/host_service.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

constexpr std::chrono::seconds kSlowAfter{5};

void Start::run() {
    const int run = ++runs_;
    failure_ = {};
    slow_ = false;
    enter(Phase::InitBridge);
    QTimer::singleShot(kSlowAfter, this, [this, run] {
        if (run != runs_ || phase_ == Phase::Navigating || phase_ == Phase::Error) return;
        slow_ = true;
        Q_EMIT changed();
    });
    run_startup_sequence(run);
}

void Start::continue_signed_out() {
    ++runs_;
    enter(Phase::Navigating);
    app_.navigator.show(Page::Connect);
}

QFuture<void> Start::run_startup_sequence(int run) {
    if (run == 1) init_bridge_and_settings();
    enter(Phase::RestoreSession);
    const auto restored = co_await app_.account.restore_account_session_once();
    if (run != runs_ || phase_ == Phase::Navigating) co_return;
    if (!restored) {
        failure_ = restored.error();
        enter(Phase::Error);
        co_return;
    }
    enter(Phase::Navigating);
    if (app_.account.totp_rebind_required()) co_await app_.account_dialogs.show_totp_rebind_notice();
    app_.navigator.show(app_.account.session()                      ? Page::Home
                        : app_.account.has_pending_sign_in_notice() ? Page::SignIn
                                                                    : Page::Connect);
}

/// Opens the client library with the first call, and starts checks whose results will be needed soon.
void Start::init_bridge_and_settings() {
    const auto version = app_.library.ask<call::client_product_version>();
    if (version && !version->empty()) app_version_ = QString::fromStdString(*version).trimmed();
    init_app_logger(app_version_.toStdString());
    if (const auto source = app_.library.ask<call::client_source_commit>())
        log_info("app", fmt::format("build · version={} · source={}", app_version_.toStdString(), *source));

    app_.codec_preference.load_codec_preference();
    app_.hardware_decode.probe_hardware_decode_once();
    app_.controller_capability.controller_hardware_status_cached();
    start_allowed_host();
}

void Start::enter(Phase phase) {
    phase_ = phase;
    Q_EMIT changed();
}

}  // namespace quillomar::app
