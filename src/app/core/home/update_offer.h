#pragma once

#include "app/core/account/required_update.h"
#include "app/core/common/localized_text.h"

/// Decides when to offer a newer version of the app, and provides the dialog's texts.
namespace quillomar::app {

class AccountSessionManager;

/// Opens the dialog if there is a newer version. Call it after a sign-in. Ignores errors.
void check_for_update_on_start(Library& library, AccountSessionManager& account);

/// Returns the status of a check, or "unknown" if the newer version can't be downloaded from the official
/// website. The client library has already removed links to other websites.
std::string_view classify_update_result(const bridge::UpdateCheckResult& result);

struct UpdateLinkChoice {
    QString url;
    bool verified = false;  ///< false if it only leads to the general download page
};
UpdateLinkChoice choose_update_download_link(const std::optional<bridge::UpdateCheckResult>& result);

LocalizedText update_message(const RequiredUpdate::Prompt& prompt);
/// Shown after update_message() if the link isn't verified.
LocalizedText official_website_hint();

}  // namespace quillomar::app
