#include "app/ui/hosting/allow_switch.h"

namespace quillomar::app {

using namespace std::chrono_literals;

AllowSwitch::AllowSwitch(const char* name, Words words, App& app)
    : AppSwitch(name, std::move(words)), app_(app) {
    look_.setInterval(3s);
    connect(&look_, &QTimer::timeout, &app.this_computer, &ThisComputer::refresh_service);
    connect(&app.this_computer, &ThisComputer::changed, this, &AllowSwitch::refresh);
    connect(this, &AppSwitch::wanted, &app.this_computer, &ThisComputer::set_hosting_enabled);
    refresh();
}

void AllowSwitch::showEvent(QShowEvent*) { look_.start(); }
void AllowSwitch::hideEvent(QHideEvent*) { look_.stop(); }

void AllowSwitch::refresh() {
    const ThisComputer& computer = app_.this_computer;
    set_on(computer.service() && computer.service()->installed);
    setEnabled(!computer.busy());
}

}  // namespace quillomar::app
