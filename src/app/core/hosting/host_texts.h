#pragma once

#include <chrono>

#include "app/core/hosting/host_files.h"
#include "app/core/hosting/host_helper.h"

/// Texts about this computer as a host.
namespace quillomar::app {

enum class HostPermsState { Ready, Missing, Unknown };
HostPermsState host_perms_state_of(const std::optional<HostPermissionProbe>& probe);
/// Returns how many of the three permissions are missing that a host needs: one for the screen, and two for
/// input.
int missing_permissions(const std::optional<HostPermissionProbe>& probe);
/// Returns what the user must do if this computer's desktop can't be controlled, or not while it is locked.
/// Empty on other desktops, and if the kind of desktop is unknown.
LocalizedText desktop_note(const HostPermissionProbe& probe);

/// Returns true if the daemon's status is outdated, or if its time is in the future. `now_ms` is the time
/// since the Unix epoch.
bool is_heartbeat_stale(const HostRuntimeStatus& status, std::int64_t now_ms);
/// Returns a duration such as "1h 2m" or "2m 5s".
QString format_uptime(std::chrono::milliseconds uptime);

/// Returns the start and the end of a long id.
QString short_technical_id(const QString& id);
/// Returns the digits in three groups of up to three.
QStringList group_access_id(const QString& id);

/// Returns the reason why this computer couldn't be registered as a host of the account. `code` is the error
/// code.
LocalizedText host_registration_error_text(const std::string& code);

}  // namespace quillomar::app
