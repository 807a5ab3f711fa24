#include "app/core/hosting/this_computer.h"

#include <QTimer>
#include <algorithm>

#include "app/core/account/account_session_manager.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/connect/account_hosts.h"
#include "app/core/hosting/host_files.h"
#include "app/core/hosting/host_texts.h"
#include "base/clock.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

/// Returns std::nullopt if the number isn't known. Hosts that don't count their controllers report 0.
std::optional<std::int64_t> read_authorized_controllers() {
    const auto status = read_host_runtime_status(host_status_path());
    const bool is_known = status && status->trust.verified && status->trust.controllers > 0 &&
                          !is_heartbeat_stale(*status, static_cast<std::int64_t>(base::unix_time_ms()));
    return is_known ? std::optional(status->trust.controllers) : std::nullopt;
}

}  // namespace

ThisComputer::ThisComputer(Library& library, AccountSessionManager& account, Registration& registration,
                           HostHelper::Run run_helper)
    : library_(library),
      account_(account),
      registration_(registration),
      helper_(account, std::move(run_helper)) {
    connect(&account_, &AccountSessionManager::signed_out, this, [this] { set_account_hosts({}); });
    connect(&registration_, &Registration::changed, this, &ThisComputer::registration_changed);
}

// State

QFuture<void> ThisComputer::refresh() {
    const auto service_pending = helper_.read_helper_service_status();
    const auto auth_pending = helper_.read_host_auth_config();
    const auto identity_pending = read_identity();
    const auto service = co_await service_pending;
    const auto auth = co_await auth_pending;
    co_await identity_pending;

    read_error_.reset();
    if (service) {
        set_service(*service);
    } else {
        read_error_ = service.error();
    }
    authorized_controllers_ = read_authorized_controllers();
    auth_ = auth ? std::optional(*auth) : std::nullopt;
    // A missing host program isn't an error: hosting just hasn't been set up.
    if (!auth && auth.error().message.empty()) read_error_ = auth.error();
    Q_EMIT changed();
}

QFuture<void> ThisComputer::refresh_service() {
    if (busy_) co_return;
    const int last_action = actions_;
    const auto service = co_await helper_.read_helper_service_status();
    const auto controllers = read_authorized_controllers();
    if (last_action != actions_) co_return;  // an action may have changed the state in the meantime
    if (!service || (service_ == *service && authorized_controllers_ == controllers)) co_return;
    set_service(*service);
    authorized_controllers_ = controllers;
    Q_EMIT changed();
}

void ThisComputer::set_service(const HelperServiceStatus& service) {
    const bool has_ended = service_ && service_->installed && !service.installed;
    service_ = service;
    if (has_ended) report_end_of_hosting();
}

/// Otherwise, the account's other devices would see this computer online until the account service misses the
/// daemon's reports.
QFuture<void> ThisComputer::report_end_of_hosting() {
    const bool is_in_progress = registration_.host().state == HostRegistration::State::InProgress;
    if (is_in_progress) co_await registration_.run_trust_startup_once();  // may still report it online
    co_await registration_.run_trust_startup_once();
}

QFuture<void> ThisComputer::read_identity() {
    const auto loaded = co_await library_.ask<call::client_identity_load>(host_key_path().string());
    identity_loading_ = false;
    host_id_ = loaded.identity ? loaded.identity->device_id : "";
    // The key file doesn't exist until hosting is enabled for the first time.
    std::error_code ignored;
    const bool has_key = std::filesystem::exists(host_key_path(), ignored);
    identity_error_ = has_key && loaded.error ? loaded.error->message : "";
    Q_EMIT changed();
}

QFuture<void> ThisComputer::load_host_alias() {
    if (host_id_.empty()) co_await read_identity();
    if (host_id_.empty() || !account_.session()) co_return;
    const auto pending =
        hosts_request_.run(account_.session_generation(), [this] { return request_hosts(); });
    co_await pending;
}

QFuture<void> ThisComputer::request_hosts() {
    const std::int64_t generation = account_.session_generation();
    hosts_loading_ = true;
    hosts_error_.clear();
    Q_EMIT changed();
    ApiResult<std::vector<PortalHostRecord>> hosts;
    bool was_registered = false;
    do {  // repeat if the host was registered in the meantime, because the list may not contain it yet
        was_registered = registered_;
        const auto reply = co_await account_.authorized_request("GET", "/api/me/hosts");
        if (generation != account_.session_generation()) co_return;
        hosts = read_account_hosts(reply);
    } while (registered_ && !was_registered);
    set_account_hosts(hosts.value_or(std::vector<PortalHostRecord>()));
    if (hosts) co_return;
    hosts_error_ = hosts.error().text();
    Q_EMIT changed();
}

