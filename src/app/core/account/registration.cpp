#include "app/core/account/registration.h"

#include <QSysInfo>
#include <algorithm>

#include "app/core/account/account_session_manager.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/logged_name.h"
#include "app/core/common/six_digits.h"
#include "base/environment.h"
#include "base/stored_file.h"
#include "client/bridge/calls.h"
#include "platform/launch_agent.h"
#include "platform/platform_name.h"

namespace quillomar::app {
namespace {

using State = DeviceRegistrationResult::State;

State state_of(bridge::AccountErrorKind kind) {
    switch (kind) {
        case bridge::AccountErrorKind::OwnershipConflict: return State::OwnershipConflict;
        case bridge::AccountErrorKind::QuotaExceeded: return State::QuotaExceeded;
        case bridge::AccountErrorKind::NetworkError: return State::NetworkError;
        default: return State::Failed;
    }
}

std::filesystem::path key_file(std::string_view name) { return base::state_folder().value_or(".") / name; }
std::filesystem::path migration_marker() {
    return base::application_support_folder() / "se-session-custody-migrated-v2505";
}
bool file_exists(const std::filesystem::path& file) {
    std::error_code error;
    return std::filesystem::exists(file, error);
}

/// Returns the id if it is valid. Stores it in a file for other programs of this computer. "Palvenor id" is
/// the account service's name for a device id.
std::expected<std::string, std::string> persist_device_id(std::string id) {
    if (id.size() != 32 || id.find_first_not_of("0123456789abcdef") != std::string::npos)
        return fail("invalid device id: " + id);
    const auto stored = base::store_file_without_sync(base::application_support_folder() / "palvenor-id",
                                                      bytes_of(id + "\n"));
    if (!stored) return fail(stored.error().message());
    return id;
}

std::string local_host_name() { return QSysInfo::machineHostName().toStdString(); }
std::string local_device_label() {
    const std::string name = local_host_name();
    return name.empty() ? "Quillomar Device" : name;
}

}  // namespace

Registration::Registration(Library& library, AccountSessionManager& account)
    : library_(library), account_(account) {
    connect(&account_, &AccountSessionManager::session_installed, this, &Registration::register_all);
    connect(&account_, &AccountSessionManager::signed_out, this, [this] { set_host({}); });
}

QFuture<void> Registration::register_all() {
    const std::int64_t generation = account_.session_generation();
    co_await register_device_once();
    if (generation == account_.session_generation()) run_trust_startup_once();
}

// As a device

QFuture<Registration::Result> Registration::register_device_once() {
    const auto& session = account_.session();
    if (!session || !session->access_token) return QtFuture::makeReadyFuture(Result());
    return device_registration_.run(account_.session_generation(),
                                    [&] { return register_local_device(*session); });
}

QFuture<Registration::Result> Registration::register_local_device(bridge::AccountSession session) {
    const std::int64_t generation = account_.session_generation();
    log_info("device", "registerLocalDevice: start");
    DeviceRegistrationResult result;
    const auto id = co_await resolve_local_device_id();
    if (!id) {
        log_error("device", "registerLocalDevice: failed", id.error());
        result.state = State::NetworkError;
        result.message = id.error();
    } else {
        const auto answer = co_await library_.ask<call::account_register_device>(
            session, *id, local_host_name(), std::string(platform::kDeviceOs),
            QSysInfo::prettyProductName().toStdString(),
            library_.ask<call::client_product_version>().value_or("unknown"));
        account_.handle_account_bridge_error(answer.error, generation);
        account_.note_client_version_unsupported(answer.error);
        result.device_id = *id;
        if (answer.error) {
            result.state = state_of(answer.error->kind);
            // The first account that signs in after an update from a version with one key for all accounts
            // gets this key, even if it belongs to another account.
            const bool is_foreign = result.state == State::OwnershipConflict &&
                                    !file_exists(key_file("host.key")) &&
                                    generation == account_.session_generation();
            if (is_foreign && account_.controller_keys.leave_shared_device_key()) {
                log_info("device", "the device key belongs to another account; using a new one");
                co_return co_await register_local_device(std::move(session));
            }
            result.message = answer.error->message.empty() ? answer.error->code : answer.error->message;
            log_warn("device", "registerLocalDevice: rejected state=" + logged_name(result.state) +
                                   " code=" + answer.error->code);
        } else {
            const bool pending = answer.device && answer.device->status == bridge::DeviceStatus::Pending;
            result.state = pending ? State::PendingApproval : State::Registered;
            log_info("device", "registerLocalDevice: " + logged_name(result.state));
        }
    }
    if (generation != account_.session_generation()) co_return std::nullopt;
    this_device_id_ = result.device_id;
    Q_EMIT changed();
    co_return result;
}

/// Returns the host's id if this computer is a host, so that users know it under one id only.
QFuture<std::expected<std::string, std::string>> Registration::resolve_local_device_id() {
    const bool is_host = file_exists(key_file("host.key"));
    if (!is_host) {
        // Each account has its own device key.
        const auto profile = co_await account_.require_profile();
        if (!profile) co_return fail(profile.error().text());
    }
    const std::string& device_key = account_.controller_keys.device_key_file();
    const auto pending = is_host ? library_.ask<call::client_identity_load>(key_file("host.key").string())
                                 : library_.ask<call::client_identity_load_or_create>(device_key);
    const auto loaded = co_await pending;
    if (loaded.identity) co_return persist_device_id(loaded.identity->device_id);
    if (loaded.error && !loaded.error->message.empty()) co_return fail(loaded.error->message);
    if (loaded.error && !loaded.error->code.empty()) co_return fail(loaded.error->code);
    co_return fail(std::string(is_host ? "host_identity_load_failed" : "identity_load_failed"));
}

// As a host

QFuture<void> Registration::run_trust_startup_once() {
    const auto& session = account_.session();
    if (!session || !session->access_token) return QtFuture::makeReadyFuture();
    return trust_startup_.run(account_.session_generation(), [&] { return run_trust_startup(*session); });
}

QFuture<void> Registration::run_trust_startup(bridge::AccountSession session) {
    const std::int64_t generation = account_.session_generation();
    const auto status = co_await library_.ask<call::trust_local_status>();
    if (status.error) {
        log_warn("trust", "local controller status failed", status.error->code);
    } else if (status.status && status.status->has_controller_key) {
        co_await migrate_to_session_custody();
    }
    if (generation != account_.session_generation()) co_return;

    if (!file_exists(key_file("host.key"))) {
        set_host({.state = HostRegistration::State::Unavailable, .needs_totp = host_.needs_totp});
        co_return;
    }
    set_host({HostRegistration::State::InProgress, host_.error, host_.needs_totp});
    const auto registered = co_await register_host(std::move(session));
    if (generation != account_.session_generation()) co_return;
    if (registered)
        set_host({.state = HostRegistration::State::Registered});
    else
        set_host({.state = HostRegistration::State::Failed,
                  .error = registered.error(),
                  .needs_totp = registered.error() == "host_registration_totp_required"});
}

QFuture<Outcome<std::string>> Registration::register_host_with_code(QString totp_code) {
    const QString code = totp_code.trimmed();
    if (!account_.session() || !account_.session()->access_token) co_return fail("token_expired");
    if (!is_six_digits(code)) co_return fail("invalid_totp_code");
    const std::int64_t generation = account_.session_generation();
    if (trust_startup_.running(generation)) co_await run_trust_startup_once();
    if (generation != account_.session_generation()) co_return fail("token_expired");

    set_host({HostRegistration::State::InProgress, host_.error, host_.needs_totp});
    const auto registered = co_await register_host(*account_.session(), code);
    if (generation != account_.session_generation()) co_return registered;
    if (registered) {
        set_host({.state = HostRegistration::State::Registered});
    } else {
        log_warn("trust", "host registration with code failed", registered.error());
        set_host({.state = HostRegistration::State::Failed, .error = registered.error(), .needs_totp = true});
    }
    co_return registered;
}

QFuture<Outcome<std::string>> Registration::register_host(bridge::AccountSession session, QString totp_code) {
    const std::int64_t generation = account_.session_generation();
    const auto loaded = co_await library_.ask<call::client_identity_load>(key_file("host.key").string());
    if (!loaded.identity) co_return fail(loaded.error ? loaded.error->code : "host_key_unreadable");
    const bool online = file_exists(platform::host_agent_file().value_or(""));
    const auto pending = totp_code.isEmpty()
                             ? library_.ask<call::account_register_host>(std::move(session), *loaded.identity,
                                                                         local_device_label(), online)
                             : library_.ask<call::account_register_host_with_totp>(
                                   std::move(session), *loaded.identity, local_device_label(), online,
                                   totp_code.toStdString());
    const auto answer = co_await pending;
    if (!answer.error) {
        // The device may have been registered before this computer had a host id. The account's other
        // devices find the host only by a device with the same id.
        if (this_device_id_ != loaded.identity->device_id) register_device_once();
        co_return Outcome<std::string>();
    }
    account_.note_client_version_unsupported(answer.error);
    account_.handle_account_bridge_error(answer.error, generation);
    if (totp_code.isEmpty()) log_warn("trust", "host register skipped", answer.error->code);
    co_return fail(answer.error->code);
}

void Registration::set_host(HostRegistration host) {
    host_ = std::move(host);
    Q_EMIT changed();
}

/// Runs once per installation: a marker file records that it has succeeded.
QFuture<void> Registration::migrate_to_session_custody() {
    if (file_exists(migration_marker())) co_return;
    const auto answer = co_await library_.ask<call::trust_migrate_controller_key_to_session_custody>();
    if (answer.error) {
        log_warn("trust", "controller key migration deferred", answer.error->code);
        co_return;
    }
    if (const auto stored = base::store_file_without_sync(migration_marker(), {}); !stored) {
        log_warn("trust", "controller key migration error", stored.error().message());
        co_return;
    }
    log_info("trust", "controller key migrated to session custody");
}

}  // namespace quillomar::app
