#include "app/ui/hosting/allow_switch.h"

#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/ui/hosting/add_this_computer_dialog.h"

namespace quillomar::app {

using namespace std::chrono_literals;

AllowSwitch::AllowSwitch(const char* name, Words words, App& app)
    : AppSwitch(name, std::move(words)), app_(app) {
    look_.setInterval(3s);
    connect(&look_, &QTimer::timeout, &app.this_computer, &ThisComputer::refresh_service);
    connect(&app.this_computer, &ThisComputer::changed, this, &AllowSwitch::refresh);
    connect(this, &AppSwitch::wanted, this, &AllowSwitch::allow);
    refresh();
}

void AllowSwitch::showEvent(QShowEvent*) { look_.start(); }
void AllowSwitch::hideEvent(QHideEvent*) { look_.stop(); }

void AllowSwitch::refresh() {
    const ThisComputer& computer = app_.this_computer;
    set_on(computer.service() && computer.service()->installed);
    setEnabled(!computer.busy());
}

QFuture<void> AllowSwitch::allow(bool on) {
    const auto done = co_await app_.this_computer.set_hosting_enabled(on);
    if (!done) {
        const HostHelperError& error = done.error();
        log_error("host", "allow remote control failed",
                  error.detail.empty() ? error.text().now().toStdString() : error.detail);
        Q_EMIT failed(error.text());
    } else if (on && app_.registration.host().needs_totp) {
        AddThisComputerDialog::open(this, app_.registration);
    }
}

}  // namespace quillomar::app
