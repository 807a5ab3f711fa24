#include "app/core/hosting/host_settings.h"

#include <QtConcurrent>

#include "app/core/common/coroutine.h"

namespace quillomar::app {

using namespace std::chrono_literals;

HostSettings::HostSettings(ThisComputer& computer) : computer_(computer) {
    connect(&computer_, &ThisComputer::changed, this, &HostSettings::changed);
    connect(&poll_timer_, &QTimer::timeout, this, &HostSettings::read_runtime);
    connect(&log_timer_, &QTimer::timeout, this, &HostSettings::refresh_daemon_log);
    poll_timer_.start(3s);
    refresh_host_settings();
    read_runtime();
    refresh_permissions();
}

LocalizedText HostSettings::error() const {
    if (!error_.empty()) return error_;
    return computer_.read_error() ? computer_.read_error()->text() : LocalizedText();
}

void HostSettings::set_error(LocalizedText error) {
    error_ = std::move(error);
    Q_EMIT changed();
}

QFuture<void> HostSettings::refresh_host_settings() {
    set_error({});
    co_await computer_.refresh();
    co_await computer_.load_host_alias();
}

QFuture<void> HostSettings::refresh_permissions() {
    permissions_ = co_await computer_.probe_host_permissions();
    Q_EMIT changed();
}

// Periodic updates

void HostSettings::read_runtime() {
    runtime_ = read_host_runtime_status(host_status_path());
    Q_EMIT changed();
}

void HostSettings::set_daemon_log_expanded(bool expanded) {
    if (expanded) {
        log_timer_.start(2s);
        refresh_daemon_log();
    } else {
        log_timer_.stop();
    }
    Q_EMIT changed();
}

QFuture<void> HostSettings::refresh_daemon_log() {
    if (log_read_.isRunning()) co_return;
    const auto read = QtConcurrent::run(read_helper_log_tail, host_error_log_path());
    log_read_ = QFuture<void>(read);
    const QStringList lines = co_await read;
    if (lines == log_lines_) co_return;
    log_lines_ = lines;
    Q_EMIT changed();
}

// User actions

QFuture<void> HostSettings::set_host_auth_mode(HostAuthModeOption mode, QString password) {
    set_error({});
    const auto done = co_await computer_.set_host_auth_mode(mode, std::move(password));
    if (!done) set_error(done.error().text());
}

QFuture<std::optional<IssuedOneTimeCode>> HostSettings::issue_one_time_code() {
    set_error({});
    const auto issued = co_await computer_.issue_one_time_code();
    if (issued) co_return *issued;
    set_error(issued.error().text());
    co_return std::nullopt;
}

}  // namespace quillomar::app
