#include "app/core/home/update_offer.h"

#include <QUrl>

#include "app/core/account/account_session_manager.h"
#include "client/bridge/calls.h"
#include "platform/deployment.h"

namespace quillomar::app {
namespace {

constexpr Text kNoLongerSupported{
    u"This client version is no longer supported by the server. Please download and install the latest version, then sign in again.",
    u"服务器已不再支持当前客户端版本。请下载并安装最新版本，然后重新登录。",
    u"伺服器已不再支援目前的用戶端版本。請下載並安裝最新版本，然後重新登入。"};
constexpr Text kMustUpgrade{u"Version %1 is no longer supported. Upgrade to %2 to continue.",
                            u"版本 %1 已不再受支持。请升级到 %2 后继续使用。",
                            u"版本 %1 已不再受支援。請升級至 %2 後繼續使用。"};
constexpr Text kMayUpgrade{u"You are on %1; the latest version is %2.", u"当前版本为 %1，最新版本为 %2。",
                           u"目前版本為 %1，最新版本為 %2。"};
constexpr Text kOfficialWebsite{u"Please download the latest version from the official website, %1.",
                                u"请从官方网站 %1 下载最新版本。", u"請從官方網站 %1 下載最新版本。"};

QString download_origin() { return QString::fromUtf8(platform::kAccountOrigin); }

}  // namespace

void check_for_update_on_start(Library& library, AccountSessionManager& account) {
    if (!account.session()) return;
    const std::int64_t generation = account.session_generation();
    const auto open_dialog = [&account,
                              generation](const std::expected<bridge::UpdateCheckResult, QString>& result) {
        if (!result || generation != account.session_generation()) return;
        const std::string_view status = classify_update_result(*result);
        const bool required = status == "below_minimum";
        if (required || status == "update_available")
            account.required_update.offer({.result = *result, .required = required});
    };
    library.ask<call::account_check_for_update>(*account.session()).then(&account, open_dialog);
}

std::string_view classify_update_result(const bridge::UpdateCheckResult& result) {
    const bool is_newer = result.status == "below_minimum" || result.status == "update_available";
    const bool is_downloadable = result.download_url && result.release_notes_url;
    return is_newer && !is_downloadable ? "unknown" : std::string_view(result.status);
}

UpdateLinkChoice choose_update_download_link(const std::optional<bridge::UpdateCheckResult>& result) {
    // The account service only knows the disk image for macOS, which can't be used here. The download page
    // offers the other packages.
    const bool usable_here = result && result->download_url && !result->download_url->ends_with(".dmg");
    if (usable_here) return {QString::fromStdString(*result->download_url), true};
    if (result && result->release_notes_url)
        return {QString::fromStdString(*result->release_notes_url), true};
    return {download_origin() + "/download", false};
}

LocalizedText update_message(const RequiredUpdate::Prompt& prompt) {
    const auto& result = prompt.result;
    const QString current = result ? QString::fromStdString(result->current_version) : "";
    const QString latest = result ? QString::fromStdString(result->latest_version.value_or("")) : "";
    if (current.isEmpty() || latest.isEmpty()) return kNoLongerSupported;
    return {prompt.required ? kMustUpgrade : kMayUpgrade, {current, latest}};
}

LocalizedText official_website_hint() { return {kOfficialWebsite, {QUrl(download_origin()).host()}}; }

}  // namespace quillomar::app
