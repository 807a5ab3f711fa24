#pragma once

#include <chrono>

#include "app/core/hosting/host_files.h"
#include "app/core/hosting/host_helper.h"

/// What people read about this computer as one that others control.
namespace quillomar::app {

enum class HostPermsState { Ready, Missing, Unknown };
HostPermsState host_perms_state_of(const std::optional<HostPermissionProbe>& probe);
/// Of the three permissions that a host needs: the screen, and two for input.
int missing_permissions(const std::optional<HostPermissionProbe>& probe);

/// The daemon writes its status all the time; one that is old, or from the future, says nothing. `now_ms` is
/// the time since the Unix epoch.
bool is_heartbeat_stale(const HostRuntimeStatus& status, std::int64_t now_ms);
/// "1h 2m", "2m 5s"
QString format_uptime(std::chrono::milliseconds uptime);

/// The beginning and the end of a long id.
QString short_technical_id(const QString& id);
/// The digits in three groups of up to three.
QStringList group_access_id(const QString& id);

/// Why this computer couldn't be registered as a host of the account, from the code of the failure.
Words host_registration_error_text(const std::string& code);

}  // namespace quillomar::app
