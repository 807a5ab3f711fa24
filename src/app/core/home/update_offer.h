#pragma once

#include "app/core/account/required_update.h"
#include "app/core/common/words.h"

/// Newer versions of the app: when the dialog about them opens, and what it says.
namespace quillomar::app {

class AccountSessionManager;

/// After a sign-in: opens the dialog if there is a newer version, and says nothing about a check that fails.
void check_for_update_on_start(Library& library, AccountSessionManager& account);

/// The status of a check, or "unknown" for a version that can't be had from the official pages. The client
/// library has left out all other links.
std::string_view classify_update_result(const bridge::UpdateCheckResult& result);

struct UpdateLinkChoice {
    QString url;
    bool verified = false;  ///< else it is only the download page, where people have to look for themselves
};
UpdateLinkChoice choose_update_download_link(const std::optional<bridge::UpdateCheckResult>& result);

Words update_message(const RequiredUpdate::Prompt& prompt);
/// What follows it when there is no link that can be vouched for.
Words official_website_hint();

}  // namespace quillomar::app
