#pragma once

#include "app/core/common/words.h"
#include "app/core/trust/device_grants.h"

/// What people read about device grants.
namespace quillomar::app {

enum class Tone { Neutral, Caution, Accent, Positive, Negative };

/// A grant's state in a word, and what it means.
struct GrantStatusView {
    Words pill;
    Words description;
    Tone tone = Tone::Neutral;
};
/// The scope is that of a governing device.
GrantStatusView grant_status_view(DeviceGrantState state, const std::optional<DeviceGrant>& grant,
                                  const std::optional<HostAccessScope>& scope, bool account_admin,
                                  base::UtcTime now);

Words grant_error_text(const GrantActionError& error);
/// What an approval or a rejection has led to; no words for a status that says nothing to people.
Words approval_status_text(std::string_view status);

/// "2025-03-07 09:05", where this computer is.
QString format_local_date_time_minutes(base::UtcTime time);
/// The site where people look after their account.
QString portal_host_name();

}  // namespace quillomar::app
