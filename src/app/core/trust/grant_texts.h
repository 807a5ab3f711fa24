#pragma once

#include "app/core/common/localized_text.h"
#include "app/core/trust/device_grants.h"

/// Texts about device grants.
namespace quillomar::app {

enum class Tone { Neutral, Caution, Accent, Positive, Negative };

/// A short name for a grant's state, and an explanation.
struct GrantStatusView {
    LocalizedText pill;
    LocalizedText description;
    Tone tone = Tone::Neutral;
};
/// `scope` is used only for a device that governs the account.
GrantStatusView grant_status_view(DeviceGrantState state, const std::optional<DeviceGrant>& grant,
                                  const std::optional<HostAccessScope>& scope, bool account_admin,
                                  base::UtcTime now);

LocalizedText grant_error_text(const GrantActionError& error);
/// Returns the result of an approval or a rejection. Empty for a status that users don't need to know.
LocalizedText approval_status_text(std::string_view status);

/// Returns a local time such as "2025-03-07 09:05".
QString format_local_date_time_minutes(base::UtcTime time);
/// Returns the host name of the website on which users manage their account.
QString portal_host_name();

}  // namespace quillomar::app
