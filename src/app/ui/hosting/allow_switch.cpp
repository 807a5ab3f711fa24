#include "app/ui/hosting/allow_switch.h"

#include "app/core/hosting/host_texts.h"

namespace quillomar::app {

using namespace std::chrono_literals;

void DesktopNote::show_permissions(const HostPermissionProbe& permissions) {
    set_colour(permissions.screen_granted ? &AppPalette::label_secondary : &AppPalette::danger);
    set_text(desktop_note(permissions));
}

AllowSwitch::AllowSwitch(const char* name, LocalizedText text, App& app)
    : AppSwitch(name, std::move(text)), app_(app) {
    refresh_timer_.setInterval(3s);
    connect(&refresh_timer_, &QTimer::timeout, &app.this_computer, &ThisComputer::refresh_service);
    connect(&app.this_computer, &ThisComputer::changed, this, &AllowSwitch::refresh);
    connect(this, &AppSwitch::toggle_requested, &app.this_computer, &ThisComputer::set_hosting_enabled);
    refresh();
}

void AllowSwitch::showEvent(QShowEvent*) { refresh_timer_.start(); }
void AllowSwitch::hideEvent(QHideEvent*) { refresh_timer_.stop(); }

void AllowSwitch::refresh() {
    const ThisComputer& computer = app_.this_computer;
    set_on(computer.service() && computer.service()->installed);
    setEnabled(!computer.busy());
}

}  // namespace quillomar::app