/// A list without this computer may be older than its registration, so it is requested again.
void ThisComputer::update_account_hosts(std::vector<PortalHostRecord> hosts) {
    const bool is_listed = std::ranges::find(hosts, host_id_, &PortalHostRecord::host_id) != hosts.end();
    if (registered_ && !is_listed) {
        load_host_alias();
    } else {
        set_account_hosts(std::move(hosts));
    }
}

void ThisComputer::set_account_hosts(std::vector<PortalHostRecord> hosts) {
    hosts_ = std::move(hosts);
    hosts_loading_ = false;
    hosts_error_.clear();
    Q_EMIT changed();
}

const PortalHostRecord* ThisComputer::host_record() const {
    if (host_id_.empty()) return nullptr;
    // If the list contains this computer twice, the later entry is valid.
    const auto found = std::find_if(hosts_.rbegin(), hosts_.rend(),
                                    [&](const auto& host) { return host.host_id == host_id_; });
    return found == hosts_.rend() ? nullptr : &*found;
}

QString ThisComputer::access_id() const {
    const PortalHostRecord* const record = host_record();
    if (!record || !record->display_id) return {};
    return access_id_of(QString::fromStdString(*record->display_id)).value_or(QString());
}

/// A host gets its access id when it is registered with the account.
void ThisComputer::registration_changed() {
    const bool registered = registration_.host().state == HostRegistration::State::Registered;
    const bool is_new = !std::exchange(registered_, registered) && registered;
    if (is_new && !host_record()) load_host_alias();
    if (is_new) adopt_service();
}

bool ThisComputer::belongs_to_another_account() const {
    return registration_.host().error == "ownership_conflict";
}

/// Installs the service again if it trusts another account than the one to which this computer belongs.
/// Otherwise, it would refuse all controllers.
QFuture<void> ThisComputer::adopt_service() {
    const auto profile = co_await account_.require_profile();
    if (!profile || busy_ || !HostHelper::service_trusts_another_account(profile->id)) co_return;
    log_info("host", "the service was installed for another account");
    const auto pending = finish(helper_.enable_hosting());
    co_await pending;
}

// User actions

/// Waits for an action and then updates the state, before the next action is possible.
template <typename T>
QFuture<T> ThisComputer::finish(QFuture<T> action) {
    busy_ = true;
    ++actions_;
    Q_EMIT changed();
    const T result = co_await action;
    co_await refresh();
    busy_ = false;
    Q_EMIT changed();
    co_return result;
}

QFuture<HostResult<void>> ThisComputer::set_hosting_enabled(bool on) {
    const bool is_foreign = belongs_to_another_account();
    const auto pending = finish(on ? helper_.enable_hosting(is_foreign) : helper_.disable_hosting());
    auto done = co_await pending;
    if (done && on) co_await register_with_key();
    if (done && on && !is_foreign && belongs_to_another_account()) {  // only known since the registration
        const auto again = finish(helper_.enable_hosting(true));
        done = co_await again;
    }
    Q_EMIT hosting_settled(on, done ? nullptr : &done.error());
    co_return done;
}

/// Waits until the daemon has created its key during its first start, and then registers the host.
QFuture<void> ThisComputer::register_with_key() {
    constexpr int kChecks = 100;
    QTimer check;
    check.start(100ms);
    std::error_code error;
    for (int i = 0; i < kChecks && !std::filesystem::exists(host_key_path(), error); ++i)
        co_await QtFuture::connect(&check, &QTimer::timeout);
    co_await registration_.run_trust_startup_once();
}

QFuture<HostResult<void>> ThisComputer::set_host_auth_mode(HostAuthModeOption mode, QString password) {
    return finish(helper_.set_host_auth_mode(mode, std::move(password)));
}

QFuture<HostResult<IssuedOneTimeCode>> ThisComputer::issue_one_time_code() {
    return finish(helper_.issue_one_time_code());
}

}  // namespace quillomar::app
